/*
 * Checks the arithmetic on date keys: shifting a day, finding the day a booking ends on, and
 * keeping its length when it moves. The last two walk tables whose rows hold the arguments and
 * then the expected day. Their bookings start on 2024-12-31, so a day more also crosses into a new
 * year.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addDaysToDateKey, keptEndDateKey, resolveSchedulerEndDateKey } from './calendarDays.ts';

test('days roll over months', () => {
  // 2024 is a leap year, so two days on from the 28th pass through 29 February.
  assert.equal(addDaysToDateKey('2024-02-28', 2), '2024-03-01');
  assert.equal(addDaysToDateKey('2025-01-01', -1), '2024-12-31');
});

test('the day on which a booking ends', () => {
  // Equal times count as running past midnight. An empty or null day leaves the choice to the
  // times, and one before the start is raised to the start.
  const cases: [string | null, string | null, unknown, string][] = [
    ['23:00', '01:00', undefined, '2025-01-01'],
    ['10:00', '10:00', '', '2025-01-01'],
    ['10:00', '11:00', null, '2024-12-31'],
    ['23:00', null, undefined, '2024-12-31'],
    ['10:00', '11:00', '2024-12-30', '2024-12-31'],
    ['23:00', '01:00', '2025-01-03', '2025-01-03'],
  ];
  for (const [start, end, asked, expected] of cases) {
    assert.equal(resolveSchedulerEndDateKey('2024-12-31', start, end, asked), expected);
  }
});

test('a booking that is moved stays as many days long; where its times say how long it is, they do so again', () => {
  // The third row ends a day later than its times say, so that day is carried over to 2025-03-02.
  const cases: [string | null, string | null, string, string | undefined][] = [
    ['10:00', '12:00', '2025-01-02', '2025-03-03'],
    ['23:00', '01:00', '2025-01-01', undefined],
    ['10:00', '12:00', '2025-01-01', '2025-03-02'],
    ['10:00', null, '2024-12-31', undefined],
  ];
  for (const [startTime, endTime, endDateKey, expected] of cases) {
    assert.equal(keptEndDateKey({ dateKey: '2024-12-31', startTime, endDateKey, endTime }, '2025-03-01'), expected);
  }
});
