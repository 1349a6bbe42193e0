/*
 * Checks on real processes that giveWay and comeFirst change both the priority of a process and
 * the share of its session.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { constants, getPriority } from 'node:os';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { comeFirst, giveWay } from './precedence.ts';

const { PRIORITY_BELOW_NORMAL, PRIORITY_ABOVE_NORMAL } = constants.priority;
/**
 * Others may not raise a priority: setShare then returns before it touches the session, so both
 * are expected at 0.
 */
const isAdministrator = process.getuid?.() === 0;

test('a session steps back or goes first as a whole, also for others that ask for nothing', {
  skip: !existsSync('/proc/self/autogroup'),
}, async (t) => {
  const cases = [
    { ask: giveWay, steps: PRIORITY_BELOW_NORMAL },
    { ask: comeFirst, steps: isAdministrator ? PRIORITY_ABOVE_NORMAL : 0 },
  ];
  for (const { ask, steps } of cases) {
    // Detached, it leads a session of its own, so the test runner's share stays as it is.
    const session = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
    t.after(() => session.kill());
    ask(session.pid!);
    assert.equal(getPriority(session.pid!), steps);
    const share = () => readFile(`/proc/${session.pid}/autogroup`, 'utf8');
    // setShare doesn't wait for its write, so the new share may show later.
    while (!(await share()).includes(`nice ${steps}\n`)) await pause(20);
  }
});
