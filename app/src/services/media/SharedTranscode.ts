/*
 * Runs one ffmpeg per key and writes its output to up to two HTTP responses. sharedTranscode hands
 * out a run that can still be joined or starts a new one, and the caller then joins its response.
 * Bytes are kept for a late reader until the run closes to newcomers: after two seconds, with the
 * second reader, or when too much has piled up. A reader at one second shares the run, one at
 * three seconds gets its own.
 */
import type { ServerResponse } from 'node:http';
import { messageOf } from '../../utils/errors.ts';
import { type FfmpegEnd, isWhole, runFfmpeg } from '../../utils/runFfmpeg.ts';
import { breakOff } from '../../utils/web/breakOff.ts';

const MOST_READERS = 2;
const JOIN_WINDOW_MS = 2000;
const MOST_HISTORY_BYTES = 32 * 1024 * 1024;

/** One transcode for both outputs. Who joins in its first moments gets everything from the first byte. */
class SharedTranscode {
  private readonly run;
  private readonly readers = new Map<ServerResponse, { isFull: boolean }>();
  private history: Buffer[] = [];
  private historyBytes = 0;
  private isOpen = true;
  private readonly window: NodeJS.Timeout;
  readonly ended: Promise<FfmpegEnd>;

  constructor(args: string[]) {
    this.run = runFfmpeg(args, { purpose: 'shared alpha transcode' });
    this.window = setTimeout(() => this.close(), JOIN_WINDOW_MS).unref();
    this.run.output.on('data', (bytes: Buffer) => this.pass(bytes));
    // The process can end while its last bytes are still in the pipe. Ending the readers before
    // the output has closed would cut them off.
    const emptied = new Promise((resolve) => this.run.output.once('close', resolve));
    this.ended = Promise.all([this.run.ended, emptied]).then(([end]) => {
      this.close();
      for (const reader of this.readers.keys()) isWhole(end) ? reader.end() : breakOff(reader);
      return end;
    });
  }

  /** False when it is too late to join. */
  get canBeJoined(): boolean {
    return this.isOpen;
  }

  /**
   * Doesn't check whether the run is still open. Once it has closed the history is empty, so a
   * caller must join right after it got the run, or the reader misses the beginning.
   */
  join(reader: ServerResponse): void {
    const state = { isFull: false };
    this.readers.set(reader, state);
    for (const bytes of this.history) state.isFull = !reader.write(bytes);
    reader.on('drain', () => {
      state.isFull = false;
      this.flow();
    });
    reader.once('error', () => this.leave(reader));
    reader.once('close', () => this.leave(reader));
    // A response destroyed earlier may have sent its close event already, so nothing else would
    // take it out.
    if (reader.destroyed) this.leave(reader);
    this.flow();
    if (this.readers.size === MOST_READERS) this.close();
  }

  private leave(reader: ServerResponse): void {
    // An error is usually followed by close; the second call finds nothing to delete and stops
    // here.
    if (!this.readers.delete(reader)) return;
    if (this.readers.size > 0) {
      // The one who left may have been the full one, and the output would stay paused for the
      // other.
      this.flow();
      return;
    }
    this.close();
    this.run.stop();
    this.run.output.destroy();
  }

  private pass(bytes: Buffer): void {
    this.historyBytes += bytes.length;
    // Closing comes before keeping, so the bytes that cross the limit aren't stored but still
    // reach the present readers.
    if (this.historyBytes > MOST_HISTORY_BYTES) this.close();
    if (this.isOpen) this.history.push(bytes);
    for (const [reader, state] of this.readers) {
      if (!reader.destroyed && !reader.write(bytes)) state.isFull = true;
    }
    this.flow();
  }

  /** As fast as the slower of the two reads. */
  private flow(): void {
    if ([...this.readers.values()].some(({ isFull }) => isFull)) this.run.output.pause();
    else this.run.output.resume();
  }

  private close(): void {
    this.isOpen = false;
    this.history = [];
    clearTimeout(this.window);
  }
}

const running = new Map<string, SharedTranscode>();

/** The transcode that a key names: one that has just begun, or a new one. */
export function sharedTranscode(key: string, args: string[]): { transcode: SharedTranscode; isShared: boolean } {
  const known = running.get(key);
  if (known?.canBeJoined) return { transcode: known, isShared: true };
  const transcode = new SharedTranscode(args);
  running.set(key, transcode);
  void transcode.ended.then(({ code, failure, words }) => {
    // A closed run can be replaced under its key while it still works, and its end mustn't remove
    // the newer one.
    if (running.get(key) === transcode) running.delete(key);
    const tag = '[TricasterConnectionController] NDI alpha transcoder';
    if (failure) console.warn(`${tag} failed to start:`, messageOf(failure));
    else if (code)
      console.warn(`${tag} exited:`, { code, mode: 'vp9-alpha-shared', error: words.trim().slice(0, 1000) });
  });
  return { transcode, isShared: false };
}
