import assert from 'node:assert/strict';
import { test } from 'node:test';
import { secondsUntil } from './timeOfDay.ts';

test('what begins at a time of day is as far away as clocks will show, also when summer time comes or goes before', () => {
  const cases: [now: string, hours: number, wait: number][] = [
    ['2027-01-14T20:30:00+01:00', 21, 0.5],
    ['2027-01-14T20:30:00+01:00', 20, -0.5],
    ['2027-01-14T23:30:00+01:00', 24.5, 1],
    ['2027-03-28T01:30:00+01:00', 3.25, 0.75],
    ['2027-03-28T03:10:00+02:00', 1.5, -40 / 60],
    ['2027-03-27T23:30:00+01:00', 28, 3.5],
    ['2027-10-31T01:30:00+02:00', 4, 3.5],
  ];
  for (const [now, hours, wait] of cases) {
    assert.equal(
      secondsUntil(hours * 3600, 'Europe/Oslo', new Date(now)),
      Math.round(wait * 3600),
      `${hours} at ${now}`,
    );
  }
});
