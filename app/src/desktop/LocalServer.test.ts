/*
 * Runs a real `LocalServer` on a database of its own and asks it over HTTP. The tests share that
 * one server and depend on their order: the first starts it, and the later ones read from the port
 * it got. A plain socket holds the port asked for during the whole run, so the server has to move
 * to another one, and the last test expects to hear of that.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { after, test } from 'node:test';
import Database from 'better-sqlite3';
import { ownHome } from '../../../tests/support/ownHome.ts';
import type { Show } from '../../shared/show.ts';

const home = ownHome();
const file = join(home, 'database.sqlite');
/**
 * Port 0 lets the system choose a free one, which this listener then keeps busy.
 */
const other = createServer().listen(0, '127.0.0.1');
await once(other, 'listening');
const PORT = String((other.address() as AddressInfo).port);
// Static imports would run before this line, so the modules that read these values are imported
// after it.
Object.assign(process.env, { HOST: '127.0.0.1', PORT, DATABASE_PATH: file });
await import('./environment.ts');
const { LocalServer } = await import('./LocalServer.ts');
const { writeDesktopSession } = await import('./desktopSession.ts');
const keyStore = { available: () => true, encrypt: Buffer.from, decrypt: String };
const server = new LocalServer(undefined, keyStore);
after(async () => {
  other.close();
  await server.close();
});

test('a start that failed because another program held the database succeeds once that is gone', async () => {
  const other = new Database(file);
  other.exec('BEGIN EXCLUSIVE');
  // The lock stops `openDatabase()` before the server's module is imported, so that import can
  // still succeed later.
  await assert.rejects(server.start(), { code: 'SQLITE_BUSY' });
  other.close();
  await server.start();
  assert.equal((await fetch(`http://127.0.0.1:${server.port}/api/version`)).status, 200);
});

test('what its operator entrusts to the server is sealed by this computer', async () => {
  signIn();
  const { keyPersistence } = (await read('/api/ograf-ai/provider')) as { keyPersistence: string };
  assert.equal(keyPersistence, 'encrypted');
});

test('every controller of the operator hears from which outputs nothing comes, and what else is wrong here', async () => {
  signIn();
  server.noteOutputs({ silent: [], muted: [] });
  assert.match(((await read('/api/show')) as Show).trouble!.title, new RegExp(`Another program has port ${PORT}`));
  // The file beside the database is enough to report damage, and this displaces the message about
  // the port.
  writeFileSync(`${file}.damaged`, '');
  server.noteOutputs({ silent: [2], muted: [1] });
  const { silent, muted, trouble } = (await read('/api/show')) as Show;
  assert.deepEqual([silent, muted], [[2], [1]]);
  assert.match(trouble!.title, /database is damaged/);
});

function signIn(): void {
  const session = { user_id: 1, email: 'operator@example.com', name: 'Operator', render_token: 'a'.repeat(32) };
  writeDesktopSession({ ...session, remote_cookie: '', signed_in_at: '' });
}

const read = async (path: string) => (await fetch(`http://127.0.0.1:${server.port}${path}`)).json();
