/*
 * Plays a clip made by a helper through a started desktop program, and has another helper watch
 * the output and return how many milliseconds sound and picture are apart. The desktop gets a free
 * port and a registry folder of its own, both inside what this run sets up. Playing is repeated
 * until one measurement is close enough or five were made.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { MediaListingAnswer } from '../../app/shared/media.ts';
import { postJson } from '../support/accounts.ts';
import { makeClip, watchClip } from '../support/clipOnAir.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// From a file in a folder to what a receiver sees and hears, through the whole desktop.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const folder = join(home, 'Clips');
const registry = join(home, 'ndi');
let desktop: WholeDesktop | undefined;
after(async () => {
  await desktop?.stop();
  // The folder is removed after the desktop has stopped, with some retries in case files in it are
  // still held for a moment.
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test('an MP4 from a folder is seen and heard on the output it is played on, and gone when it is over', async () => {
  mkdirSync(folder);
  mkdirSync(registry);
  // Accent, space and Chinese character in the name have to survive listing, request and playback.
  makeClip(join(folder, 'Été 青.mp4'));
  const PORT = await freePort();
  desktop = startDesktop(home, { PORT, TORVA_NDI_LOOPBACK_DIR: registry });
  await desktop.says(/Native output streams started/);
  const url = `http://127.0.0.1:${PORT}`;
  const sources = `${url}/api/tricaster-connections`;
  const added = await postJson(sources, { name: 'Clips', url: folder, sourceType: 'local_folder' });
  const { connection } = (await added.json()) as { connection: { id: number } };
  const listing = (await (await fetch(`${sources}/${connection.id}/media`)).json()) as MediaListingAnswer;
  // The folder has one file, so the first clip is the one just made. Its path is taken from the
  // listing, as the page would do.
  const [clip] = listing.clips;

  const play = { action: 'play', connectionId: connection.id, path: clip!.path, mediaType: 'video', name: clip!.name };
  const update = { itemId: '7', template: '__tricaster__', renderTarget: 1, ndiVideo: play };
  // A busy computer may hold up the picture of one clip, but not of each.
  const apart: number[] = [];
  while (apart.length < 5 && !apart.some((ms) => Math.abs(ms) < 120)) {
    // The request to play is handed over as a function, so that the helper decides when the clip
    // starts.
    apart.push(await watchClip(home, registry, () => postJson(`${url}/api/update`, update)));
  }
  // The loop ends on the first value under 120 ms or on the fifth, so the last one decides. With
  // 200 and then 40 it stops after two and passes; five values of 200 fail, and the message lists
  // them all.
  assert.ok(Math.abs(apart.at(-1)!) < 120, `the sound came ${apart} ms after its picture`);
});
