/*
 * Tests sign-in through google, apple and facebook against a running site, from the redirect to
 * the provider up to the session cookie. A small Browser class keeps cookies and follows no
 * redirect by itself, so each step can be checked or tampered with. The tests share one site and
 * one database and build on each other: the account of "ann" made in a provider's first test is
 * needed by its later ones. Further tests cover joining an account by address, proving ownership
 * of one that has a password, the limit on tries, and the time an unfinished link stays open.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import jwt from 'jsonwebtoken';
import { encoded, type Person, startSignInSite } from '../../../tests/support/signInSite.ts';
import { config } from '../config/index.ts';
import type { ProviderName } from '../config/oauth/provider.ts';

const PROVIDERS: ProviderName[] = ['google', 'apple', 'facebook'];

const site = await startSignInSite();
const { db } = site;
after(site.close);

/** Keeps cookies as browsers do, behind the TLS proxy of the hosted service. */
class Browser {
  readonly cookies = new Map<string, { value: string; path: string; sameSite: string }>();

  async request(path: string, init: { form?: Record<string, string>; json?: unknown; fromOtherSite?: boolean } = {}) {
    // Cookies go by path prefix, without the query. A form posted from another site brings along
    // only those with SameSite=None, while a plain GET from there brings the others too.
    const sent = [...this.cookies].filter(
      ([, cookie]) =>
        path.split('?')[0]!.startsWith(cookie.path) && !(init.fromOtherSite && init.form && cookie.sameSite !== 'None'),
    );
    const headers = new Headers({
      'X-Forwarded-Proto': 'https',
      Cookie: sent.map(([name, { value }]) => `${name}=${value}`).join('; '),
    });
    // fetch sets the type for a form by itself, but would send JSON text as plain text.
    if (init.json) headers.set('Content-Type', 'application/json');
    if (init.fromOtherSite) headers.set('Sec-Fetch-Site', 'cross-site');
    const body = init.form ? new URLSearchParams(init.form) : init.json ? JSON.stringify(init.json) : undefined;
    // Redirects are not followed, so that the tests can read Location and the cookies of each step
    // are stored.
    const response = await fetch(site.url + path, { method: body ? 'POST' : 'GET', headers, body, redirect: 'manual' });
    for (const line of response.headers.getSetCookie()) this.store(line);
    return response;
  }

  private store(line: string) {
    const [pair = '', ...attributes] = line.split('; ');
    const [name = '', value = ''] = pair.split('=');
    // Gives an empty string for an attribute that isn't there, which the checks below rely on.
    const attribute = (key: string) =>
      attributes.find((text) => text.startsWith(`${key}=`))?.slice(key.length + 1) ?? '';
    // Only a cookie that is being cleared, and so has no value, may come without HttpOnly.
    assert.ok(attributes.includes('HttpOnly') || !value);
    // Browsers drop a SameSite=None cookie that isn't Secure, and the sign-in would lose its
    // state.
    if (attribute('SameSite') === 'None') assert.ok(attributes.includes('Secure'));
    // Without Expires the date is invalid and the comparison false, so a session cookie is kept. A
    // date in the past removes the cookie, as in a browser.
    if (new Date(attribute('Expires')) < new Date()) this.cookies.delete(name);
    else
      this.cookies.set(name, {
        value: decodeURIComponent(value),
        path: attribute('Path'),
        sameSite: attribute('SameSite'),
      });
  }

  /** Starts a sign-in and gives the state that the provider is asked to return. */
  async start(name: ProviderName, query = ''): Promise<string> {
    // The provider's page is never opened: the address of the redirect is taken apart and checked,
    // and its state is all that a test needs to go on.
    const response = await this.request(`/api/auth/${name}${query}`);
    const consent = new URL(response.headers.get('Location')!);
    assert.equal(consent.origin + consent.pathname, `${site.consentUrl}/${name}/consent`);
    assert.equal(consent.searchParams.get('client_id'), `${name} client`);
    assert.equal(consent.searchParams.get('response_type'), 'code');
    return consent.searchParams.get('state')!;
  }

  /** Brings the provider's answer back; gives where the site sends the browser then. */
  async return(name: ProviderName, answer: Record<string, string>): Promise<string | null> {
    // Apple's answer arrives as a form posted from another site, so the state has to survive in a
    // SameSite=None cookie. The other two come back by a GET with the answer in the query.
    const path = `/api/auth/${name}/callback`;
    const response =
      name === 'apple'
        ? await this.request(path, { form: answer, fromOtherSite: true })
        : await this.request(`${path}?${new URLSearchParams(answer)}`, { fromOtherSite: true });
    return response.headers.get('Location');
  }

  async signIn(name: ProviderName, person: Person, query = ''): Promise<string | null> {
    const state = await this.start(name, query);
    // The code is the encoded person, so each test decides by it who comes back from the provider
    // and with what fault.
    return this.return(name, { state, code: encoded(person) });
  }

  /**
   * The number of the signed-in account, or undefined without a session cookie. The token is
   * verified with the site's own secret, so a bad one throws instead of passing for "not signed
   * in".
   */
  get account(): number | undefined {
    const token = this.cookies.get('token');
    return token && (jwt.verify(token.value, config.jwt.secret) as { id: number }).id;
  }
}

/**
 * pluck gives the bare number instead of a row, so counts can be compared directly.
 */
const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get();

for (const name of PROVIDERS) {
  test(`${name}: the first sign-in makes an account, later ones open it`, async () => {
    const ann = { id: 'ann', email: `ann@${name}.example` };
    const first = new Browser();
    assert.equal(await first.signIn(name, ann), `https://${config.domains.app}/`);
    // The inner join finds a row only if the account and its link to the provider were both
    // written.
    const account = db
      .prepare<[number], Record<string, unknown>>(
        `SELECT users.*, provider, access_token, refresh_token FROM users JOIN oauth_providers ON user_id = users.id WHERE users.id = ?`,
      )
      .get(first.account!)!;
    assert.equal(account.email, ann.email);
    assert.equal(account.password_hash, null);
    assert.ok(account.active_team_id && account.last_login);
    // The link is stored without the provider's tokens.
    assert.deepEqual([account.provider, account.access_token, account.refresh_token], [name, null, null]);
    assert.deepEqual([...first.cookies.keys()], ['token'], 'nothing is left of the way there');

    const later = new Browser();
    // Same identity, but another address that isn't even verified: the account has to be found by
    // the provider's id for the person, not by email.
    await later.signIn(name, { ...ann, email: `moved@${name}.example`, verified: false });
    assert.equal(later.account, first.account, 'whatever address the identity has by now');
  });

  test(`${name}: what isn't a whole, fresh and own answer opens nothing`, async (t) => {
    // Kept before the mock takes its place, as the mock calls it. Time limits shrink to a
    // hundredth, 5,000 ms to 50, so the silent provider doesn't hold up the test.
    const timeout = AbortSignal.timeout;
    t.mock.method(AbortSignal, 'timeout', (ms: number) => timeout(ms / 100));
    t.mock.method(console, 'warn', () => {});
    const code = encoded({ id: 'eve', email: `eve@${name}.example` });
    // Counted once before all attempts and compared after the last, so an account or link left
    // behind by one of them fails the test.
    const before = [count('users'), count('oauth_providers')];
    // Makes an attempt in which the browser does everything right and only the provider
    // misbehaves.
    const failing = (fault: Person['fault']) => (browser: Browser) =>
      browser.signIn(name, { id: 'eve', email: 'eve@x.example', fault });
    const attempts: Record<string, (browser: Browser) => Promise<string | null>> = {
      'forged state': async (browser) => {
        await browser.start(name);
        return browser.return(name, { state: 'forged', code });
      },
      'missing state': async (browser) => {
        await browser.start(name);
        return browser.return(name, { code });
      },
      "another browser's state": async (browser) =>
        browser.return(name, { state: await new Browser().start(name), code }),
      'no consent': async (browser) =>
        browser.return(name, { state: await browser.start(name), error: 'access_denied' }),
      silence: failing('silence'),
      nonsense: failing('nonsense'),
      refusal: failing('refusal'),
      'hang up': failing('hang up'),
    };
    if (name !== 'facebook') {
      // Uses the address of the account from the first test. If an unverified address were enough
      // to join it, the browser would end up signed in as ann.
      attempts['unverified address'] = (browser) =>
        browser.signIn(name, { id: 'eve', email: `ann@${name}.example`, verified: false });
      attempts["another client's token"] = failing('other client');
      attempts['expired token'] = failing('expired');
    }
    for (const [attempt, run] of Object.entries(attempts)) {
      // A new browser each time, so that no cookie of one attempt helps or hinders the next.
      const browser = new Browser();
      assert.equal(await run(browser), `/login?error=${name}_auth_failed`, attempt);
      assert.equal(browser.account, undefined, attempt);
    }
    assert.deepEqual([count('users'), count('oauth_providers')], before);
  });

  test(`${name}: an answer counts once, even from a browser that kept its cookies`, async (t) => {
    t.mock.method(console, 'warn', () => {});
    const browser = new Browser();
    const state = await browser.start(name);
    // Copied before the answer comes back, since the finished sign-in removes the cookies of the
    // way there.
    const kept = new Map(browser.cookies);
    const answer = { state, code: encoded({ id: 'ann', email: 'ann@x.example' }) };
    await browser.return(name, answer);
    // The answer has to work the first time, or the refusal below would prove nothing about using
    // it twice.
    assert.ok(browser.account);
    const replaying = new Browser();
    for (const [key, cookie] of kept) replaying.cookies.set(key, cookie);
    assert.equal(await replaying.return(name, answer), `/login?error=${name}_auth_failed`);
    assert.equal(replaying.account, undefined);
  });

  test(`${name}: a sign-in that began at Kalvo ends there`, async () => {
    const browser = new Browser();
    assert.equal(await browser.signIn(name, { id: 'ann', email: 'ann@x.example' }, '?source=kalvo'), '/kalvo');
    assert.deepEqual([...browser.cookies.keys()], ['token']);
  });
}

test('a verified address joins an account that has no password; its last way in can not be unlinked', async () => {
  // The row has an address and no password, so there is nobody to ask for proof and the identity
  // joins at once.
  const { lastInsertRowid } = db.prepare("INSERT INTO users (email) VALUES ('bo@x.example')").run();
  const browser = new Browser();
  await browser.signIn('google', { id: 'bo', email: 'bo@x.example' });
  assert.equal(browser.account, lastInsertRowid);
  const providers = async () => {
    const response = await browser.request('/api/auth/providers');
    const { providers } = (await response.json()) as { providers: { provider: string }[] };
    return providers.map(({ provider }) => provider);
  };
  assert.deepEqual(await providers(), ['google']);

  // Gives the status and the last value of the JSON answer, which is the text, under whatever key
  // it stands. Without a provider the body is an empty object, as JSON leaves out undefined.
  const unlink = async (provider?: string) => {
    const response = await browser.request('/api/auth/providers/unlink', { json: { provider } });
    return [response.status, Object.values((await response.json()) as object).at(-1)];
  };
  assert.deepEqual(await unlink(), [400, 'Provider name required']);
  assert.deepEqual(await unlink('apple'), [400, 'Provider not linked']);
  assert.deepEqual(await unlink('google'), [
    400,
    'Cannot unlink the only authentication method. Please set a password first.',
  ]);
  // Written straight into the database: with any password set, google is no longer the only way in
  // and may go.
  db.exec("UPDATE users SET password_hash = 'hash' WHERE email = 'bo@x.example'");
  assert.deepEqual(await unlink('google'), [200, 'google unlinked successfully']);
  assert.deepEqual(await providers(), []);
});

/** Somebody registers with an address, whosever it is. */
async function register(email: string) {
  // Sent from a browser of its own, so the session that registering opens doesn't end up in the
  // browser under test.
  const answer = await new Browser().request('/api/auth/register', { json: { email, password: 'on air' } });
  const { user } = (await answer.json()) as { user: { id: number; recovery_code: string } };
  return user;
}

const linksOf = (userId: number) =>
  db.prepare('SELECT provider FROM oauth_providers WHERE user_id = ?').pluck().all(userId);

/** What the server says to an answer to its question whose the account is. */
async function prove(browser: Browser, proof: string) {
  // Goes through the given browser, because its cookies tell the server which identity is waiting
  // to be linked.
  const response = await browser.request('/api/auth/link', { json: { proof } });
  return { status: response.status, ...((await response.json()) as { next?: string; error?: string }) };
}

for (const name of PROVIDERS) {
  test(`${name}: opens an account with a password once its password or a recovery code was given`, async () => {
    // Two rounds: the password with the plain way home, and a recovery code with spaces around it
    // for a sign-in that began with a source. Each must end where its sign-in started.
    for (const [proofOf, query, next] of [
      [() => 'on air', '', `https://${config.domains.app}/`],
      [(code: string) => ` ${code} `, '?source=kalvo', '/kalvo'],
    ] as const) {
      // The length of next keeps the rounds apart, "/kalvo" giving Cy6. The capitals are there
      // because the provider reports the address in lower case, and the two must still match.
      const email = `Cy${next.length}@${name}.Example`;
      const cy = { id: email, email: email.toLowerCase() };
      const { id, recovery_code } = await register(email);
      // Supplies a recovery code that is genuine but belongs to another account.
      const stranger = await register(`other-${email}`);
      const browser = new Browser();
      assert.equal(await browser.signIn(name, cy, query), '/login/link');
      const page = await (await browser.request('/login/link', { fromOtherSite: true })).text();
      assert.ok(page.includes(email) && page.includes('An administrator can delete that account'));

      // Two wrong proofs give 401 but don't use up the waiting identity: the right one further
      // down still works in the same browser.
      for (const wrong of ['off air', stranger.recovery_code]) assert.equal((await prove(browser, wrong)).status, 401);
      assert.equal((await prove(new Browser(), 'on air')).status, 400, 'in a browser that has not come from there');
      // The right password, but posted by a form on another site.
      const elsewhere = await browser.request('/api/auth/link', { form: { proof: 'on air' }, fromOtherSite: true });
      assert.equal(elsewhere.status, 403);
      // Checked after all the refusals and before the right proof, so neither a session nor a link
      // can have come from a failed try.
      assert.deepEqual([browser.account, linksOf(id)], [undefined, []]);

      const proof = proofOf(recovery_code);
      assert.equal((await prove(browser, proof)).next, next);
      // Session and link come together, and the cookie that held the waiting identity is gone.
      assert.deepEqual([browser.account, linksOf(id), [...browser.cookies.keys()]], [id, [name], ['token']]);
      const later = new Browser();
      await later.signIn(name, cy);
      assert.equal(later.account, id, 'nobody is asked twice');

      // A proof counts for one provider only: another identity with the same address is asked
      // again.
      const another = PROVIDERS.find((other) => other !== name)!;
      await later.signIn(another, cy);
      // In the round with the password the recovery code is still unused and opens the account; in
      // the other it was spent on the first link and gives 401.
      assert.equal((await prove(later, recovery_code)).status, proof === 'on air' ? 200 : 401, 'a code counts once');
    }
  });
}

test('whoever guesses whose an account is has as many tries as at the sign-in form', async () => {
  const email = 'di@x.example';
  const { id } = await register(email);
  const browser = new Browser();
  await browser.signIn('google', { id: 'di', email });
  // Ten wrong tries, five at each form. The next one has the right password and still gets 429, so
  // being right doesn't help once the tries are used up.
  for (let tries = 0; tries < 5; tries++) {
    await prove(browser, 'off air');
    await browser.request('/api/auth/login', { json: { email, password: 'off air' } });
  }
  assert.equal((await prove(browser, 'on air')).status, 429);
  assert.deepEqual(linksOf(id), []);
});

test('an identity waits for ten minutes, and for no account that an administrator has deleted', async (t) => {
  const email = 'ed@x.example';
  const ed = { id: 'ed', email };
  const { id } = await register(email);
  const late = new Browser();
  await late.signIn('google', ed);
  // Read before the mock is set, which then answers with a fixed time 660,000 ms later, one minute
  // past the limit.
  const now = Date.now();
  const clock = t.mock.method(Date, 'now', () => now + 11 * 60_000);
  // The browser still sends its cookie, as it looks at Expires only when storing one, so the
  // server itself has to notice the age.
  assert.equal((await prove(late, 'on air')).status, 400);
  // The second half needs the real time again, or its own identity would be measured against the
  // shifted clock.
  clock.mock.restore();

  const browser = new Browser();
  await browser.signIn('google', ed);
  // Deleted while the identity is waiting, so both the page and the proof find no account to link
  // to.
  db.prepare('DELETE FROM users WHERE id = ?').run(id);
  assert.equal((await browser.request('/login/link')).headers.get('Location'), '/login?error=auth_failed');
  assert.equal((await prove(browser, 'on air')).status, 400);
  await browser.signIn('google', ed);
  // With the old account gone, the same person gets a new one under another number instead of
  // being asked for a proof.
  assert.ok(browser.account && browser.account !== id);
});
