/*
 * Generates short clips from ffmpeg's own test sources, one after another, and blocks until the
 * last is done.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

const PICTURE = 'testsrc2=size=1280x720:rate=25:duration=10';
const SOUND = 'sine=frequency=330:sample_rate=48000:duration=10';
const H264 = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];

/**
 * Path within the folder, the generated inputs, and the arguments for the encoder.
 */
const SAMPLES: [string, string[], string[]][] = [
  ['Opening.mp4', [PICTURE, SOUND], H264],
  ['Harbour/Ferry.mxf', [PICTURE, SOUND], ['-c:v', 'mpeg2video', '-b:v', '20M', '-c:a', 'pcm_s16le']],
  [
    'Harbour/Badge.mov',
    ['color=orange@0.6:size=640x360:rate=25:duration=6,format=yuva444p10le'],
    ['-c:v', 'prores_ks', '-profile:v', '4444'],
  ],
  ['Sound/Horn.wav', [SOUND], []],
];

/** A few clips, so that a source has something to show. Without ffmpeg it is empty. */
export function makeSampleMedia(folder: string): void {
  for (const [name, inputs, codecs] of SAMPLES) {
    // The ".." removes the file name, which leaves the folder of the clip: "Harbour/Ferry.mxf"
    // needs "Harbour".
    mkdirSync(join(folder, name, '..'), { recursive: true });
    // Each input needs its own "-f lavfi -i", so picture and sound make six arguments.
    const sources = inputs.flatMap((input) => ['-f', 'lavfi', '-i', input]);
    spawnSync('ffmpeg', ['-loglevel', 'error', ...sources, ...codecs, join(folder, name)]);
  }
}
