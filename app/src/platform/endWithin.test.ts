/*
 * Starts a Node process that hangs on a file, lets it call `endWithin` and exit, and checks that
 * it was killed.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

test('a process ends although a disk never answers', {
  skip: process.platform === 'win32' && 'it has no such files',
  timeout: 60_000,
}, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-silent-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const silent = join(folder, 'clip.mp4');
  execFileSync('mkfifo', [silent]); // nobody writes into it, so whoever opens it waits for ever
  const { href } = new URL('./endWithin.ts', import.meta.url);
  const ending = `
    require('node:fs').open(${JSON.stringify(silent)}, () => {});
    import(${JSON.stringify(href)}).then(({ endWithin }) => {
      endWithin(100);
      process.exit();
    });`;
  // The child imports a TypeScript file, for which it needs the `tsx` loader.
  const child = spawn(process.execPath, ['--import', 'tsx', '-e', ending], { stdio: 'inherit' });
  t.after(() => child.kill('SIGKILL'));
  // `exit` gives a code and a signal; a process that had ended by itself would give a code and
  // null.
  assert.deepEqual(await once(child, 'exit'), [null, 'SIGKILL']);
});
