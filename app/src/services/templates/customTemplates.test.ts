/*
 * Checks on a real temporary folder what finishInterrupted restores, deletes and leaves alone.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { finishInterrupted, hiddenFolder } from './customTemplates.ts';

const root = mkdtempSync(join(tmpdir(), 'torva-interrupted-'));
after(() => rmSync(root, { recursive: true }));

test('a template that was being replaced when the system ended comes back, and half ones go', async () => {
  const scope = join(root, 'team_1');
  const write = (folder: string, content: string) => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'wrapper.html'), content);
  };
  // No folder named lost exists, so its backup is renamed back; replaced has its new folder, so
  // there the backup is deleted.
  write(hiddenFolder(scope, 'lost', 'backup'), 'old');
  write(hiddenFolder(scope, 'lost', 'install'), 'half');
  write(hiddenFolder(scope, 'replaced', 'backup'), 'old');
  write(join(scope, 'replaced'), 'new');
  write(hiddenFolder(scope, 'deleted', 'removed'), 'old');
  // Only folders whose name holds a time before the start are touched, so the clock must move on
  // by a millisecond first.
  const left = Date.now();
  while (Date.now() === left) await setImmediate();
  const finishing = finishInterrupted(root);
  // Named after finishInterrupted took its start time, so it counts as a change still running.
  const saving = hiddenFolder(scope, 'saving', 'install');
  write(saving, 'new');
  await finishing;

  assert.ok(existsSync(saving));
  const shown = readdirSync(scope)
    .filter((name) => !name.startsWith('.saving'))
    .sort();
  assert.deepEqual(shown, ['lost', 'replaced']);
  assert.deepEqual(
    shown.map((name) => readFileSync(join(scope, name, 'wrapper.html'), 'utf8')),
    ['old', 'new'],
  );
});
