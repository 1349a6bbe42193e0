/*
 * Checks the phases and the retelling of countdowns with fixed times instead of a real clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { leftAt, onTheSameCount, phaseOf, type StageState, type Timer, type Told } from './stage.ts';

const timer: Timer = { length: 600, left: 600, running: true, warnAt: 60 };

test('a countdown warns before its end, counts over, and is never taken for another state', () => {
  const cases: [Partial<Timer>, number, string][] = [
    [{ length: 0 }, 0, 'clock'],
    [{ running: false }, 600, 'ready'],
    [{ running: false }, 42, 'paused'],
    [{}, 60.1, 'running'],
    [{}, 60, 'warn'],
    [{}, 0, 'over'],
    [{ running: false }, -3, 'over'],
  ];
  for (const [change, left, phase] of cases) assert.equal(phaseOf({ ...timer, ...change }, left), phase);
});

test('a countdown that is told again keeps its second, and an added minute counts', () => {
  const told = (left: number, generatedAt: number) => ({ timer: { ...timer, left }, generatedAt }) as StageState & Told;
  const first = told(600, 1000);
  // The first ends at 601,000 ms, this one at 601,040: a drift of 40 is below 300, so
  // `generatedAt` moves back to 11,000 and both read 580.
  const again = onTheSameCount(first, told(590, 11_040));
  assert.equal(leftAt(again, 21_000), leftAt(first, 21_000));
  // Here the end lies 60,040 ms later, so the new state stands: 650 less 10 seconds.
  assert.equal(leftAt(onTheSameCount(first, told(650, 11_040)), 21_040), 640);
});
