/*
 * Checks the normalizer on its own, then the log with a real file in a temporary folder that is
 * removed at the end. The tests of the log share that file, so those that depend on its content
 * begin with clear(). A second DiagnosticLog on the same path plays the part of a restarted
 * program.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { DiagnosticLog } from './DiagnosticLog.ts';
import { normalizeDiagnosticEntry } from './normalizeEntry.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-diagnostics-'));
const file = join(folder, 'diagnostic-terminal.jsonl');
after(() => rmSync(folder, { recursive: true }));

test('entries get levels, titles and limits, and never carry secrets', () => {
  assert.equal(normalizeDiagnosticEntry({ level: 'WARNING' }).level, 'warning');
  assert.equal(normalizeDiagnosticEntry({ level: 'debug' }).title, 'Diagnostic event');
  assert.equal(normalizeDiagnosticEntry({ level: 'error' }).title, 'Operation failed');
  assert.equal(normalizeDiagnosticEntry({ message: 'x'.repeat(2000) }).message.length, 1200);

  // The details themselves are depth 0 and `three` is depth 3, so its members are at depth 4:
  // objects and lists there become a mark and the number 4 becomes text.
  const { details } = normalizeDiagnosticEntry({
    details: {
      renderToken: 'abc',
      Authorization: 'Bearer abc',
      one: { sessionCookie: 'abc', two: { three: { four: { password: 'abc' }, list: ['abc'], count: 4 } } },
    },
  });
  assert.deepEqual(details, {
    renderToken: '[hidden]',
    Authorization: '[hidden]',
    one: { sessionCookie: '[hidden]', two: { three: { four: '[…]', list: '[…]', count: '4' } } },
  });
});

test('a message that repeats is stored once in two seconds, counted from the last stored one', () => {
  mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  const log = new DiagnosticLog(file);
  // The clock stands at 0, 1500 and 2100 ms. The third is only 600 ms after the dropped one but
  // 2100 ms after the stored one, so it is kept. The suggestion differs each time and still
  // doesn't make an entry new.
  const stored = [0, 1500, 600].map((ms, nth) => {
    mock.timers.tick(ms);
    return log.appendDiagnosticEntry({ title: 'Lost frames', suggestion: `Try ${nth}` }) !== null;
  });
  // The last stored time now lies far in the future; only the absolute difference keeps it from
  // counting as recent.
  mock.timers.setTime(1); // the network has corrected the computer's clock
  stored.push(log.appendDiagnosticEntry({ title: 'Lost frames' }) !== null);
  mock.timers.reset();
  assert.deepEqual(stored, [true, false, true, true]);
});

test('the newest 300 survive a restart; a line cut by a crash costs itself only', () => {
  const log = new DiagnosticLog(file);
  log.clear();
  for (let number = 1; number <= 301; number += 1) log.appendDiagnosticEntry({ title: `Entry ${number}` });
  appendFileSync(file, '{"id":"9","title":"half a l');

  const next = new DiagnosticLog(file);
  next.loadDiagnosticEntries();
  next.appendDiagnosticEntry({ title: 'After the crash' });
  // The last 300 lines are entries 3 to 301 and the broken one, which is dropped; the 299 left and
  // the new entry make 300.
  const titles = next.getEntries().map(({ title }) => title);
  assert.deepEqual([titles.length, titles[0], titles.at(-1)], [300, 'Entry 3', 'After the crash']);
  const last = readFileSync(file, 'utf8').trimEnd().split('\n').at(-1)!;
  assert.equal(JSON.parse(last).title, 'After the crash');
});

test('big entries neither outgrow the file nor push each other out of the list', () => {
  const log = new DiagnosticLog(file);
  log.clear();
  // Twenty texts of 1000 characters are just what the normalizer lets through, so an entry takes
  // about 20 KB and the file passes 2 MiB after some hundred of them.
  const details = Array.from({ length: 20 }, () => 'x'.repeat(1000));
  for (let number = 0; number < 200; number += 1) {
    log.appendDiagnosticEntry({ title: String(number), details });
    assert.ok(statSync(file).size <= 2 * 1024 * 1024);
  }
  assert.equal(log.getEntries().length, 200);
  assert.match(readFileSync(file, 'utf8'), /"title":"199"/);
});
