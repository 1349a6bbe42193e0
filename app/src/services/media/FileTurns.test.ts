/*
 * Holds calls to a silent share open and checks who still gets a turn, then checks which mount a
 * folder belongs to.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mountsIn, volumeAmong } from '../../utils/files/volumeOf.ts';
import { FileTurns } from './FileTurns.ts';

test('many folders of a share that is silent hold few threads, and the others are read in turns', async () => {
  const volume = (folder: string) => (folder.startsWith('/nas') ? '/nas' : '/');
  const turns = new FileTurns({ ofFolder: 2, ofVolume: 3, ofAll: 4 }, volume);
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  for (let folder = 0; folder < 30; folder += 1) {
    for (const call of ['list', 'look']) {
      void turns.run(`/nas/${folder}`, () => {
        asked.push(`${folder} ${call}`);
        return new Promise<void>((answer) => answers.push(answer));
      });
    }
  }
  // Folder 0 takes both of its slots and folder 1 the third, which fills the share. One of the
  // four slots in all stays free for /disk.
  assert.deepEqual(asked, ['0 list', '0 look', '1 list']);

  const read: string[] = [];
  const reading = ['clips', 'clips', 'clips', 'stills'].map((folder) =>
    turns.run(`/disk/${folder}`, async () => void read.push(folder)),
  );
  await Promise.all(reading);
  // That one slot runs these calls singly. After its second call clips goes behind stills, so its
  // third comes last.
  assert.deepEqual(read, ['clips', 'clips', 'stills', 'clips']);
  await assert.rejects(
    turns.run('/disk/clips', () => Promise.reject(new Error('gone'))),
    /gone/,
  );

  while (asked.length < 60 || answers.length > 0) {
    answers.shift()?.();
    await new Promise(setImmediate);
  }
  // Entry 3 was '1 look', and folder n was listed as entry n + 2, so 28 stands at 30. Only then do
  // the second calls begin.
  assert.deepEqual(asked.slice(30, 34), ['28 list', '29 list', '2 look', '3 look'], 'each folder has its turn');
});

test('a folder lies on the innermost share around it', () => {
  const mounts = mountsIn(`21 1 254:1 / / rw - ext4 /dev/vda rw
35 21 0:44 / /mnt/Studio\\040A rw - nfs4 nas:/a rw
36 35 0:45 / /mnt/Studio\\040A/archive rw - cifs //nas/b rw
`);
  // In a mount table \040 is a space. Studio Arena shares its first letters with the share Studio
  // A but lies beside it, so whole path segments have to match.
  for (const [folder, volume] of [
    ['/home/studio/Clips', '/'],
    ['/mnt/Studio A/Clips', '/mnt/Studio A'],
    ['/mnt/Studio A', '/mnt/Studio A'],
    ['/mnt/Studio A/archive/2020', '/mnt/Studio A/archive'],
    ['/mnt/Studio Arena', '/'],
  ] as const) {
    assert.equal(volumeAmong(mounts, folder), volume);
  }
});
