/*
 * Runs the desktop's account handling and its request relays against a real service process in a
 * temporary home folder. Handlers register themselves in a map, and the tests call them by channel
 * as a window would, while the effects on the show, the windows and the outputs are noted as words
 * in a shared list. The tests build on each other: the first signs in, later ones use that
 * session, kill the service, change the password and switch accounts, and the last stops the
 * service. A test that reads the list empties it, so that the next one starts from nothing.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import Database from 'better-sqlite3';
import { colourSchemes } from '../../app/shared/graphicColours.ts';
import type { HostedRequests } from '../../app/src/desktop/hosted/hostedRequests.ts';
import type { HostedService } from '../../app/src/desktop/hosted/hostedService.ts';
import type { DesktopApp, DesktopPlatform, DesktopWindow, Sender } from '../../app/src/platform/DesktopPlatform.ts';
import { connectPage } from '../support/accounts.ts';
import { syntheticPlatform } from '../support/paintedPages.ts';

// One desktop with the hosted service that it runs for itself: real processes, TLS, accounts and files.
const home = mkdtempSync(join(tmpdir(), 'torva-desktop-'));
// Set before the dynamic imports below, so that modules which read these variables while loading
// find them. Static imports of the same modules would be evaluated before this line.
Object.assign(process.env, { HOME: home, TORVA_DESKTOP: 'true', TORVA_ACCOUNT_HOST: '' });
const { SIGN_IN_PAGE } = await import('../../app/src/desktop/Windows.ts');
const { findHostedService } = await import('../../app/src/desktop/hosted/hostedService.ts');
const { hostedRequests } = await import('../../app/src/desktop/hosted/hostedRequests.ts');
const { registerHostedRelays } = await import('../../app/src/desktop/hosted/registerHostedRelays.ts');
const { registerSignIn } = await import('../../app/src/desktop/account.ts');
const { readDesktopSession, writeDesktopSession } = await import('../../app/src/desktop/desktopSession.ts');
const { drawTlsIdentity } = await import('../../app/src/desktop/ownService/certificate.ts');
const { freePort } = await import('../support/wholeDesktop.ts');

const platform = syntheticPlatform();
/**
 * Holds the handler of each channel, filled when the sign-in and the relays register.
 */
const answers = new Map<string, Parameters<DesktopPlatform['handle']>[1]>();
const steps: string[] = [];
const step = (name: string) => async () => void steps.push(name);
/**
 * Reversing the bytes makes sealed text differ from plain text and still lets it be recovered:
 * 'abc' is sealed as 'cba'. Since reverse() works in place, decrypt copies the buffer first and
 * leaves the caller's bytes as they were.
 */
const keyStore = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt: (sealed: Buffer) => Buffer.from(sealed).reverse().toString(),
};
const controller = { clearStorage: step('storage cleared') } as unknown as DesktopWindow;
const windowAt = (path: string) =>
  ({ url: `http://127.0.0.1:9156/${path}`, destroy: () => void steps.push(`${path} closed`) }) as DesktopWindow;
const CONTROLLER = 'http://127.0.0.1:9156/controller';
const OF_SIGN_IN_PAGE = ['desktop:sign-in', 'desktop:get-failed-start', 'desktop:try-again'];
/**
 * Calls a handler as the page that normally uses its channel: the sign-in page for the three
 * channels above, the controller for others. A third argument puts another sender in its place. A
 * channel without a handler throws here.
 */
const ask = (channel: string, value?: unknown, url = OF_SIGN_IN_PAGE.includes(channel) ? SIGN_IN_PAGE : CONTROLLER) =>
  answers.get(channel)!({ url, window: controller } as Sender, value) as Promise<Record<string, unknown>>;

let service: HostedService;
let requests: HostedRequests;

/** At the usual port other desktops of this computer would take the place of a service that dies. */
async function choosePort(): Promise<void> {
  const folder = join(home, '.torva/hosted');
  const secrets = { jwtSecret: randomUUID(), sessionSecret: randomUUID() };
  // A free port is drawn for each run, and the secrets and the TLS identity are stored with it.
  // The file has to be written before the service is looked up, which is why the setup awaits this
  // function first.
  const settings = { port: Number(await freePort()), ...secrets, ...drawTlsIdentity(undefined, new Date()) };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'service.json'), JSON.stringify(settings));
}

before(async () => {
  await choosePort();
  service = findHostedService({ ...platform, app: new EventEmitter() as DesktopApp });
  const shell = {
    platform: {
      handle: (channel: string, answer: never) => void answers.set(channel, answer),
      keyStore,
      // Of these three windows, just the music player is expected to close when an account ends.
      // The other two would show up in the list of steps if they were closed as well.
      windows: () => ['controller', 'ograf-designer.html', 'music-player.html'].map(windowAt),
    },
    hosted: service,
    isLocalAppUrl: (url: string) => url.startsWith('http://127.0.0.1:9156/'),
    controllerWindow: () => controller,
    assertTrustedLocalControllerIpc: () => {},
    endShow: () => void steps.push('show ended'),
    enter: step('controller'),
    failure: () => 'Other programs have the ports.',
    showSignInWindow: step('sign-in page'),
    stopRtmpBroadcastService: step('broadcast stopped'),
    stopNdiService: step('outputs stopped'),
  };
  // Registering fills the map of handlers through the platform's handle(), so nothing can be asked
  // before this.
  registerSignIn(shell);
  requests = hostedRequests(service, keyStore);
  registerHostedRelays({ ...shell, requests });
});
after(async () => {
  // The service goes first, because a running process could still write to the folder that is
  // removed next.
  await service.own?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test('a fresh machine gets a service with an account of its own, and the desktop signs in to it', async () => {
  const { firstAccount, operator } = await service.own!.ready();
  // The mask strips the file type from the mode, so 0o100600 becomes 0o600: read and write for the
  // owner, nothing for others.
  assert.equal(statSync(join(home, '.torva/hosted/service.json')).mode & 0o777, 0o600);

  const refused = await ask('desktop:sign-in', { email: firstAccount!.email, password: 'guess' });
  assert.deepEqual(refused, { success: false, error: 'Invalid credentials' });
  // A refused sign-in must leave no session behind.
  assert.equal(readDesktopSession(), null);

  assert.deepEqual(await ask('desktop:sign-in', firstAccount), { success: true });
  assert.deepEqual(steps.splice(0), ['controller']);
  const session = readDesktopSession(keyStore)!;
  // The same render token shows that the desktop is signed in to the very account which the
  // service reports as its operator.
  assert.equal(session.render_token, operator.user.render_token);
  // The cookie is kept as a bare name and value. Attributes after a semicolon would fail this
  // pattern.
  assert.match(session.remote_cookie, /^token=[^;]+$/);
});

test('team requests reach the service with the operator’s session, others never leave', async () => {
  const found = await ask('get-team-broadcast-info');
  const team = found.team as { broadcast_token: string };
  const { host, certificate } = await service.address();
  assert.equal(found.publicBaseUrl, `http://${host}`);

  // The service's certificate is handed over as the authority to accept, since it was drawn on
  // this machine and no public authority vouches for it.
  const page = await connectPage(`https://${host}`, { renderToken: team.broadcast_token }, { ca: certificate });
  // Listening starts before the update is sent, otherwise the event could pass unheard.
  const heard = new Promise<Record<string, unknown>>((resolve) => page.once('update:render1', resolve));
  const graphic = { template: 'NewsBadge/wrapper.html', f0: 'Ada', newsSuitePalette: colourSchemes.Signal };
  const meant = { renderTarget: '1', teamBroadcastToken: team.broadcast_token };
  assert.equal((await ask('send-team-broadcast-update', { ...graphic, ...meant })).success, true);
  const { timeZone: studioTimeZone } = new Intl.DateTimeFormat().resolvedOptions();
  // The page hears the graphic without the target and the token, which serve to address it, and
  // with the studio's time zone added.
  assert.deepEqual(await heard, { ...graphic, studioTimeZone });
  const changed = new Promise<{ mode: object }>((resolve) => page.once('render-background:change', resolve));
  const green = { scope: 'team', mode: 'chroma-green' };
  assert.equal((await requests.background({ method: 'POST', body: green })).success, true);
  // Just the scope and the mode were sent; the empty device fields and the target 'both' are
  // filled in on the way.
  assert.deepEqual((await changed).mode, { mode: green.mode, deviceId: '', deviceLabel: '', renderTarget: 'both' });
  page.close();

  const teams = await ask('chat-request', { path: '/api/teams' });
  assert.equal((teams.data as { teams: unknown[] }).teams.length, 1);
  // This path is relayed, in lower-case method too, and the service itself refuses. The numeric
  // status code tells such an answer from the refusals below, which carry none.
  const friend = await ask('chat-request', { method: 'post', path: '/api/friends/request', body: { email: 'x@y.z' } });
  assert.deepEqual([friend.success, typeof friend.statusCode], [false, 'number']);
  const secrets = await ask('chat-request', { path: '/api/auth/me' });
  assert.deepEqual(secrets, { success: false, error: 'Unsupported chat API path.' });
  const method = await ask('playlist-scheduler-request', { method: 'patch', path: '/api/playlist-scheduler' });
  assert.deepEqual(method, { success: false, error: 'Unsupported scheduler request method.' });
  // The path is a permitted one, as the request for teams above shows; here the sender's address
  // alone leads to the refusal.
  const foreign = await ask('chat-request', { path: '/api/teams' }, 'https://example.com/');
  assert.deepEqual(foreign, { success: false, error: 'This action is only available to the local Torva controller.' });
});

/**
 * Ends the newest helper process, as each restart adds one to the list. The exit listener is set
 * before the kill, so the event cannot be missed, and callers go on once the process is really
 * gone.
 */
async function killService(): Promise<void> {
  const child = platform.helpers.at(-1)!;
  const died = new Promise((resolve) => child.once('exit', resolve));
  child.kill('SIGKILL');
  await died;
}

test('a service that dies comes back at its address, with its accounts and an administrator', async () => {
  const { port, operator } = await service.own!.ready();
  assert.equal(operator.user.is_admin, 1);
  const database = new Database(join(home, '.torva/hosted/database.sqlite'));
  database.exec('UPDATE users SET is_admin = 0'); // as older versions left them
  database.close();
  await killService();
  const back = await service.own!.ready();
  // The whole user is compared, so is_admin has to be 1 again although the database was just set
  // to 0: the restart gives the right back.
  assert.deepEqual([back.port, back.operator.user], [port, operator.user]);
  assert.equal((await ask('get-team-broadcast-info')).success, true);

  const other = createServer();
  // Resolves once the port is held; a failed listen rejects, and the loop turns that into null,
  // kills the service again and retries.
  const takePort = () => once(other.listen(port, '127.0.0.1'), 'listening');
  // On a busy machine the next service can be there first.
  do await killService();
  while (!(await takePort().catch(() => null)));
  // With its port taken, the service starts at another one instead of failing.
  assert.notEqual((await service.own!.ready()).port, port);
  await new Promise((closed) => other.close(closed));
  // Freeing the port does not move a running service. It takes a restart, which finds the usual
  // port again, so the detour was not kept as the new address.
  await killService();
  assert.equal((await service.own!.ready()).port, port);
});

test('a password that nobody knows any more is set anew', async () => {
  const { firstAccount } = await service.own!.ready();
  // If the service hands out no first account, the address comes from the stored session, which
  // gives it without the key store.
  const email = firstAccount?.email ?? readDesktopSession()!.email;
  const session = readDesktopSession(keyStore)!;
  writeDesktopSession({ ...session, remote_cookie: 'token=ended' }, keyStore); // as after a week
  // The invitations can be read only with a valid cookie, so each round proves that a new session
  // replaced the ended one. The second round shows that a password set this way can be set again.
  for (const password of ['a first try', 'fresh start']) {
    assert.deepEqual(await ask('desktop:set-password', password), { success: true });
    const invitations = await ask('chat-request', { path: '/api/teams/invitations' });
    assert.equal(invitations.success, true, 'the desktop has a session as before');
  }
  assert.deepEqual(await ask('desktop:sign-in', { email, password: 'fresh start' }), { success: true });
  // Drops what the sign-in noted, because the next test compares the list exactly.
  steps.length = 0;
  // Five characters are one too few. The handler rejects here, where a refused sign-in resolves
  // with success false.
  await assert.rejects(ask('desktop:set-password', 'short'), /at least 6 characters/);
});

test('all that an account has here ends with it, the stream first: when another one signs in, and at a sign-out', async () => {
  // The order is part of the check, since the lists are compared entry by entry: the stream has to
  // stop before the show, the outputs and the stored data go.
  const ended = ['broadcast stopped', 'show ended', 'outputs stopped', 'music-player.html closed', 'storage cleared'];
  const other = { email: 'other@example.com', password: 'harbour lights', name: 'Other' };
  // Registering straight at the service leaves the desktop's session alone, so the first account
  // is still signed in when the other one arrives.
  const { statusCode } = await service.request('/api/auth/register', { method: 'POST', body: other });
  assert.equal(statusCode, 200);
  assert.deepEqual(await ask('desktop:sign-in', other), { success: true });
  assert.deepEqual(steps.splice(0), [...ended, 'controller']);
  assert.deepEqual(await ask('desktop:sign-in', other), { success: true });
  assert.deepEqual(steps.splice(0), ['controller'], 'whoever comes back finds his show');

  // The address belongs to the account now signed in, and the reason is what the shell's failure()
  // returns.
  const failed = { email: other.email, reason: 'Other programs have the ports.' };
  assert.deepEqual(await ask('desktop:get-failed-start'), failed);
  await ask('desktop:try-again');
  assert.deepEqual(steps.splice(0), ['controller']);
  assert.deepEqual(await ask('desktop:sign-out'), { success: true });
  assert.deepEqual(steps.splice(0), [...ended, 'sign-in page']);
  // After the sign-out no account is left to report a failed start for, the session file is gone,
  // and relayed requests fail.
  assert.equal(await ask('desktop:get-failed-start'), null);
  assert.equal(existsSync(join(home, '.torva/desktop-session.json')), false);
  assert.equal((await ask('chat-request', { path: '/api/teams' })).success, false);
});

test('without the service nobody signs in, and the operator reads why', async () => {
  // The wait is set up before stop(), because the process may exit while stop() is still running.
  const ended = once(platform.helpers.at(-1)!, 'exit');
  await service.own!.stop();
  await ended; // killed on a busy machine, it can answer for a moment
  const { success, error } = await ask('desktop:sign-in', { email: 'a@b.c', password: 'x' });
  assert.equal(success, false);
  assert.match(String(error), /^Could not connect to the Torva server: .*ECONNREFUSED/);
});
