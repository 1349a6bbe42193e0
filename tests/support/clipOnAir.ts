import { execFileSync } from 'node:child_process';
import { on } from 'node:events';
import type { SeenFrame } from './ndiReceiver.ts';
import { watchOutput } from './watchOutput.ts';

export const CLIP_SECONDS = 8;

/**
 * Two silent seconds, white and soon red, then blue ones with a tone: picture and sound change at the same moment. It
 * lasts longer than a busy computer holds up either.
 */
export function makeClip(path: string): void {
  const colour = (name: string, seconds: number) =>
    `-f lavfi -i color=${name}:size=640x360:rate=25:duration=${seconds}`.split(' ');
  const tone = ['-f', 'lavfi', '-i', `sine=frequency=440:sample_rate=48000:duration=${CLIP_SECONDS - 2}`];
  const joined = '[0:v][1:v][2:v]concat=n=3:v=1[picture];[3:a]adelay=2000[sound]';
  const codecs = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  const made = ['-filter_complex', joined, '-map', '[picture]', '-map', '[sound]', ...codecs, path];
  const colours = [...colour('white', 0.8), ...colour('red', 1.2), ...colour('blue', CLIP_SECONDS - 2)];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...colours, ...tone, ...made]);
}

/**
 * Watches the first output of a desktop until that clip, which `play` starts, has been seen, heard, and gone again. Tells
 * by how many milliseconds the sound came after its picture.
 */
export async function watchClip(home: string, registry: string, play: () => Promise<unknown>): Promise<number> {
  const receiver = await watchOutput(home, registry);
  try {
    const frames = on(receiver, 'message') as AsyncIterableIterator<[SeenFrame]>;
    await frames.next(); // it is watching
    await play();
    let seen: bigint | undefined;
    let heard: bigint | undefined;
    for await (const [frame] of frames) {
      const { type, timecode, onset = -1, pixel } = frame;
      if (type === 'audio' && onset >= 0) heard ??= BigInt(timecode) + BigInt(Math.round((onset * 10_000) / 48));
      const [blue = 0, , red = 0] = pixel ?? [];
      if (type === 'video' && blue > 200 && red < 40) seen ??= BigInt(timecode);
      if (seen && heard && type === 'video' && pixel === null) break;
    }
    return Number(heard! - seen!) / 10_000;
  } finally {
    receiver.kill();
  }
}
