/*
 * Checks who wins on a Bus when cuts reach a simulated switcher late, out of order or not at all.
 * setTimeout is mocked: pass() moves that clock, while farSwitcher() gives packets their delays
 * and records what arrives. The tests press sources, let time pass and compare the answers with
 * the source on air.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { Bus, type BusLine } from './Bus.ts';

beforeEach(() => {
  mock.timers.reset();
  mock.timers.enable({ apis: ['setTimeout'] });
});

const STEP_MS = 10;
/**
 * A timer set in a promise callback exists only once that callback has run, so the clock moves in
 * small steps with a real setImmediate after each. Time is rounded up: pass(45) ticks five times,
 * to 50.
 */
async function pass(ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += STEP_MS) {
    mock.timers.tick(STEP_MS);
    await settled();
  }
}
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const GIVEN_UP_MS = 4000;

/** A switcher behind a network on which each packet takes its own time. */
function farSwitcher(packet: () => number) {
  const far = { program: 'input1', isOff: false, received: [] as string[] };
  const bus = new Bus();
  let presses = 0;
  const line = (source: string): BusLine => ({
    send: async () => {
      const taken = after(packet()).then(() => {
        if (far.isOff) throw new Error('refused');
        far.program = source;
        far.received.push(source);
      });
      // Silence is counted from the sending and covers both ways: packets of 2500 and 2000 make
      // the sender give up at 4000, although the cut arrived at 2500.
      const silence = after(GIVEN_UP_MS).then(() => Promise.reject(new Error('silent')));
      await Promise.race([taken.then(() => after(packet())), silence]);
    },
    read: async () => {
      await after(packet());
      return far.isOff ? undefined : far.program;
    },
  });
  // The returned object stays empty until the bus decides; then it holds true, false or the
  // error's message.
  const press = (source: string, askedAt = ++presses) => {
    const answer: { is?: boolean | string } = {};
    bus.route(askedAt, source, line(source)).then(
      (isRouted) => Object.assign(answer, { is: isRouted }),
      ({ message }) => Object.assign(answer, { is: message }),
    );
    return answer;
  };
  return { far, press };
}

/** Numbers from 0 to 1, the same ones in each run. */
function dice(last = 7): () => number {
  return () => {
    last = (last * 48271) % 2147483647;
    return last / 2147483647;
  };
}

test('of a thousand pairs of cuts the last one pressed is on air, or it is said to have failed', async () => {
  const roll = dice();
  const { far, press } = farSwitcher(() => (roll() < 0.1 ? 3000 * roll() : 60 * roll()));
  for (let pair = 0; pair < 1000; pair += 1) {
    far.isOff = pair % 50 === 49;
    const older = press(`older ${pair}`);
    await pass(50 + 450 * roll());
    const newer = press(`newer ${pair}`);
    for (let waited = 0; older.is === undefined || newer.is === undefined; waited += STEP_MS) {
      assert.ok(waited < 15_000, 'it takes too long to be told');
      await pass(STEP_MS);
    }
    assert.equal(newer.is, far.isOff ? 'refused' : true);
    assert.equal(far.program === `newer ${pair}`, newer.is === true, `${far.program} is on air`);
  }
});

test('of several that wait only the newest goes, after a second at most, and what somebody cut at the switcher stays', async () => {
  let ways = [2500];
  const { far, press } = farSwitcher(() => ways.shift() ?? 0);
  const slow = press('slow');
  await pass(STEP_MS);
  const middle = press('middle');
  await pass(500);
  const newest = press('newest');
  // The newest was pressed at 510 and waits until 1510. The middle one waited until 1010 and then
  // found itself overtaken.
  await pass(990);
  assert.deepEqual([far.received, middle.is], [[], false]);
  await pass(50);
  assert.deepEqual([far.received, newest.is], [['newest'], undefined]);
  await pass(1000);
  // The slow cut lands at 2500 on top of the newest, which then reads it on air and is sent again.
  assert.deepEqual(far.received, ['newest', 'slow', 'newest']);
  assert.deepEqual([slow.is, newest.is], [true, true]);

  ways = [1500, 0, 0, 500];
  press('slow');
  await pass(STEP_MS);
  press('other');
  await pass(1700);
  assert.equal(far.program, 'slow');
  // The slow cut arrived at 1500, but its answer takes 500 more. The other one therefore looks
  // only at 2000, finds neither itself nor the slow one, and sends nothing.
  far.program = 'by hand';
  await pass(1000);
  assert.equal(far.program, 'by hand');
});

test('what was asked for before is not put over a newer cut, however late it is ready', async () => {
  const { far, press } = farSwitcher(() => 0);
  const layoutAskedAt = 0.5;
  press('camera');
  await pass(STEP_MS);
  const layout = press('layout', layoutAskedAt);
  await pass(STEP_MS);
  assert.deepEqual([layout.is, far.received], [false, ['camera']]);
});
