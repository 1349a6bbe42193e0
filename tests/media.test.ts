/*
 * Builds a clip with ffmpeg, plays it through a started desktop program and measures how far its
 * sound is from its picture. The desktop and a forked receiver process meet in a registry folder
 * that both get through their environment. The receiver reports frames as messages, and the test
 * keeps the timecode of the first blue picture and of the first tone. Both happen two seconds into
 * the clip, so the two timecodes should be nearly equal.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, fork } from 'node:child_process';
import { on } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { MediaListingAnswer } from '../app/shared/media.ts';
import { postJson } from './support/accounts.ts';
import type { SeenFrame } from './support/ndiReceiver.ts';
import { freePort, startDesktop, type WholeDesktop } from './support/wholeDesktop.ts';

// From a file in a folder to what a receiver sees and hears, through the whole desktop.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const folder = join(home, 'Clips');
const registry = join(home, 'ndi');
let desktop: WholeDesktop | undefined;
let receiver: ChildProcess | undefined;
after(async () => {
  // Either may be unset if the test failed early. The folder goes last, when the processes that
  // use it have been told to stop.
  receiver?.kill();
  await desktop?.stop();
  rmSync(home, { recursive: true, force: true });
});

/** Red and silent for two seconds, then blue with a tone for two: picture and sound change at the same moment. */
function makeClip(name: string): void {
  const colour = (name: string) => ['-f', 'lavfi', '-i', `color=${name}:size=640x360:rate=25:duration=2`];
  const tone = ['-f', 'lavfi', '-i', 'sine=frequency=440:sample_rate=48000:duration=2'];
  // Inputs 0 and 1 are joined to four seconds of picture. The tone, input 2, is held back by 2000
  // ms, exactly the length of the red part, so it begins with the first blue frame.
  const joined = '[0:v][1:v]concat=n=2:v=1[picture];[2:a]adelay=2000[sound]';
  const codecs = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  const made = ['-filter_complex', joined, '-map', '[picture]', '-map', '[sound]', ...codecs, join(folder, name)];
  // The order of the inputs gives them the numbers that the filter refers to: red 0, blue 1, tone
  // 2.
  execFileSync('ffmpeg', ['-loglevel', 'error', ...colour('red'), ...colour('blue'), ...tone, ...made]);
}

test('an MP4 from a folder is seen and heard on the output it is played on, and gone when it is over', {
  timeout: 120_000,
}, async () => {
  mkdirSync(folder);
  mkdirSync(registry);
  // The name has an accent, a space and a Chinese character, so each step from listing to playing
  // has to cope with them.
  makeClip('Été 青.mp4');
  const PORT = await freePort();
  desktop = startDesktop(home, { PORT, TORVA_NDI_LOOPBACK_DIR: registry });
  // The log read further down has the name of the output in it, so the streams must have started
  // before.
  await desktop.says(/Native output streams started/);
  const url = `http://127.0.0.1:${PORT}`;
  const sources = `${url}/api/tricaster-connections`;
  const added = await postJson(sources, { name: 'Clips', url: folder, sourceType: 'local_folder' });
  const { connection } = (await added.json()) as { connection: { id: number } };
  const listing = (await (await fetch(`${sources}/${connection.id}/media`)).json()) as MediaListingAnswer;
  const [clip] = listing.clips;

  receiver = fork(join(import.meta.dirname, 'support/ndiReceiver.ts'), {
    env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: registry },
  });
  const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
  // The name under which the first output was announced is cut from the log and tells the receiver
  // what to listen to.
  receiver.send([/"render1":"([^"]+)"/.exec(log)![1]]);
  const play = { action: 'play', connectionId: connection.id, path: clip!.path, mediaType: 'video', name: clip!.name };
  await postJson(`${url}/api/update`, { itemId: '7', template: '__tricaster__', renderTarget: 1, ndiVideo: play });

  let seen: bigint | undefined;
  let heard: bigint | undefined;
  // The messages never end by themselves: the loop is left by the break below, or the time limit
  // of the test stops it.
  for await (const [frame] of on(receiver, 'message') as AsyncIterable<[SeenFrame]>) {
    const { type, timecode, onset = -1, pixel } = frame;
    // The onset counts samples within the frame, at 48 in a millisecond, and a timecode has 10,000
    // units in one. A tone that starts at sample 480 is 10 ms in, so 100,000 is added. The first
    // onset is kept.
    if (type === 'audio' && onset >= 0) heard ??= BigInt(timecode) + BigInt(Math.round((onset * 10_000) / 48));
    // The pixel comes as blue, green, red; green is skipped. A frame without a pixel counts as
    // black.
    const [blue = 0, , red = 0] = pixel ?? [];
    if (type === 'video' && blue > 200 && red < 40) seen ??= BigInt(timecode);
    // Once both were noticed, a video frame without a pixel shows that the clip has left the
    // output, which is the last thing to be proved.
    if (seen && heard && type === 'video' && pixel === null) break;
  }
  // Subtracted as big integers first, so that precision isn't lost on the large timecodes but at
  // most on their small difference.
  const apartMs = Number(heard! - seen!) / 10_000;
  assert.ok(Math.abs(apartMs) < 120, `the sound came ${apartMs} ms after its picture`);
});
