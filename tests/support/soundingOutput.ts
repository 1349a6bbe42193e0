import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { portOf } from '../../app/src/listening.ts';
import { clockNow } from '../../app/src/ndi/clock.ts';
import { BLOCK_SAMPLES, samplesOf } from '../../app/src/ndi/sound/audioBlocks.ts';
import { engineCore } from './engineCore.ts';

/** Every media file is this sound (of ffmpeg's `lavfi`), but for those named silent. */
export async function serveSound(source: string): Promise<Server> {
  const folder = mkdtempSync(join(tmpdir(), 'torva-sound-'));
  const file = join(folder, 'sound.mka');
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', source, '-c:a', 'flac', file]);
  const sound = readFileSync(file);
  rmSync(folder, { recursive: true });
  const server = createServer((request, response) => {
    response.end(request.url?.includes('silent') ? '' : sound);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  after(() => {
    server.closeAllConnections();
    server.close();
  });
  return server;
}

/** An output whose clock stands where the test puts it. */
export function soundingOutput(server: Server) {
  const { core, diagnostics } = engineCore();
  core.started = true;
  core.session = { serverBaseUrl: `http://127.0.0.1:${portOf(server)}`, renderToken: 'secret' };
  const { render1 } = core.outputs;
  render1.active = true;
  after(() => {
    for (const { sound } of core.allOutputs) for (const source of [...sound.sources.values()]) source.stop();
  });
  /** The next 200 ms. */
  const hear = () => {
    const sound = samplesOf(render1.sound.nextBlock(core.buffer.bufferMs));
    render1.timeline.moveSound(BLOCK_SAMPLES);
    render1.timeline.expectBlock(clockNow() + 200);
    return sound;
  };
  return { core, diagnostics, render1, hear };
}
