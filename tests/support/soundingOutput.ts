/*
 * Lets a test hear what an output plays, block by block, without waiting for real time. One
 * function serves generated sound over HTTP in place of media files; the other sets up an engine
 * that is pointed at that server, and a hear function that takes the next block. Both register
 * their own cleanup with the test runner.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { after } from 'node:test';
import { portOf } from '../../app/src/listening.ts';
import { clockNow } from '../../app/src/ndi/clock.ts';
import { BLOCK_SAMPLES, samplesOf } from '../../app/src/ndi/sound/audioBlocks.ts';
import { type FfmpegRun, pipeFfmpeg, runFfmpeg } from '../../app/src/utils/runFfmpeg.ts';
import { engineCore } from './engineCore.ts';

/** Every media file is this sound (of ffmpeg's `lavfi`, from a second on), but for those named silent. */
export async function serveSound(sourceFrom: (second: number) => string) {
  /** One for each request. */
  const decoders: FfmpegRun[] = [];
  const server = createServer(({ url }, response) => {
    const { searchParams } = new URL(url!, 'http://localhost');
    if (searchParams.get('path')!.includes('silent')) return void response.end();
    // Without a start in the address this is second 0, as Number(null) gives 0.
    const sound = ['-f', 'lavfi', '-i', sourceFrom(Number(searchParams.get('start')))];
    const decoded = ['-ac', '2', '-ar', '48000', '-f', 'f32le', 'pipe:1'];
    const decoder = runFfmpeg(['-nostdin', '-loglevel', 'error', ...sound, ...decoded], { purpose: 'a test' });
    decoders.push(decoder);
    void pipeFfmpeg(decoder, response);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  after(() => {
    server.closeAllConnections();
    server.close();
  });
  return { server, decoders };
}

/** An output whose clock stands where the test puts it. */
export function soundingOutput(server: Server) {
  const { core, diagnostics } = engineCore();
  core.started = true;
  core.session = { serverBaseUrl: `http://127.0.0.1:${portOf(server)}`, renderToken: 'secret' };
  const { render1 } = core.outputs;
  render1.active = true;
  after(() => {
    // Copied into an array first, so that stopping a source may change the map during the loop.
    for (const { sound } of core.allOutputs) for (const source of [...sound.sources.values()]) source.stop();
  });
  /** The next 200 ms. */
  const hear = () => {
    const sound = samplesOf(render1.sound.nextBlock(core.buffer.bufferMs));
    // Moves on by one block after each reading, so the third call hears from 400 to 600 ms.
    render1.timeline.moveSound(BLOCK_SAMPLES);
    render1.timeline.expectBlock(clockNow() + 200);
    return sound;
  };
  return { core, diagnostics, render1, hear };
}
