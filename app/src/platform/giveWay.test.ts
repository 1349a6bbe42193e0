/*
 * Lowers a real process with giveWay and reads the outcome back from the system. The priority of
 * the process is there at once; the share of its session is polled, because giveWay doesn't wait
 * for that write.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { constants, getPriority } from 'node:os';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { giveWay } from './giveWay.ts';

const STEPS = constants.priority.PRIORITY_BELOW_NORMAL;
const SHARES = '/proc/self/autogroup';

test('a session steps back as a whole, also for others that ask for nothing', {
  skip: !existsSync(SHARES),
}, async (t) => {
  // On Linux, detached starts the child in a session of its own, so the autogroup read below isn't
  // that of the test runner.
  const session = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
  t.after(() => session.kill());
  giveWay(session.pid!);
  assert.equal(getPriority(session.pid!), STEPS);
  const share = () => readFile(`/proc/${session.pid}/autogroup`, 'utf8');
  while (!(await share()).includes(`nice ${STEPS}`)) await pause(20);
});
