import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import cookieParser from 'cookie-parser';
import express from 'express';
import jwt from 'jsonwebtoken';
import { openTestDatabase } from '../../../tests/support/testDatabase.ts';
import type { Services } from '../appContainer.ts';
import { config } from '../config/index.ts';
import type { ProviderName } from '../config/oauth/provider.ts';
import { PassportConfig } from '../config/PassportConfig.ts';
import { Container } from '../container.ts';
import { ErrorHandler } from '../middleware/ErrorHandler.ts';
import { registerServices } from '../register.ts';
import type { ServerContext } from '../routes/context.ts';

process.env.TORVA_KALVO_ORIGIN = 'http://kalvo.localhost/';
const { registerOAuthRoutes } = await import('../routes/oauth.ts');

const PROVIDERS: ProviderName[] = ['google', 'apple', 'facebook'];
const SITE = 'https://site.example';

const folder = mkdtempSync(join(tmpdir(), 'torva-oauth-'));
const appleKey = generateKeyPairSync('ec', { namedCurve: 'P-256' });
const privateKeyLocation = join(folder, 'apple.p8');
writeFileSync(privateKeyLocation, appleKey.privateKey.export({ type: 'pkcs8', format: 'pem' }));

const { database, cleanUp } = openTestDatabase();
const provider = await listen(standInProvider());
const site = await listen(signInSite());
after(() => {
  for (const { server } of [provider, site]) {
    server.closeAllConnections();
    server.close();
  }
  cleanUp();
  rmSync(folder, { recursive: true });
});

interface Person {
  id: string;
  email?: string;
  verified?: boolean;
  /** What goes wrong when the code is exchanged. */
  fault?: 'silence' | 'nonsense' | 'refusal' | 'hang up' | 'other client' | 'expired';
}

/** Google, Apple and Facebook in one small server. A code carries the person who gave consent. */
function standInProvider() {
  const app = express();
  app.use(express.urlencoded());
  app.post('/:name/token', (request, response) => {
    const { code, client_id, client_secret, redirect_uri, grant_type } = request.body;
    const { name } = request.params;
    const person = decoded(code);
    if (person.fault === 'silence') return;
    if (person.fault === 'hang up') return response.destroy();
    if (person.fault === 'nonsense') return response.send('<h1>Down for maintenance</h1>');
    const isClient = name === 'apple' ? isApplesClient(client_secret) : client_secret === `${name} secret`;
    const isAsked = client_id === `${name} client` && redirect_uri === `${SITE}/api/auth/${name}/callback`;
    if (person.fault === 'refusal' || !isClient || !isAsked || grant_type !== 'authorization_code') {
      return response.status(400).json({ error: 'invalid_grant' });
    }
    const audience = person.fault === 'other client' ? 'somebody else' : client_id;
    const claims = { sub: person.id, email: person.email, email_verified: person.verified ?? true, name: 'Ann Lee' };
    const expiresIn = person.fault === 'expired' ? -60 : 60;
    const id_token = jwt.sign(claims, 'any', { issuer: `${provider.url}/${name}`, audience, expiresIn });
    response.json({ access_token: code, id_token });
  });
  app.get('/facebook/me', (request, response) => {
    const { id, email } = decoded(request.get('Authorization')!.replace('Bearer ', ''));
    response.json({ id, email, name: 'Ann Lee' });
  });
  return app;
}

const encoded = (person: Person) => Buffer.from(JSON.stringify(person)).toString('base64url');
const decoded = (code: string): Person => JSON.parse(Buffer.from(code, 'base64url').toString());

function isApplesClient(secret: string): boolean {
  const claims = jwt.verify(secret, appleKey.publicKey, { audience: `${provider.url}/apple`, issuer: 'team' });
  return claims.sub === 'apple client';
}

function signInSite() {
  const container = new Container<Services>();
  registerServices(container);
  container.register('database', () => database);
  const callbackURL = (name: ProviderName) => `${SITE}/api/auth/${name}/callback`;
  const openId = (name: ProviderName) => ({
    consent: `${provider.url}/${name}/consent`,
    token: `${provider.url}/${name}/token`,
    issuer: `${provider.url}/${name}`,
  });
  const passport = new PassportConfig(
    {
      google: { clientID: 'google client', clientSecret: 'google secret', callbackURL: callbackURL('google') },
      apple: {
        clientID: 'apple client',
        teamID: 'team',
        keyID: 'key',
        privateKeyLocation,
        callbackURL: callbackURL('apple'),
      },
      facebook: { clientID: 'facebook client', clientSecret: 'facebook secret', callbackURL: callbackURL('facebook') },
    },
    {
      google: openId('google'),
      apple: openId('apple'),
      facebook: { ...openId('facebook'), profile: `${provider.url}/facebook/me` },
    },
  );
  passport.initialize();
  container.register('passportConfig', () => passport);
  const auth = container.resolve('authMiddleware');
  const app = express().set('trust proxy', 'loopback');
  app.use(express.json(), express.urlencoded({ extended: true }), cookieParser(), auth.authenticate());
  registerOAuthRoutes({ app, auth, container } as ServerContext);
  app.use(ErrorHandler.handle());
  return app;
}

async function listen(app: express.Express) {
  const server = app.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** Keeps cookies as browsers do, behind the TLS proxy of the hosted service. */
class Browser {
  readonly cookies = new Map<string, { value: string; path: string; sameSite: string }>();

  async request(path: string, init: { form?: Record<string, string>; json?: unknown; fromOtherSite?: boolean } = {}) {
    const sent = [...this.cookies].filter(
      ([, cookie]) =>
        path.split('?')[0]!.startsWith(cookie.path) && !(init.fromOtherSite && init.form && cookie.sameSite !== 'None'),
    );
    const headers = new Headers({
      'X-Forwarded-Proto': 'https',
      Cookie: sent.map(([name, { value }]) => `${name}=${value}`).join('; '),
    });
    if (init.json) headers.set('Content-Type', 'application/json');
    const body = init.form ? new URLSearchParams(init.form) : init.json ? JSON.stringify(init.json) : undefined;
    const response = await fetch(site.url + path, { method: body ? 'POST' : 'GET', headers, body, redirect: 'manual' });
    for (const line of response.headers.getSetCookie()) this.store(line);
    return response;
  }

  private store(line: string) {
    const [pair = '', ...attributes] = line.split('; ');
    const [name = '', value = ''] = pair.split('=');
    const attribute = (key: string) =>
      attributes.find((text) => text.startsWith(`${key}=`))?.slice(key.length + 1) ?? '';
    assert.ok(attributes.includes('HttpOnly') || !value);
    if (attribute('SameSite') === 'None') assert.ok(attributes.includes('Secure'));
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
    const response = await this.request(`/api/auth/${name}${query}`);
    const consent = new URL(response.headers.get('Location')!);
    assert.equal(consent.origin + consent.pathname, `${provider.url}/${name}/consent`);
    assert.equal(consent.searchParams.get('client_id'), `${name} client`);
    assert.equal(consent.searchParams.get('response_type'), 'code');
    return consent.searchParams.get('state')!;
  }

  /** Brings the provider's answer back; gives where the site sends the browser then. */
  async return(name: ProviderName, answer: Record<string, string>): Promise<string | null> {
    const path = `/api/auth/${name}/callback`;
    const response =
      name === 'apple'
        ? await this.request(path, { form: answer, fromOtherSite: true })
        : await this.request(`${path}?${new URLSearchParams(answer)}`, { fromOtherSite: true });
    return response.headers.get('Location');
  }

  async signIn(name: ProviderName, person: Person, query = ''): Promise<string | null> {
    const state = await this.start(name, query);
    return this.return(name, { state, code: encoded(person) });
  }

  get account(): number | undefined {
    const token = this.cookies.get('token');
    return token && (jwt.verify(token.value, config.jwt.secret) as { id: number }).id;
  }
}

const db = database.getDb();
const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get();

for (const name of PROVIDERS) {
  test(`${name}: the first sign-in makes an account, later ones open it`, async () => {
    const ann = { id: 'ann', email: `ann@${name}.example` };
    const first = new Browser();
    assert.equal(await first.signIn(name, ann), `https://${config.domains.app}/`);
    const account = db
      .prepare<[number], Record<string, unknown>>(
        `SELECT users.*, provider, access_token, refresh_token FROM users JOIN oauth_providers ON user_id = users.id WHERE users.id = ?`,
      )
      .get(first.account!)!;
    assert.equal(account.email, ann.email);
    assert.equal(account.password_hash, null);
    assert.ok(account.active_team_id && account.last_login);
    assert.deepEqual([account.provider, account.access_token, account.refresh_token], [name, null, null]);
    assert.deepEqual([...first.cookies.keys()], ['token'], 'nothing is left of the way there');

    const later = new Browser();
    await later.signIn(name, { ...ann, email: `moved@${name}.example`, verified: false });
    assert.equal(later.account, first.account, 'whatever address the identity has by now');
  });

  test(`${name}: what isn't a whole, fresh and own answer opens nothing`, async (t) => {
    const timeout = AbortSignal.timeout;
    t.mock.method(AbortSignal, 'timeout', (ms: number) => timeout(ms / 100));
    t.mock.method(console, 'warn', () => {});
    const code = encoded({ id: 'eve', email: `eve@${name}.example` });
    const before = [count('users'), count('oauth_providers')];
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
      attempts['unverified address'] = (browser) =>
        browser.signIn(name, { id: 'eve', email: `ann@${name}.example`, verified: false });
      attempts["another client's token"] = failing('other client');
      attempts['expired token'] = failing('expired');
    }
    for (const [attempt, run] of Object.entries(attempts)) {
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
    const kept = new Map(browser.cookies);
    const answer = { state, code: encoded({ id: 'ann', email: 'ann@x.example' }) };
    await browser.return(name, answer);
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

test('a verified address joins the account that has it; its last way in can not be unlinked', async () => {
  const { lastInsertRowid } = db
    .prepare("INSERT INTO users (email, password_hash) VALUES ('bo@x.example', 'hash')")
    .run();
  const browser = new Browser();
  await browser.signIn('google', { id: 'bo', email: 'bo@x.example' });
  assert.equal(browser.account, lastInsertRowid);
  const providers = async () => {
    const response = await browser.request('/api/auth/providers');
    const { providers } = (await response.json()) as { providers: { provider: string }[] };
    return providers.map(({ provider }) => provider);
  };
  assert.deepEqual(await providers(), ['google']);

  const unlink = async (provider?: string) => {
    const response = await browser.request('/api/auth/providers/unlink', { json: { provider } });
    return [response.status, Object.values((await response.json()) as object).at(-1)];
  };
  assert.deepEqual(await unlink(), [400, 'Provider name required']);
  assert.deepEqual(await unlink('apple'), [400, 'Provider not linked']);
  db.exec("UPDATE users SET password_hash = NULL WHERE email = 'bo@x.example'");
  assert.deepEqual(await unlink('google'), [
    400,
    'Cannot unlink the only authentication method. Please set a password first.',
  ]);
  db.exec("UPDATE users SET password_hash = 'hash' WHERE email = 'bo@x.example'");
  assert.deepEqual(await unlink('google'), [200, 'google unlinked successfully']);
  assert.deepEqual(await providers(), []);
});
