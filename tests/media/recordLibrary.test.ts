import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { MediaListingAnswer } from '../../app/shared/media.ts';
import { postJson } from '../support/accounts.ts';
import { CLIP_SECONDS, makeClip, watchClip } from '../support/clipOnAir.ts';
import { type RecordLibraryStandIn, startRecordLibrary } from '../support/devices/recordLibrary.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// From a record library to what a receiver sees and hears, while the library is anything but quiet.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const registry = join(home, 'ndi');
let desktop: WholeDesktop | undefined;
let library: RecordLibraryStandIn | undefined;
after(async () => {
  await desktop?.stop();
  library?.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test('a clip of a record library plays to its end while the library is browsed, hangs and drops its sessions', async () => {
  mkdirSync(registry);
  makeClip(join(home, 'Clip.mp4'));
  library = await startRecordLibrary();
  const asset = { path: join(home, 'Clip.mp4'), duration: CLIP_SECONDS };
  // All hundred entries point to the same file, which gives the browsing below many icons to ask
  // for at little cost.
  for (let count = 0; count < 100; count += 1) library.records.addAsset(asset);
  const PORT = await freePort();
  desktop = startDesktop(home, { PORT, TORVA_NDI_LOOPBACK_DIR: registry });
  await desktop.says(/Native output streams started/);
  const url = `http://127.0.0.1:${PORT}`;
  const sources = `${url}/api/tricaster-connections`;
  const [main] = library.addresses;
  const entry = { name: 'Archive', url: main.url, sourceType: 'record_library' };
  const approved = { auth: `${library.username}:${library.password}`, certificateFingerprint: main.fingerprint };
  const added = await postJson(sources, { ...entry, ...approved });
  const { connection } = (await added.json()) as { connection: { id: number } };
  const source = `${sources}/${connection.id}`;
  const list = async () => (await (await fetch(`${source}/media`)).json()) as MediaListingAnswer & { error?: string };
  // Only the timeout is tried again; with any other error the loop ends and the test goes on to
  // use the clips.
  let answer = await list();
  // a busy computer doesn't reach it in time
  while (answer.error === 'Record library connection timed out') answer = await list();
  const { clips } = answer;
  const [{ path, name }] = clips as [(typeof clips)[0]];

  const play = { action: 'play', connectionId: connection.id, path, mediaType: 'video', name };
  const update = { itemId: '7', template: '__tricaster__', renderTarget: 1, ndiVideo: play };
  await watchClip(home, registry, async () => {
    await postJson(`${url}/api/update`, update);
    // Registered after the update was answered, so it fires on a request that comes later, and
    // only once.
    library!.events.once('request', () => {
      // The part before the first ~ is taken, and an escaped ~ in it is restored: a%7Eb~c gives
      // a~b. It belongs to the second clip, so the one being played is still answered.
      library!.unanswered.add(clips[1]!.path.split('~')[0]!.replace('%7E', '~'));
      // Nobody waits for these. The empty catch keeps a fetch that breaks off from failing the
      // test as an unhandled rejection.
      for (const clip of clips) void fetch(`${source}/icon?path=${encodeURIComponent(clip.path)}`).catch(() => {});
      setTimeout(() => library!.dropSockets(), 500);
    });
  });
  assert.ok(library.received.filter((told) => told === 'login').length > 1, 'no session was dropped');
});
