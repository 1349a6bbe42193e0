/*
 * Checks the two ways to a time of day against fixed moments in Oslo: secondsUntil for a given
 * time, which may be past, and secondsFrom for a countdown's text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { secondsFrom } from './countdown.ts';
import { secondsUntil } from './timeOfDay.ts';

test('what begins at a time of day is as far away as clocks will show, also when summer time comes or goes before', () => {
  // At 01:30 before summer time begins, 3.25 (03:15) is 1.75 hours off by the clock, but the hour
  // after 2 is skipped: 0.75.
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

test('a countdown leads to the next time that its text names, also through a night, and ends there', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2027-01-14T21:30:00+01:00') });
  // Seconds count from `ago` before now: 21:00 seen from 20:30 is half an hour away.
  const cases: [text: string, ago: number, hours: number | undefined][] = [
    ['05:00', 0, 5 / 60],
    ['٢٢:٠٠:٠٠', 0, 0.5],
    ['22.00.00', 0, 0.5],
    ['21:00:00', 0, 0],
    ['21:00:00', 3600, 0.5],
    ['10:00:00', 0, 12.5],
    ['10:00:00', 5 * 3600, 17.5],
    ['soon', 0, undefined],
  ];
  // Leaves undefined and 0 as they are.
  for (const [text, ago, hours] of cases)
    assert.equal(secondsFrom(text, 'Europe/Oslo', ago), hours && hours * 3600, text);
});
