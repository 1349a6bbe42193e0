import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { RtmpProfiles } from './RtmpProfiles.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-rtmp-'));
const file = join(folder, 'rtmp-broadcast.json');
after(() => rmSync(folder, { recursive: true }));
// Empties the folder, so that each test begins without a settings file.
beforeEach(() => {
  for (const name of readdirSync(folder)) rmSync(join(folder, name));
});

/** Seals by writing backwards; `open` says whether the operating system's store answers. */
const keyStore = {
  open: true,
  available: () => keyStore.open,
  encrypt: (text: string) => Buffer.from([...text].reverse().join('')),
  // The text 'foreign' plays a key sealed under another account, which can't be opened here.
  decrypt: (sealed: Buffer) => {
    if (sealed.toString() === 'foreign') throw new Error('another user’s');
    return [...sealed.toString()].reverse().join('');
  },
};
const warnings: unknown[] = [];
const profiles = new RtmpProfiles(file, keyStore, (...warning) => warnings.push(warning));
const config = { streamName: 'News', server: 'rtmp://host/live', outputId: 'render2', streamKey: 'secret' };
const sealed = (text: string) => Buffer.from(text).toString('base64');
const stored = () => JSON.parse(readFileSync(file, 'utf8'));

test('streams are kept for the owner alone, their keys sealed', () => {
  assert.equal(profiles.list().profiles[0]?.server, 'rtmps://');
  assert.deepEqual(readdirSync(folder), [], 'looking writes nothing');
  profiles.save(config);
  assert.deepEqual(profiles.active(), config);
  assert.ok(!readFileSync(file, 'utf8').includes('secret'));
  // No permission bit may be set for group or others.
  assert.equal(statSync(file).mode & 0o077, 0);

  profiles.create();
  assert.deepEqual(
    profiles.list().profiles.map(({ streamName }) => streamName),
    ['News', 'Stream 2'],
  );
  assert.throws(() => profiles.select('no such'), { code: 'RTMP_PROFILE_NOT_FOUND' });
  // The new stream was active and last in the list, so the one before it becomes active.
  profiles.remove(profiles.list().activeProfileId);
  assert.equal(profiles.active().streamName, 'News');
  // With one stream left, that rule is checked before the id is looked up, hence this code and not
  // RTMP_PROFILE_NOT_FOUND.
  assert.throws(() => profiles.remove('no such'), { code: 'RTMP_PROFILE_REQUIRED' });
});

test('files of older versions and edited files are read as far as they make sense', () => {
  // The older form has no list: its fields lie at the top level and become a single profile. 'yek'
  // opens to 'key'.
  writeFileSync(file, JSON.stringify({ streamName: 'Old', server: 'rtmp://old', encryptedStreamKey: sealed('yek') }));
  assert.deepEqual(profiles.active(), {
    streamName: 'Old',
    server: 'rtmp://old',
    outputId: 'render1',
    streamKey: 'key',
  });
  writeFileSync(
    file,
    JSON.stringify({ activeProfileId: 'z', profiles: [{ id: 'a' }, { id: 'a' }, { id: 'b c', outputId: 'prompter' }] }),
  );
  const { activeProfileId, profiles: read } = profiles.list();
  // 'z' names no profile, so the first is active. The second 'a' gets its position appended, and
  // 'b c' isn't a valid id because of the space.
  assert.deepEqual([activeProfileId, ...read.map(({ id }) => id)], ['a', 'a', 'a-2', 'stream-3']);
  assert.deepEqual([read[1]?.streamName, read[2]?.outputId], ['Stream 2', 'render1']);
});

test('a key that can’t be read now is still there when it can', () => {
  writeFileSync(file, JSON.stringify({ profiles: [{ id: 'a', encryptedStreamKey: sealed('foreign') }] }));
  assert.equal(profiles.active().streamKey, '');
  // The page shows the unreadable key as empty and sends it back empty, which must not count as a
  // change.
  profiles.save({ ...config, streamKey: '' });
  assert.equal(stored().profiles[0].encryptedStreamKey, sealed('foreign'));
  profiles.save(config);
  // With the store closed the key reads as empty, yet renaming the stream has to keep the sealed
  // one.
  keyStore.open = false;
  profiles.save({ ...config, streamName: 'Renamed', streamKey: '' });
  keyStore.open = true;
  assert.deepEqual(profiles.active(), { ...config, streamName: 'Renamed' });
});

test('a broken file is set aside, never written over', () => {
  writeFileSync(file, '{"profiles": [');
  assert.equal(profiles.list().profiles.length, 1);
  profiles.save(config);
  const aside = readdirSync(folder).find((name) => name.includes('broken'));
  assert.equal(readFileSync(join(folder, aside ?? ''), 'utf8'), '{"profiles": [');
  // Listing moved the broken file away, so the save that followed found none and had nothing to
  // warn of.
  assert.equal(warnings.length, 1);
});
