/*
 * Deletes an account while pages of it are still connected, has the same address registered again,
 * and checks that the former pages and the new owner neither hear nor reach each other. The test
 * does this twice: after a deletion by an administrator, and after the database went back to a
 * copy that never knew the account, so that even its number is given out again. `restart` replaces
 * the shared `server` but keeps its folder, port and secret, so the open sockets find it again on
 * their own.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import { io, type Socket } from 'socket.io-client';
import {
  ask,
  connectPage,
  postJson,
  registerAccount,
  signInAdmin,
  type TestAccount,
  WITH_ADMIN,
} from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

const ADDRESS = 'anna@example.com';
/**
 * Equal for each start, so that a token refused after a restart can't owe this to a changed
 * secret.
 */
const ENV = { ...WITH_ADMIN, JWT_SECRET: 'the same after each start' };

let server: TestServer;
let browser: Browser;
before(async () => {
  server = await startTestServer({ env: ENV });
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

/**
 * A function, because `server` has no value until `before` has run.
 */
const data = () => join(server.folder, 'dist/app');
/**
 * Takes `database.sqlite` and side files such as `database.sqlite-wal`, in which SQLite may hold
 * the latest writes. A copy or a removal without them could leave a database that doesn't fit
 * together.
 */
const database = (folder: string) => readdirSync(folder).filter((file) => /^database\.sqlite(-\w+)?$/.test(file));

/** Ends the server, does something with its files, and starts it where its pages look for it. */
async function restart(meanwhile: () => void): Promise<void> {
  // The files are touched only between the end of one process and the start of the next, so no
  // server writes to them meanwhile.
  await server.kill();
  meanwhile();
  server = await startTestServer({ folder: server.folder, env: { ...ENV, PORT: new URL(server.url).port } });
}

const play = (itemId: string, headers: Record<string, string>) =>
  postJson(`${server.url}/api/update`, { itemId, template: 'RU3/RU3.html', animation: 'animate-in' }, headers);

/**
 * Listens from the moment of the call, not of the `await`; call it before whatever brings the
 * event about.
 */
const next = (page: Socket, event: string) => new Promise((done) => page.once(event, done));

test('pages of a deleted account stay open, and have nothing of who gets its address or its number', async (t) => {
  const backup = join(server.folder, 'backup');
  // Copied before the account is registered, so that putting it back forgets the account and frees
  // its number.
  await restart(() => {
    for (const file of database(data())) cpSync(join(data(), file), join(backup, file));
  });

  const former = await registerAccount(server.url, ADDRESS);
  const stored = `${server.url}/1/${former.render_token}`;
  const output = await browser.newPage();
  await output.goto(stored);
  const outputToken = output.url().split('/').at(-1);
  // Three ways in: the render token of the account, the token in the address where the output
  // ended up, and, for `undefined`, the token of the sign-in.
  const pages = [former.render_token, outputToken, undefined].map((renderToken) =>
    io(server.url, {
      auth: renderToken ? { renderToken, output: 1 } : { token: former.token },
      transports: ['websocket'],
      forceNew: true,
      reconnectionDelay: 50,
    }),
  );
  t.after(() => pages.forEach((page) => void page.disconnect()));
  // Called ahead of a deletion or restart and awaited after it, this tells that all three sockets
  // were dropped and have connected anew.
  const haveConnected = () => Promise.all(pages.map((page) => next(page, 'connect')));
  await haveConnected();
  await play('his', former.headers);
  const graphics = output.locator('#graphics iframe');
  await graphics.waitFor();

  const heard: unknown[] = [];
  for (const page of pages) page.onAny((...told) => heard.push(told));

  /** Whatever the former owner's pages do and whatever happens to the new one's, neither notices. */
  async function assertApart(owner: TestAccount): Promise<void> {
    await graphics.waitFor({ state: 'detached' });
    // What greets a page that belongs to nobody has arrived by then.
    const settle = () => Promise.all(pages.map((page) => page.emitWithAck('display:clock')));
    await settle();
    // Emptied in place, as the listeners of the pages hold this same array.
    heard.length = 0;
    const hers = await connectPage(server.url, { renderToken: owner.render_token });
    const told: unknown[] = [];
    hers.onAny((event) => told.push(event));

    await play('hers', owner.headers);
    const [, { team }] = await ask(server.url, 'GET /api/teams/active', owner.headers);
    await ask(server.url, 'POST /api/message/team', owner.headers, { teamId: team.id, text: 'Among ourselves' });
    // The acknowledgement follows what the server has sent on the same socket before, so a message
    // that leaked would be in `heard` by now.
    await settle();
    assert.deepEqual(heard, []);
    assert.equal(await graphics.count(), 0);

    // Now the other way round: what the former pages and tokens send must change nothing for the
    // new owner.
    for (const page of pages) {
      for (const event of ['clear:all', 'colors:change', 'render:reload']) page.emit(event, {});
      for (const event of ['template:size', 'item:auto-stop']) page.emit(event, { itemId: 'hers' });
    }
    await settle();
    const bearer = { Authorization: `Bearer ${former.token}` };
    for (const headers of [former.headers, bearer, { 'X-Render-Token': former.render_token }]) {
      assert.equal((await ask(server.url, 'GET /api/teams', headers))[0], 401);
      // The answers to this and to the next request aren't looked at; an effect would show up in
      // `told`.
      await postJson(`${server.url}/api/clear-all`, {}, headers);
      await play('his', headers);
    }
    await hers.emitWithAck('display:clock');
    // Just the two events she caused herself, one by playing and one by writing to her team.
    // Anything from the former owner would make the list longer.
    assert.deepEqual(told, ['update', 'message:team']);
    hers.disconnect();
  }

  const [, { team }] = await ask(server.url, 'GET /api/teams/active', former.headers);
  const deleted = haveConnected();
  await ask(server.url, `DELETE /api/admin/users/${former.id}`, await signInAdmin(server.url));
  await deleted;
  const anna = await registerAccount(server.url, ADDRESS);
  await assertApart(anna);

  const restored = haveConnected();
  const templates = join(data(), 'UserTemplates', `team_${team.id}`);
  const folders = [templates, ...['Fonts', 'Logos'].map((kind) => join(data(), kind, `user_${former.id}`))];
  await restart(() => {
    for (const file of database(data())) rmSync(join(data(), file));
    cpSync(backup, data(), { recursive: true });
    // The backup holds the database alone. These folders bear the numbers of the former team and
    // account, which are about to be given out again.
    for (const folder of folders) mkdirSync(folder, { recursive: true });
  });
  const again = await registerAccount(server.url, ADDRESS);
  assert.equal(again.id, former.id, 'numbers are given out again');
  assert.deepEqual(folders.filter(existsSync), [], 'what he brought along is not hers');
  await restored;
  await assertApart(again);
});
