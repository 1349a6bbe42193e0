/*
 * Checks how piecesOf shares out lanes and cuts a booking at midnight, using a leap day so that
 * the next date is in another month.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { type Block, piecesOf } from './model.ts';

const block = (id: number, startTime: string, endTime: string, endDateKey = '2024-02-29') =>
  ({ id, dateKey: '2024-02-29', endDateKey, startTime, endTime, slot: 0 }) as Block;

it('bookings that overlap stand side by side, and one past midnight shows on both days', () => {
  const blocks = [
    block(1, '10:00', '12:00'),
    block(2, '11:00', '13:00'),
    block(3, '12:00', '13:00'),
    block(4, '23:00', '01:00', '2024-03-01'),
  ];
  // Booking 3 starts as 1 ends and reuses lane 0; 4 overlaps none and has the full width.
  const places = piecesOf(blocks, '2024-02-29').map(({ block: { id }, lane, lanes }) => [id, lane, lanes]);
  assert.deepEqual(places, [
    [1, 0, 2],
    [2, 1, 2],
    [3, 0, 2],
    [4, 0, 1],
  ]);
  assert.deepEqual(
    piecesOf(blocks, '2024-03-01').map(({ from, to }) => [from, to]),
    [[0, 60]],
  );
});
