import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import Database from 'better-sqlite3';

const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const file = join(home, 'database.sqlite');
Object.assign(process.env, { HOME: home, APPDATA: home, HOST: '127.0.0.1', PORT: '19156', DATABASE_PATH: file });
await import('./environment.ts');
const { LocalServer } = await import('./LocalServer.ts');
const server = new LocalServer();
after(async () => {
  await server.close();
  rmSync(home, { recursive: true });
});

test('a start that failed because another program held the database succeeds once that is gone', async () => {
  const other = new Database(file);
  other.exec('BEGIN EXCLUSIVE');
  await assert.rejects(server.start(), { code: 'SQLITE_BUSY' });
  other.close();
  await server.start();
  assert.equal((await fetch(`http://127.0.0.1:${server.port}/api/version`)).status, 200);
});
