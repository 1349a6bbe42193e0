/*
 * Pins down which clips a command reaches, how long a part of a longer file plays, and what a
 * repeated command may still replace. Clips are handed over as pairs of id and command in the
 * order in which they were played, because the answer depends on that order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { again } from './air.ts';
import { clipsMeant, countedInFile, lengthOf } from './clipCommands.ts';
import type { NdiVideoCommand } from './media.ts';

test('a command means the same clips for the engine, the pages and the show', () => {
  // The spaces around the first x are trimmed, so a and b share a group; c belongs to none.
  const played = { a: ' x ', b: 'x', c: '', d: 'y' };
  const clips = Object.entries(played).map(([id, sourceGroupId]) => [id, { sourceGroupId }] as const);
  // Ids of one letter let the joined answer show both choice and order. Without id and group a
  // stop means every clip, but a mute means none.
  const cases: [command: Partial<NdiVideoCommand>, id: string, meant: string][] = [
    [{ action: 'stop' }, '', 'abcd'],
    [{ action: 'stop' }, 'c', 'c'],
    [{ action: 'stop', sourceGroupId: 'x' }, 'c', 'ab'],
    [{ action: 'mute', sourceGroupId: 'x' }, 'c', 'abc'],
    [{ action: 'mute' }, '', ''],
    [{ action: 'play', sourceGroupId: 'x' }, 'new', ''],
    [{ action: 'play', sourceGroupId: 'x', replaceGroupOnReady: true }, 'new', 'ab'],
    [{ action: 'play', replaceGroupOnReady: true }, 'new', ''],
    [{ action: 'play', replaces: ['c', 'd'] }, 'd', 'c'],
    [{ action: 'play', replaces: ['c'], sourceGroupId: 'x', replaceGroupOnReady: true }, 'new', 'abc'],
    [{ action: 'play', replaceAllOnReady: true }, 'new', 'abcd'],
    [{ action: 'play', replaceAllOnReady: true }, 'c', 'ab'],
  ];
  for (const [command, id, meant] of cases)
    assert.equal(clipsMeant(command, id, clips).join(''), meant, JSON.stringify([command, id]));
});

test('a part of a library’s file is as long as its command says, wherever in the file it lies', () => {
  const part = { recordSource: true, recordStart: 62, trimStart: 2, duration: 10 };
  // The length is 10 − 2 = 8, taken before 62 replaces the trim; afterwards the same sum would
  // fall below zero.
  assert.equal(lengthOf(countedInFile(part)), 8);
  assert.equal(countedInFile(part).trimStart, 62);
  assert.equal(lengthOf(countedInFile({ ...part, playbackDuration: 3 })), 3);
  assert.equal(lengthOf({ playbackDuration: 9_999_999 }), 0, 'that is for good');
});

test('a clip that comes back on an output whose page crashed takes nobody’s place there', () => {
  // All three ways of taking a place are set, and each alone would hit the clip called other, so
  // one that survived would show.
  const place = { sourceGroupId: 'x', replaceGroupOnReady: true, replaceAllOnReady: true, replaces: ['other'] };
  const command = { itemId: 'clip', template: '', ndiVideo: { action: 'play', ...place } as const };
  const { ndiVideo } = again({ command, outputs: [1], since: 0 }, 1000);
  assert.deepEqual(clipsMeant(ndiVideo!, 'clip', [['other', { sourceGroupId: 'x' }]]), []);
});
