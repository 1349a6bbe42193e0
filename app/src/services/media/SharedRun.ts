import type { ServerResponse } from 'node:http';
import { messageOf } from '../../utils/errors.ts';
import { type FfmpegEnd, isWhole, runFfmpeg } from '../../utils/runFfmpeg.ts';
import { breakOff } from '../../utils/web/breakOff.ts';
import type { MediaFile } from './sources/MediaSource.ts';

const MOST_READERS = 2;
const JOIN_WINDOW_MS = 2000;
const MOST_HISTORY_BYTES = 32 * 1024 * 1024;
/** What may wait for one reader while the other reads on: more than plays between the first who joins and the last. */
const MOST_WAITING_BYTES = 1.5 * 1024 * 1024;

interface Options {
  /** As logs call it. */
  name: string;
  mode: string;
  yields?: boolean;
}

/** One ffmpeg for both outputs. Who joins in its first moments gets everything from the first byte. */
class SharedRun {
  private readonly run;
  private readonly readers = new Set<ServerResponse>();
  private history: Buffer[] = [];
  private historyBytes = 0;
  private isOpen = true;
  private readonly window: NodeJS.Timeout;
  readonly ended: Promise<FfmpegEnd>;

  constructor(args: string[], { name, yields }: Options) {
    this.run = runFfmpeg(args, { purpose: name, yields });
    this.window = setTimeout(() => this.close(), JOIN_WINDOW_MS).unref();
    this.run.output.on('data', (bytes: Buffer) => this.pass(bytes));
    const emptied = new Promise((resolve) => this.run.output.once('close', resolve));
    this.ended = Promise.all([this.run.ended, emptied]).then(([end]) => {
      this.close();
      for (const reader of this.readers) isWhole(end) ? reader.end() : breakOff(reader);
      return end;
    });
  }

  /** False when it is too late to join. */
  get canBeJoined(): boolean {
    return this.isOpen;
  }

  join(reader: ServerResponse): void {
    this.readers.add(reader);
    for (const bytes of this.history) this.send(reader, bytes);
    reader.once('error', () => this.leave(reader));
    reader.once('close', () => this.leave(reader));
    if (reader.destroyed) this.leave(reader);
    if (this.readers.size === MOST_READERS) this.close();
  }

  private leave(reader: ServerResponse): void {
    if (!this.readers.delete(reader)) return;
    if (this.readers.size > 0) {
      this.flow();
      return;
    }
    this.close();
    this.run.stop();
    this.run.output.destroy();
  }

  private pass(bytes: Buffer): void {
    this.historyBytes += bytes.length;
    if (this.historyBytes > MOST_HISTORY_BYTES) this.close();
    if (this.isOpen) this.history.push(bytes);
    for (const reader of this.readers) this.send(reader, bytes);
    this.flow();
  }

  private send(reader: ServerResponse, bytes: Buffer): void {
    if (!reader.destroyed) reader.write(bytes, () => this.flow());
  }

  /** As fast as the slower of the two reads. */
  private flow(): void {
    if ([...this.readers].some(({ writableLength }) => writableLength > MOST_WAITING_BYTES)) this.run.output.pause();
    else this.run.output.resume();
  }

  private close(): void {
    this.isOpen = false;
    this.history = [];
    clearTimeout(this.window);
  }
}

const running = new Map<string, SharedRun>();

/** What ffmpeg makes of a file for the outputs: a run that has just begun, or a new one. */
export function sharedRun(
  { path, size, changedAt }: Pick<MediaFile, 'path' | 'size' | 'changedAt'>,
  args: string[],
  options: Options,
): { run: SharedRun; isShared: boolean } {
  const key = [path, size, changedAt.getTime(), ...args].join('\0');
  const known = running.get(key);
  if (known?.canBeJoined) return { run: known, isShared: true };
  const run = new SharedRun(args, options);
  running.set(key, run);
  void run.ended.then(({ code, failure, words }) => {
    if (running.get(key) === run) running.delete(key);
    const tag = `[TricasterConnectionController] ${options.name}`;
    if (failure) console.warn(`${tag} failed to start:`, messageOf(failure));
    else if (code) console.warn(`${tag} exited:`, { code, mode: options.mode, error: words.trim().slice(0, 1000) });
  });
  return { run, isShared: false };
}
