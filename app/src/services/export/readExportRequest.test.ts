/*
 * Checks how loosely a request is read: odd kinds of values give way to the usual ones, but
 * numbers out of range are refused with status 400.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readExportRequest } from './readExportRequest.ts';

test('what a request leaves out or says in another way is as usual', () => {
  const usual = { x: 70, y: 70, origin: 'bottom-left' };
  // Duration and rate are texts here, not numbers, so both are passed over: 8000 becomes 5000 and
  // 30 becomes 25.
  const { placement, ...film } = readExportRequest({ template: 'RU3/RU3.html', duration: '8000', fps: '30' });
  assert.deepEqual(film, { template: 'RU3/RU3.html', fields: {}, duration: 5000, fps: 25 });
  assert.deepEqual(placement, usual);
  for (const [given, read] of [
    ['0,0,center', { x: 0, y: 0, origin: 'center' }],
    ['120,abc', { x: 120, y: 70, origin: 'bottom-left' }],
    ['  ', usual],
    [7, usual],
    [
      { x: 1, y: 2, origin: 'top-right' },
      { x: 1, y: 2, origin: 'top-right' },
    ],
  ]) {
    assert.deepEqual(readExportRequest({ placement: given }).placement, read);
  }
});

test('no request fills the disk or holds up the others for hours', () => {
  for (const film of [{ fps: 0 }, { fps: -25 }, { fps: 1000 }, { duration: -1 }, { duration: 3_600_000 }]) {
    assert.throws(() => readExportRequest(film), { statusCode: 400 });
  }
  // 300 seconds at 25 frames a second are 7500 frames. At 60 the same number is reached after 125
  // seconds, so the same duration is refused.
  assert.equal(readExportRequest({ duration: 300_000 }).duration, 300_000);
  assert.throws(() => readExportRequest({ duration: 300_000, fps: 60 }), /up to 125 seconds/);
});
