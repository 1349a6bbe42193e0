/*
 * Checks accounts, sessions, teams and event channels against two running servers: `hosted`, with
 * a cookie domain and a separate render domain, and `desktop`, which answers local requests as its
 * signed-in operator. Most requests go through `ask`, which can set any header, and many tests
 * first `register` an account of their own. Both servers live through the whole run, so accounts,
 * failed sign-ins and the desktop's operator carry over from one test to the next. The first
 * desktop test therefore has to run before anybody has signed in there.
 */
import assert from 'node:assert/strict';
import { request } from 'node:http';
import { after, before, test } from 'node:test';
import { io } from 'socket.io-client';
import { connectPage } from '../support/accounts.ts';
import { signInOnDesktop } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let hosted: TestServer;
let desktop: TestServer;
before(async () => {
  [hosted, desktop] = await Promise.all([
    startTestServer({ env: { COOKIE_DOMAIN: '.torva.test', RENDER_DOMAIN: 'render.torva.test' } }),
    startTestServer({ desktop: true }),
  ]);
});
after(() => Promise.all([hosted.stop(), desktop.stop()]));

interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
  body: any;
  /**
   * Whole `Set-Cookie` lines in the order they were sent; the tests take the last one for the
   * session.
   */
  cookies: string[];
}
interface Question {
  headers?: Record<string, string>;
  body?: object | undefined;
}

/** Unlike `fetch`, names any `Host`. */
function ask(server: TestServer, route: string, { headers = {}, body }: Question = {}): Promise<Answer> {
  // Method and path are separated by one space, as in `GET /api/auth/me`.
  const [method, path] = route.split(' ');
  return new Promise((resolve, reject) => {
    // Without a body this is undefined, and spreading it adds no header. The caller's headers are
    // spread later, so they win.
    const json = body && { 'Content-Type': 'application/json' };
    const asked = request(`${server.url}${path}`, { method, headers: { ...json, ...headers } }, async (response) => {
      const text = (await response.toArray()).join('');
      const cookies = response.headers['set-cookie'] ?? [];
      // The answer has to be JSON. Pages and redirects are therefore requested with `fetch` in the
      // tests below.
      resolve({ status: response.statusCode ?? 0, body: JSON.parse(text), cookies });
    });
    asked.on('error', reject);
    asked.end(body && JSON.stringify(body));
  });
}

/**
 * Returns the new user together with a `Cookie` header ready to send. Of `token=abc;
 * Max-Age=604800` only `token=abc` is kept, since a browser doesn't send the attributes back. An
 * address can be registered only once, so each test needs its own.
 */
async function register(email: string) {
  const answer = await ask(hosted, 'POST /api/auth/register', { body: { email, password: 'secret' } });
  assert.equal(answer.status, 200);
  return { ...answer.body.user, headers: { Cookie: answer.cookies.at(-1)!.split(';')[0]! } };
}

test('signs a browser in with a cookie for its host, or for the configured domain', async () => {
  const { headers, id } = await register('ann@example.com');
  const { user } = (await ask(hosted, 'GET /api/auth/me', { headers })).body;
  assert.equal(user.id, id);
  // The answer about oneself leaves out both secrets, whereas the answer to a sign-in does carry
  // the render token, which later tests take from there.
  assert.ok(!('password_hash' in user) && !('render_token' in user));

  const body = { email: 'ann@example.com', password: 'secret' };
  const local = await ask(hosted, 'POST /api/auth/login', { body });
  // No `Domain` here, because the request named the server's own address, which lies outside the
  // configured domain. The 604800 seconds are seven days.
  assert.match(local.cookies.at(-1)!, /^token=[^;]+; Max-Age=604800; Path=\/; Expires=[^;]+; HttpOnly; SameSite=Lax$/);
  const atDomain = { Host: 'app.torva.test' };
  const domain = await ask(hosted, 'POST /api/auth/login', { headers: atDomain, body });
  assert.match(domain.cookies.at(-1)!, /^token=[^;]+; Max-Age=604800; Domain=torva\.test;/);
  const { cookies } = await ask(hosted, 'POST /api/auth/logout', { headers: atDomain });
  // A cookie emptied without a `Domain` gives `undefined`. Browsers keep cookies of a host and of
  // a domain apart, so signing out has to empty each form.
  const expired = cookies.map((cookie) => /^token=;(?: Domain=([^;]+);)?/.exec(cookie)?.[1]);
  assert.deepEqual(expired, [undefined, 'torva.test', '.torva.test']);
});

const TOO_LONG = 'Names and addresses can have at most 254 characters';

test('refuses what is missing, wrong or taken, also without a body', async () => {
  const email = 'taken@example.com';
  await register(email);
  // Only the code is wrong here, so a case that spreads this changes just what it is about.
  const reset = { email, recovery_code: 'wrong', new_password: 'secret', confirm_password: 'secret' };
  // Route, body, status and message. Some cases also fix the order of checks: two passwords that
  // differ are reported as such although the code is wrong too, and a password sent as a number
  // counts as wrong, not as missing.
  const cases: [string, object | undefined, number, string][] = [
    ['register', undefined, 400, 'Email and password required'],
    ['register', { email: '7', password: 'secret' }, 400, 'Email and password required'],
    ['register', { email, password: 'secret' }, 400, 'Email already registered'],
    ['register', { email: 'x@y.de', password: 'secret', name: 'x'.repeat(5000) }, 400, TOO_LONG],
    ['register', { email: `x@${'y'.repeat(5000)}`, password: 'secret' }, 400, TOO_LONG],
    ['login', undefined, 400, 'Email and password required'],
    ['login', { email, password: 'wrong' }, 401, 'Invalid credentials'],
    ['login', { email, password: 123456 }, 401, 'Invalid credentials'],
    ['recovery-login', undefined, 400, 'Email and recovery code are required'],
    ['recovery-login', { email, recovery_code: 'wrong' }, 401, 'Invalid recovery code'],
    ['reset-password', undefined, 400, 'Email, recovery code and new password are required'],
    [
      'reset-password',
      { ...reset, new_password: 'short', confirm_password: 'other' },
      400,
      'New passwords do not match',
    ],
    ['reset-password', reset, 400, 'Invalid recovery code'],
    ['change-password', undefined, 401, 'Authentication required'],
  ];
  for (const [route, body, status, error] of cases) {
    const answer = await ask(hosted, `POST /api/auth/${route}`, { body });
    // Compares the whole body, so an answer with anything besides `error` fails. The last argument
    // names the case in the report.
    assert.deepEqual([answer.status, answer.body], [status, { error }], `${route} ${JSON.stringify(body)}`);
  }
});

test('whoever fails too often waits, also behind other addresses of his own, and nobody else does', async () => {
  const email = 'guessed@example.com';
  await register(email);
  const login = (address: string, password: string) =>
    fetch(`${hosted.url}/api/auth/login`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'X-Forwarded-For': address },
      body: JSON.stringify({ email, password }),
    });
  // The first stays at one address. The second changes with each guess but keeps the same first 64
  // bits, written in two ways: odd guesses in short form, even ones with capitals and the zeros
  // elsewhere. Both spellings have to count as one visitor.
  const thieves = [
    () => '192.0.2.1',
    (guess = 0) => (guess % 2 ? `2001:db8:0:1::${guess}` : `2001:DB8::1:0:0:0:${guess}`),
  ];
  for (const addressAt of thieves) {
    const guesses = await Promise.all(Array.from({ length: 12 }, (_, guess) => login(addressAt(guess), 'guess')));
    // The twelve run side by side, so which two are refused isn't fixed, and sorting makes the
    // list comparable. Ten being let through shows that the count also holds for guesses that
    // arrive together.
    assert.deepEqual(guesses.map(({ status }) => status).sort(), [...Array(10).fill(401), 429, 429]);
    // The password is right this time, so only the earlier failures can be the reason for the
    // refusal. For the second visitor 99 is an address not used before.
    const refused = await login(addressAt(99), 'secret');
    assert.equal(refused.status, 429);
    assert.ok(Number(refused.headers.get('retry-after')) > 200);
  }
  // The second address differs from the guesser's network in its fourth group. That the right
  // password works for the same account shows that the visitor is held back and not the account.
  for (const other of ['192.0.2.2', '2001:db8:0:2::1']) assert.equal((await login(other, 'secret')).status, 200);
});

test('recovers an account with its code, typed as people type', async () => {
  const { recovery_code } = await register('lost@example.com');
  // Capitals in the address and blanks around both values must not matter.
  const typed = { email: ' Lost@Example.com ', recovery_code: ` ${recovery_code} ` };
  const changed = { ...typed, new_password: 'found again', confirm_password: 'found again' };
  assert.equal((await ask(hosted, 'POST /api/auth/reset-password', { body: changed })).status, 200);
  // The reset has used up the code, so the one that just worked is refused now.
  assert.equal((await ask(hosted, 'POST /api/auth/recovery-login', { body: typed })).status, 401);
  const body = { email: 'lost@example.com', password: 'found again' };
  assert.equal((await ask(hosted, 'POST /api/auth/login', { body })).status, 200);

  const capital = await register('Capital@Example.com');
  const known = { email: 'capital@example.com', recovery_code: capital.recovery_code };
  const { status, body: signedIn } = await ask(hosted, 'POST /api/auth/recovery-login', { body: known });
  // The address is kept as it was typed at registration but found in any capitals, so the other
  // spelling below counts as taken.
  assert.deepEqual([status, signedIn.user.email], [200, 'Capital@Example.com']);
  const other = { email: 'CAPITAL@Example.com', password: 'somebody else' };
  assert.equal((await ask(hosted, 'POST /api/auth/register', { body: other })).status, 400);
});

test('signs nobody in for a page of another site, or for one of another server here', async () => {
  const email = 'watched@example.com';
  const { headers } = await register(email);
  const { host } = new URL(hosted.url);
  // A browser's own verdict, another host, another port of the same machine, an origin without a
  // name, and an origin that fits `Host` but not the forwarded host. The last one shows that the
  // forwarded host decides where there is one.
  const foreign: Record<string, string>[] = [
    { 'Sec-Fetch-Site': 'cross-site' },
    { Origin: 'https://example.com' },
    { Origin: 'http://127.0.0.1:3000' },
    { Origin: 'null' },
    { Origin: `http://${host}`, 'X-Forwarded-Host': 'app.torva.test' },
  ];
  // The third pair belongs together because 443 is the default port of `https`, which an origin
  // leaves out.
  const own: Record<string, string>[] = [
    { Origin: `http://${host}`, 'Sec-Fetch-Site': 'same-origin' },
    { Origin: 'https://app.torva.test', 'X-Forwarded-Host': 'app.torva.test' },
    { Origin: 'https://app.torva.test', Host: 'app.torva.test:443' },
  ];
  const body = { email, password: 'secret', recovery_code: 'wrong' };
  const change = { ...body, new_password: 'stolen', confirm_password: 'stolen' };
  // Foreign pages get 403 even with the right password. Own pages reach the usual checks, which
  // give 200 for the password and 401 for the wrong code.
  for (const [signs, login, recovery] of [
    ...foreign.map((signs) => [signs, 403, 403] as const),
    ...own.map((signs) => [signs, 200, 401] as const),
  ]) {
    const what = JSON.stringify(signs);
    assert.equal((await ask(hosted, 'POST /api/auth/login', { headers: signs, body })).status, login, what);
    assert.equal((await ask(hosted, 'POST /api/auth/recovery-login', { headers: signs, body })).status, recovery, what);
    // Ten failures would lock the visitor out.
    const changed = await ask(hosted, 'POST /api/auth/reset-password', { headers: signs, body: change });
    assert.equal(changed.status, login === 403 ? 403 : 400, what);
    const registered = await ask(hosted, 'POST /api/auth/register', { headers: signs, body });
    // From an own page the answer is 400 because the address is already registered, so the request
    // did get past the check of its origin.
    assert.equal(registered.status, login === 403 ? 403 : 400, what);
    assert.equal((await ask(hosted, 'POST /api/auth/logout', { headers: signs })).status, login, what);
    // Browsers send the cookie to every server of the same host, whichever page asks.
    const invited = await ask(hosted, 'GET /api/auth/me', { headers: { ...signs, ...headers } });
    // The first foreign case has no `Origin`, and there the cookie still counts, so it expects
    // 200. A foreign `Origin` makes the server disregard the cookie, hence 401 and not 403.
    assert.equal(invited.status, signs.Origin && login === 403 ? 401 : 200, what);
  }
});

test('lets strangers’ scripts run on the render domain only, where no session counts', async () => {
  const email = 'viewer@example.com';
  const { headers } = await register(email);
  // The session's cookie goes along under whatever host is named, so the answers differ by host
  // alone.
  const at = (host: string) => ({ ...headers, 'X-Forwarded-Host': host });
  const template = '/UserTemplates/team_1/any/page.html?x=1';
  for (const path of [template, '/1/token', '/render2?token=x']) {
    const answer = await fetch(hosted.url + path, { headers: at('app.torva.test:8443'), redirect: 'manual' });
    // The redirect keeps port, path and query, and `manual` stops `fetch` from following it, so
    // its target can be read.
    assert.equal(answer.headers.get('location'), `http://render.torva.test:8443${path}`);
  }
  const { team } = (await ask(hosted, 'GET /api/teams/active', { headers })).body;
  // The owner may leave out the token of his own output. It is filled in for a page of the same
  // origin and for an address typed by hand (`none`), but a request from a sibling domain is only
  // sent on to the render domain, without the token.
  const ownOutputs: [site: string, path: string, address: string][] = [
    ['same-origin', '/1/?preview=1', `/1/${team.broadcast_token}?preview=1`],
    ['none', '/render/2', `/render/2/${team.broadcast_token}`],
    ['same-site', '/1/?preview=1', 'http://render.torva.test/1/?preview=1'],
  ];
  for (const [site, path, address] of ownOutputs) {
    const asked = { headers: { ...at('torva.test'), 'Sec-Fetch-Site': site }, redirect: 'manual' } as const;
    assert.equal((await fetch(hosted.url + path, asked)).headers.get('location'), address);
  }
  const page = await fetch(`${hosted.url}/1/token`, { headers: at('render.torva.test'), redirect: 'manual' });
  assert.equal(page.status, 200);
  // The same cookie is good under the app's name, so the refusals that follow come from the host
  // and not from a session that has ended.
  assert.equal((await ask(hosted, 'GET /api/auth/me', { headers: at('app.torva.test') })).status, 200);
  for (const host of ['render.torva.test', 'app.torva.test, render.torva.test:443'])
    assert.equal((await ask(hosted, 'GET /api/auth/me', { headers: at(host) })).status, 401);
  // One name is enough: `Host` is the render domain here, and the session doesn't count although
  // the forwarded name is the app's.
  const leftAlone = { ...at('app.torva.test'), Host: 'render.torva.test' };
  assert.equal((await ask(hosted, 'GET /api/auth/me', { headers: leftAlone })).status, 401);
  const signIn = { headers: at('render.torva.test'), body: { email, password: 'secret' } };
  assert.equal((await ask(hosted, 'POST /api/auth/login', signIn)).status, 403);

  const script = io(hosted.url, { transports: ['websocket'], forceNew: true, extraHeaders: at('render.torva.test') });
  await new Promise<void>((done) => script.once('connect', done));
  const heard = new Promise((done) => script.once('update', done));
  await ask(hosted, 'POST /api/update', { headers, body: { f0: 'for the account' } });
  // Sent second on purpose. `once` keeps the first update heard, so if the cookie had put the
  // script with the account, the earlier one would be reported instead.
  await ask(hosted, 'POST /api/update', { body: { f0: 'for guests' } });
  assert.deepEqual(await heard, { f0: 'for guests' });
  script.disconnect();
});

test('opens a team to its members only, and to a render token only to read and to join', async () => {
  const owner = await register('owner@example.com');
  const guest = await register('guest@example.com');
  const { team } = (await ask(hosted, 'POST /api/teams', { headers: owner.headers, body: { name: 'Studio' } })).body;
  const path = `/api/teams/${team.id}`;
  // The guest is signed in, so the 403 on the team's own routes comes from not being a member.
  const guessed: [string, number][] = [
    [`GET ${path}`, 403],
    [`PUT ${path}`, 403],
    [`DELETE ${path}`, 403],
    [`GET ${path}/members`, 403],
    [`GET ${path}/invitations`, 403],
    [`POST /api/teams/switch/${team.id}`, 403],
    ['GET /api/teams/abc', 404],
    ['DELETE /api/teams/abc', 403],
    ['DELETE /api/teams/invitations/999', 404],
  ];
  for (const [route, status] of guessed) {
    assert.equal((await ask(hosted, route, { headers: guest.headers })).status, status, route);
  }

  const invitee = { email: 'guest@example.com' };
  const invited = await ask(hosted, `POST ${path}/members/invite`, { headers: owner.headers, body: invitee });
  const signedIn = await ask(hosted, 'POST /api/auth/login', { body: { ...invitee, password: 'secret' } });
  // No cookie goes along, so this token is the only proof of who is asking.
  const headers = { 'X-Render-Token': signedIn.body.user.render_token };
  const { token } = invited.body.invitation;
  assert.equal((await ask(hosted, 'GET /api/teams/invitations', { headers })).status, 401);
  assert.equal((await ask(hosted, 'POST /api/teams/invitations/accept', { headers, body: { token } })).status, 200);
  assert.equal((await ask(hosted, `GET ${path}/members`, { headers })).body.members.length, 2);
  // Joining widens nothing: the token could accept the invitation and list the two members, but
  // the team itself stays closed to it.
  assert.equal((await ask(hosted, `GET ${path}`, { headers })).status, 401);
});

test('works on the desktop for its signed-in operator, and never for another site', async () => {
  const me = 'GET /api/auth/me';
  assert.equal((await ask(desktop, me)).status, 401);
  // From here on the desktop takes a local request without a cookie for this operator's.
  signInOnDesktop(desktop, { id: 41, email: 'operator@example.com', render_token: 'a'.repeat(32) });

  assert.equal((await ask(desktop, me)).body.user.email, 'operator@example.com');
  const renamed = await ask(desktop, 'PUT /api/user/profile', { body: { name: 'Other' } });
  // The desktop refuses to change the profile itself and refers to the website.
  assert.deepEqual([renamed.status, /on its website/.test(renamed.body.message)], [400, true]);
  assert.equal((await ask(desktop, me, { headers: { Origin: desktop.url } })).status, 200);
  // The second case shows that a forwarded `localhost` doesn't make up for a foreign `Host`.
  const foreign: Record<string, string>[] = [
    { Host: 'studio.example' },
    { Host: 'studio.example', 'X-Forwarded-Host': 'localhost' },
    { Origin: 'https://example.com' },
    { 'Sec-Fetch-Site': 'cross-site' },
  ];
  for (const headers of foreign) {
    assert.equal((await ask(desktop, me, { headers })).status, 401, JSON.stringify(headers));
  }
});

test('gives accounts of a desktop only to those who sit at it', async () => {
  const body = { email: 'colleague@example.com', password: 'secret' };
  const elsewhere = { headers: { Host: 'studio.example' }, body };
  assert.equal((await ask(desktop, 'POST /api/auth/register', elsewhere)).status, 403);
  // The same address succeeds here, so the refused attempt before it has left no account behind.
  assert.equal((await ask(desktop, 'POST /api/auth/register', { body })).status, 200);
  assert.equal((await ask(desktop, 'POST /api/auth/login', elsewhere)).status, 200);
});

test('an address that somebody registered at a desktop opens nothing more once its owner signs in there', async () => {
  const next = { id: 42, email: 'next@example.com', render_token: 'b'.repeat(32) };
  const body = { email: next.email, password: 'secret' };
  const elsewhere = { Host: 'studio.example' };
  const registered = await ask(desktop, 'POST /api/auth/register', { body });
  const signedIn = await ask(desktop, 'POST /api/auth/login', { body });
  // Under a foreign `Host` nobody is taken for the operator, so the cookie is what has to prove
  // the account.
  const headers = { ...elsewhere, Cookie: signedIn.cookies.at(-1)!.split(';')[0]! };
  const { render_token: renderToken } = signedIn.body.user;
  const pages = [{ token: /token=([^;]+)/.exec(headers.Cookie)![1] }, { renderToken }].map(async (auth) => {
    const page = await connectPage(desktop.url, auth);
    // The promise is wrapped in an object because an async function that returned it bare would
    // itself wait for the disconnection, and `Promise.all` below would not get past the
    // connecting.
    return { isCutOff: new Promise((done) => page.once('disconnect', done)) };
  });
  const connected = await Promise.all(pages);
  await ask(desktop, 'GET /api/version'); // by then the hub knows whose they are

  signInOnDesktop(desktop, next);
  // The owner gets the account that was registered under his address, with the same id. What ends
  // is the earlier ways into it, tried one by one below.
  assert.equal((await ask(desktop, 'GET /api/auth/me')).body.user.id, registered.body.user.id);
  const { recovery_code } = registered.body.user;
  for (const [route, proof] of [
    ['GET /api/auth/me', { headers }],
    ['GET /api/teams', { headers: { ...elsewhere, 'X-Render-Token': renderToken } }],
    ['POST /api/auth/login', { headers: elsewhere, body }],
    ['POST /api/auth/recovery-login', { headers: elsewhere, body: { ...body, recovery_code } }],
  ] as const)
    assert.equal((await ask(desktop, route, proof)).status, 401, route);
  // Resolves only when both pages have been disconnected, the one with the session's token and the
  // one with the render token.
  await Promise.all(connected.map(({ isCutOff }) => isCutOff));

  // The owner's own ways in stay, whoever signs in after him.
  const own = (await ask(desktop, 'POST /api/auth/recovery-code')).body.recovery_code;
  signInOnDesktop(desktop, { id: 41, email: 'operator@example.com', render_token: 'a'.repeat(32) });
  assert.equal((await ask(desktop, 'GET /api/auth/me')).body.user.email, 'operator@example.com');
  // Signing in once voided what came before, so coming back after another operator has to be tried
  // too: the code the owner made himself must still work.
  signInOnDesktop(desktop, next);
  const recovered = { headers: elsewhere, body: { email: next.email, recovery_code: own } };
  assert.equal((await ask(desktop, 'POST /api/auth/recovery-login', recovered)).status, 200);
});

test('knows the operator of the desktop on event channels by the same signs', async () => {
  const connect = (headers: Record<string, string>) =>
    io(desktop.url, { transports: ['websocket'], forceNew: true, extraHeaders: headers });
  const pages = [connect({ Origin: desktop.url }), connect({ Origin: 'https://example.com' })];
  await Promise.all(pages.map((page) => new Promise<void>((done) => page.once('connect', done))));
  // Both listeners are in place before anything is sent, and each keeps only its first update. An
  // update that reached the wrong page would therefore show, at least on the page with the foreign
  // origin, which would hear the operator's first.
  const firstUpdates = pages.map((page) => new Promise((done) => page.once('update', done)));
  await ask(desktop, 'POST /api/update', { body: { f0: 'for the operator' } });
  await ask(desktop, 'POST /api/update', { headers: { Origin: 'https://example.com' }, body: { f0: 'for guests' } });
  assert.deepEqual(await Promise.all(firstUpdates), [{ f0: 'for the operator' }, { f0: 'for guests' }]);
  for (const page of pages) page.disconnect();
});

test('no page of another site steers a display, whatever name it came by', async () => {
  const { port } = new URL(desktop.url);
  const display = await connectPage(desktop.url, { localDisplay: true });
  // Keeps the first update only. The foreign pages send theirs before the accepted one, so if one
  // got through, its origin would be the row id found at the end.
  const steered = new Promise<{ rowId: string }>((done) => display.once('prompter:update', done));
  // In the second case `Host` and `Origin` agree, and that alone must not be enough.
  const foreign: Record<string, string>[] = [
    { Origin: 'https://example.com' },
    { Host: `rebound.example:${port}`, Origin: `http://rebound.example:${port}` },
  ];
  // The page under the `.local` name comes last. It shows that the display does listen, without
  // which silence towards the others would prove nothing.
  for (const extraHeaders of [...foreign, { Host: `studio.local:${port}`, Origin: `http://studio.local:${port}` }]) {
    const page = io(desktop.url, {
      auth: { localDisplay: true },
      transports: ['websocket'],
      forceNew: true,
      extraHeaders,
    });
    // The origin serves as the row id, so the display's update tells which page it came from.
    page.emit('prompter:local-update', { rowId: extraHeaders.Origin });
    // What a page sends is heard in its order: when this comes back, the rest has been dealt with.
    page.emit('template:size', { itemId: 'heard' });
    await new Promise((done) => page.once('template:size', done));
    page.disconnect();
  }
  assert.equal((await steered).rowId, `http://studio.local:${port}`);
  display.disconnect();
});
