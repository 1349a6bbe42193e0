/*
 * Runs the main log against a real file in a home directory of its own. The tests share that file
 * and the module's state, the byte count and the queue, so their order matters and a line of one
 * may still arrive during the next.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ownHome } from '../../../tests/support/ownHome.ts';

const home = ownHome();
/**
 * Imported only after ownHome() has run, because the module settles its file path while it loads.
 */
const { appendMainLog, capMainLog, flushMainLog, MAIN_LOG_MAX_BYTES } = await import('./mainLog.ts');
const file = join(home, '.torva/desktop-main.log');

/**
 * Appending returns before the disk is written, so this polls until exactly that many lines are
 * there, then strips the timestamps.
 */
async function written(lines: number): Promise<string[]> {
  for (;;) {
    const found = readFileSync(file, 'utf8').split('\n').filter(Boolean);
    if (found.length === lines) return found.map((line) => line.replace(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] /, ''));
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}

test('lines keep the order of the calls, with their details as JSON, whatever these are', async () => {
  writeFileSync(file, '');
  const circular: Record<string, unknown> = {};
  // JSON.stringify throws on this, which leads to the fallback: the inspected text as a JSON
  // string.
  circular.self = circular;
  appendMainLog('INFO', 'one', { pid: 42 });
  appendMainLog('WARN', 'two');
  appendMainLog('ERROR', 'three', circular);
  const lines = await written(3);
  assert.deepEqual(lines.slice(0, 2), ['[INFO] one {"pid":42}', '[WARN] two']);
  assert.match(lines[2]!, /^\[ERROR\] three ".*Circular.*"$/);
});

test('the log is emptied by the line that no longer fits, and at start only when it is too big', async () => {
  // Stretches the file with zero bytes to exactly the limit, which capMainLog still accepts. One
  // more line exceeds it.
  truncateSync(file, MAIN_LOG_MAX_BYTES);
  capMainLog();
  assert.equal(statSync(file).size, MAIN_LOG_MAX_BYTES);
  appendMainLog('INFO', 'fresh');
  // Without this wait, the zero bytes would pass for the one line that written(1) looks for.
  while (statSync(file).size > 100) await new Promise((resolve) => setTimeout(resolve, 5));
  assert.deepEqual(await written(1), ['[INFO] fresh']);

  truncateSync(file, MAIN_LOG_MAX_BYTES + 1);
  capMainLog();
  assert.equal(statSync(file).size, 0);
});

test('a process that ends leaves its last words', () => {
  writeFileSync(file, '');
  appendMainLog('INFO', 'already on its way');
  appendMainLog('WARN', 'process exit', { code: 0 });
  // Nothing is awaited since the appends, so both lines are still queued, the first with its write
  // under way. It must appear once, not twice.
  flushMainLog();
  const lines = readFileSync(file, 'utf8').split('\n');
  // the last line of before may still be on its way
  const said = lines.map((line) => line.slice(line.indexOf(' ') + 1)).filter((line) => line !== '[INFO] fresh');
  assert.deepEqual(said, ['[INFO] already on its way', '[WARN] process exit {"code":0}', '']);
});

test('a log that nobody can open keeps no desktop from starting', () => {
  rmSync(file);
  // A link to itself can't be resolved, so reading its size throws.
  symlinkSync(file, file);
  capMainLog();
});
