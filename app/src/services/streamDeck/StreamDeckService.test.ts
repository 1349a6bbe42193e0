/*
 * Generates a profile for a fresh account and unpacks the archive again to compare it entry by
 * entry. Names and their order, folder modes, compression, manifests and the addresses behind the
 * keys are checked, since the software that imports the file depends on them. The slices rely on
 * the order of the archive: five folders, four manifests, then the images.
 */
import assert from 'node:assert/strict';
import { buffer } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { promisify } from 'node:util';
import { type Entry, fromBuffer, type ZipFile } from 'yauzl';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { StreamDeckService } from './StreamDeckService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const users = new UserRepository(database);
const profiles = new StreamDeckService(users);

/**
 * Lists the entries in the order of the archive. With lazyEntries the next entry comes only after
 * readEntry is called, so one is read to its end before another starts and the list cannot get
 * mixed up.
 */
async function unpacked(archive: Buffer) {
  const zip: ZipFile = await promisify<Buffer, object, ZipFile>(fromBuffer)(archive, { lazyEntries: true });
  const entries: { name: string; mode: number; method: number; content: Buffer }[] = [];
  // promisify calls the function without its object, so the method has to be bound to the archive
  // first.
  const read = promisify(zip.openReadStream.bind(zip)) as (entry: Entry) => Promise<NodeJS.ReadableStream>;
  await new Promise((done, failed) => {
    zip.on('end', done).on('error', failed);
    zip.on('entry', async (entry: Entry) => {
      const content = await buffer(await read(entry));
      const { fileName: name, compressionMethod: method } = entry;
      // The upper 16 bits of the external attributes hold the Unix mode, which is what the folders
      // are checked for.
      entries.push({ name, mode: entry.externalFileAttributes >>> 16, method, content });
      zip.readEntry();
    });
    // Asks for the first entry; the handler asks for the following ones until the archive ends.
    zip.readEntry();
  });
  return entries;
}

test('a profile has the entries that the Stream Deck software expects', async () => {
  const user = users.create({ email: 'a@example.com' });
  const entries = await unpacked(await profiles.generateProfile(user.id, 'http://127.0.0.1:9156', { mode: 'local' }));
  const profile = 'E5E8B739-9307-49F6-A076-715B35E15F65.sdProfile/';
  const page = `${profile}Profiles/HJJLMFK90H09FEEJ6931MTKO1GZ/`;
  const images = [
    'hero-play',
    'hero-stop',
    'hero-up',
    'hero-down',
    'torva-logo',
    ...[...'torva'].map((l) => `letter-${l}`),
  ];
  assert.deepEqual(
    entries.map((entry) => entry.name),
    [
      ...[profile, `${profile}Images/`, `${profile}Profiles/`, page, `${page}Images/`],
      ...[`${profile}manifest.json`, `${profile}manifest.json.bak`, `${page}manifest.json`, `${page}manifest.json.bak`],
      ...images.map((image) => `${page}Images/${image}.png`),
    ],
  );
  // A folder that its owner may write and everybody may read and enter.
  for (const { mode } of entries.slice(0, 5)) assert.equal(mode, 0o040755);
  // Method 8 is deflate; 0 would mean stored without compression.
  for (const { method } of entries.slice(5)) assert.equal(method, 8);
  // The name stands in bytes 1 to 3 of the signature of a PNG file, after one byte that is no
  // letter.
  for (const { content } of entries.slice(9)) assert.equal(content.subarray(1, 4).toString(), 'PNG');

  const [main, mainCopy, keys, keysCopy] = entries.slice(5, 9).map(({ content }) => content.toString());
  // Compared as text and not as an object, so the order of the properties counts too.
  assert.equal(
    main,
    '{"AppIdentifier":"*","Device":{"Model":"20GAA9902","UUID":""},"Name":"Torva Local","Pages":{"Current":' +
      '"8ce75b3e-8904-4097-b9d3-32461b76980c","Pages":["8ce75b3e-8904-4097-b9d3-32461b76980c"]},"Version":"2.0"}',
  );
  assert.deepEqual([mainCopy, keysCopy], [main, keys]);
  const { Actions } = JSON.parse(keys!).Controllers[0];
  assert.deepEqual(Object.keys(Actions), ['0,0', '1,0', '2,0', '3,0', '2,1', '0,2', '1,2', '2,2', '3,2', '4,2']);
  // The id is random for each key, so only its shape can be checked.
  assert.match(Actions['1,0'].ActionID, /^[0-9a-f-]{36}$/);
  assert.deepEqual(Actions['1,0'].States, [{ Title: 'STOP', Image: 'Images/hero-stop.png' }]);
  assert.deepEqual(Actions['1,0'].Settings, {
    openInBrowser: false,
    path: `http://127.0.0.1:9156/api/streamdeck/play?token=${user.render_token}`,
  });
});

// No account has the id 99, and an unknown account gets the same message as one without a token.
test('nobody without a render token gets a profile', async () => {
  await assert.rejects(profiles.generateProfile(99, 'http://x', { mode: 'local' }), /missing render token/);
});
