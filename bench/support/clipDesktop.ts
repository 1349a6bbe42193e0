/*
 * Starts a desktop in a temporary home, connects a folder of clips to it and gives the caller a
 * few functions to play, stop and watch them. Playing and stopping are graphics updates with a
 * video part, sent through the same POST as any other update. Viewers are separate processes that
 * learn the first output's name from here. The caller has to call close, which ends them all and
 * removes the home.
 */
import { type ChildProcess, execFileSync, fork } from 'node:child_process';
import { on } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { postJson } from '../../tests/support/accounts.ts';
import { freePort, startDesktop } from '../../tests/support/wholeDesktop.ts';

/** A whole desktop that plays the clips of a folder. */
export interface ClipDesktop {
  url: string;
  /** Has a graphics update sent out, or fails. */
  tell(update: object): Promise<void>;
  play(itemId: string, path: string, renderTarget?: number): Promise<void>;
  stop(itemId: string): Promise<void>;
  /** Starts another program that watches the first output, and gives what it tells. */
  watch<Seen>(program: string): AsyncIterableIterator<[Seen]>;
  close(): Promise<void>;
}

export async function openClipDesktop(folder: string): Promise<ClipDesktop> {
  const home = mkdtempSync(join(tmpdir(), 'torva-bench-'));
  const registry = { TORVA_NDI_LOOPBACK_DIR: join(home, 'ndi') };
  const desktop = startDesktop(home, { ...registry, PORT: await freePort() });
  // The log is read once, further down, so the outputs have to be running by then for their names
  // to be in it.
  await desktop.says(/Native output streams started/);
  const [, port] = await desktop.says(/Server: http:\/\/localhost:(\d+)/);
  const url = `http://127.0.0.1:${port}`;
  const connectionId = await addFolder(`${url}/api/tricaster-connections`, folder);
  const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
  const [, output] = /"render1":"([^"]+)"/.exec(log)!;
  const viewers: ChildProcess[] = [];

  const tell = async (update: object) => {
    const answer = await postJson(`${url}/api/update`, update);
    // A refused update throws here, so a measurement does not go on with nothing on air.
    if (!answer.ok) throw new Error(`It did not come on air: ${await answer.text()}`);
  };
  const tellClip = (itemId: string, renderTarget: number, ndiVideo: object) =>
    tell({ itemId, template: '__tricaster__', renderTarget, ndiVideo: { itemId, ...ndiVideo } });
  return {
    url,
    tell,
    play: (itemId, path, renderTarget = 1) =>
      tellClip(itemId, renderTarget, { action: 'play', connectionId, path, mediaType: 'video' }),
    stop: (itemId) => tellClip(itemId, 1, { action: 'stop' }),
    watch<Seen>(program: string) {
      // The viewer gets the same registry folder as the desktop, on top of this process's own
      // environment.
      const viewer = fork(resolve(program), { env: { ...process.env, ...registry } });
      viewers.push(viewer);
      viewer.send([output]);
      // Messages are kept from this call on, so none is lost before the caller starts to read. The
      // iterator does not end when the viewer does; the caller has to stop reading by itself.
      return on(viewer, 'message') as AsyncIterableIterator<[Seen]>;
    },
    async close() {
      // The home goes last, because the desktop works in it until it has stopped.
      for (const viewer of viewers) viewer.kill();
      await desktop.stop();
      rmSync(home, { recursive: true, force: true });
    },
  };
}

export async function addFolder(sources: string, url: string, headers = {}): Promise<number> {
  const answer = await postJson(sources, { name: 'Clips', url, sourceType: 'local_folder' }, headers);
  if (!answer.ok) throw new Error(`The folder was not added: ${await answer.text()}`);
  // The id is what play has to send along with a path, since the path alone does not name its
  // source.
  return ((await answer.json()) as { connection: { id: number } }).connection.id;
}

/** A test picture that moves, seen through one more filter if need be, and a tone. */
export function makeClip(path: string, seconds: number, filter = 'null'): void {
  // The filter is appended to the source's own chain, and ffmpeg's null filter passes the picture
  // on unchanged.
  const picture = ['-f', 'lavfi', '-i', `testsrc2=size=1920x1080:rate=25,${filter}`];
  const sound = ['-f', 'lavfi', '-i', 'sine=frequency=440:sample_rate=48000'];
  const codecs = ['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  // Both sources are endless, so the -t after the inputs is what ends the file. The call blocks
  // until ffmpeg is done and throws if it fails.
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture, ...sound, '-t', String(seconds), ...codecs, path]);
}
