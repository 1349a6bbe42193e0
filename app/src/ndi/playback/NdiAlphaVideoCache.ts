/*
 * Keeps converted copies of transparent clips in a cache folder, so that a clip met before can be
 * played from disk. A request is turned into a file name by hashing what identifies the clip. If
 * that file is finished its path is returned, otherwise callers in this process share one ffmpeg
 * build, found through the map of active builds. A build writes to a part file, takes the final
 * name only after it succeeded, and then clears out old copies. Readers can follow the growing
 * file meanwhile, guided by the build's error and finished flags.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, open, readdir, rename, rm, stat, utimes } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { alphaCodec } from '../../services/media/ndiTranscodes.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { codeOf, ServiceError } from '../../utils/errors.ts';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';
import { cacheFolder } from '../../utils/files/cacheFolder.ts';
import { type FfmpegRun, runFfmpeg } from '../../utils/runFfmpeg.ts';

/** Part of every copy's name: another way to make them makes the old ones unreachable. */
const ALPHA_CACHE_PROFILE = 'vp9a-720p25-video-only-v4';
const MAX_BYTES = 8 * 1024 ** 3;
const MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;
const MAX_PART_AGE_MS = 60 * 60 * 1000;
const MIN_FILE_BYTES = 1024;
const CHUNK_BYTES = 1024 * 1024;
const POLL_MS = 8;
const STANDSTILL_MS = 30_000;
const RENAME_TRIES = 25;

type Source = Pick<MediaFile, 'path' | 'size' | 'changedAt' | 'input'>;

/** A light copy of a transparent clip that is being made. */
export interface NdiAlphaCacheBuild {
  readonly cachePath: string;
  readonly temporaryPath: string;
  /**
   * Also true after a failure, and set later than the error, so whoever sees it true can rely on
   * the error being there if there was one.
   */
  finished: boolean;
  error?: Error;
  readonly promise: Promise<void>;
}

export interface NdiAlphaCacheSource {
  path: string;
  cacheHit: boolean;
  fingerprint: string;
  build: NdiAlphaCacheBuild | null;
}

const activeBuilds = new Map<string, NdiAlphaCacheBuild>();

export const resolveAlphaCacheRoot = (): string =>
  resolve(process.env.TORVA_NDI_ALPHA_CACHE_DIR || cacheFolder('ndi-alpha'));

function placeOf({ path, size, changedAt }: Source): Pick<NdiAlphaCacheBuild, 'cachePath'> & { fingerprint: string } {
  // Size and time of change belong to the identity, so an edited clip gets a new name and its old
  // copy is simply never asked for again.
  const identity = [ALPHA_CACHE_PROFILE, resolve(path), size, Math.trunc(changedAt.getTime())];
  const fingerprint = createHash('sha256').update(identity.join('\0')).digest('hex');
  return { fingerprint, cachePath: join(resolveAlphaCacheRoot(), `${fingerprint}.webm`) };
}

/**
 * A path still in the map counts as unfinished even when the file already has its final name,
 * since its build has yet to settle.
 */
const isFinished = async (cachePath: string) =>
  !activeBuilds.has(cachePath) && (await sizeOf(cachePath)) >= MIN_FILE_BYTES;

/** Whether the copy of a clip is there. Asking starts none. */
export const hasNdiAlphaCopy = (source: Source): Promise<boolean> => isFinished(placeOf(source).cachePath);

/** The finished copy of a clip, or the one that is being made; the first who asks starts that. */
export async function getNdiAlphaVideoCacheSource(source: Source): Promise<NdiAlphaCacheSource> {
  await mkdir(resolveAlphaCacheRoot(), { recursive: true });
  const { fingerprint, cachePath } = placeOf(source);
  if (await isFinished(cachePath)) {
    const now = new Date();
    // Pruning goes by this time, so touching the copy on each hit keeps clips in use from being
    // the oldest. A failure here costs only that.
    await utimes(cachePath, now, now).catch(() => {});
    return { path: cachePath, cacheHit: true, fingerprint, build: null };
  }
  // Nothing is awaited between this lookup and the entry made by startBuild, so two requests at
  // once can't start two builds.
  const build = activeBuilds.get(cachePath) ?? startBuild(source, cachePath);
  return { path: build.temporaryPath, cacheHit: false, fingerprint, build };
}

/** The same, once the copy is finished. */
export async function ensureNdiAlphaVideoCache(source: Source): Promise<NdiAlphaCacheSource> {
  const found = await getNdiAlphaVideoCacheSource(source);
  if (!found.build) return found;
  await found.build.promise;
  return { ...found, path: found.build.cachePath, build: null };
}

const sizeOf = (path: string) =>
  stat(path).then(
    (found) => (found.isFile() ? found.size : 0),
    () => 0,
  );

function startBuild(source: Source, cachePath: string): NdiAlphaCacheBuild {
  // Process id and random bytes keep two processes that build the same copy out of each other's
  // file.
  const temporaryPath = `${cachePath}.part-${process.pid}-${randomBytes(4).toString('hex')}`;
  const promise = make(source, temporaryPath, cachePath)
    .catch(async (error: Error) => {
      // The handler may use the constant declared below, because it runs only after this function
      // has returned.
      build.error = error;
      await rm(temporaryPath, { force: true }).catch(() => {});
      throw error;
    })
    .finally(() => {
      build.finished = true;
      activeBuilds.delete(cachePath);
    });
  const build: NdiAlphaCacheBuild = { cachePath, temporaryPath, finished: false, promise };
  activeBuilds.set(cachePath, build);
  promise.catch(() => {}); // whoever waits for it hears of it
  return build;
}

async function make({ path, input }: Source, temporaryPath: string, cachePath: string): Promise<void> {
  const file = basename(path);
  console.log('[NDI Alpha Cache] Preparing smooth playback copy', { file, profile: ALPHA_CACHE_PROFILE });
  const begun = performance.now();
  const opened = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-y', ...ffmpegInput(input)];
  const args = [...opened, ...alphaCodec(4), '-cluster_time_limit', '100', '-flush_packets', '1', temporaryPath];
  const run = runFfmpeg(args, { purpose: 'alpha cache', mostWords: 16_384 });
  run.output.resume();
  // The first check compares with -1 and so never stops anything. A build that writes nothing
  // measures 0 after 30 s and 0 again after 60 s, and is stopped then.
  const watch = setInterval(stopWhenStill(run, temporaryPath), STANDSTILL_MS).unref();
  const { code, failure, words } = await run.ended;
  clearInterval(watch);
  if (failure) throw failure;
  if (code !== 0) {
    const message = `Alpha cache transcoder exited ${code}: ${words.slice(0, 2000)}`;
    throw new ServiceError(message, { code: 'NDI_ALPHA_CACHE_TRANSCODE_FAILED' });
  }
  const bytes = await sizeOf(temporaryPath);
  if (bytes < MIN_FILE_BYTES) {
    throw new ServiceError('Alpha cache transcoder produced an empty file', { code: 'NDI_ALPHA_CACHE_EMPTY' });
  }
  await renameWhenFree(temporaryPath, cachePath);
  const seconds = ((performance.now() - begun) / 1000).toFixed(1);
  console.log('[NDI Alpha Cache] Playback copy ready', { file, megabytes: (bytes / 1024 ** 2).toFixed(1), seconds });
  // Not awaited, so those who wait for the copy don't wait for the cleaning.
  void prune(cachePath);
}

/** One that hangs would keep everybody waiting for its copy. */
function stopWhenStill(run: FfmpegRun, path: string): () => Promise<void> {
  let before = -1;
  return async () => {
    const size = await sizeOf(path);
    if (size === before) run.stop();
    before = size;
  };
}

/** Windows refuses it while somebody reads the growing file. */
async function renameWhenFree(from: string, to: string): Promise<void> {
  // Readers open the file anew for every chunk, so a free moment comes soon. 25 tries with 24
  // pauses of 8 ms give it about 192 ms; other errors are thrown at once.
  for (let tries = 1; ; tries += 1) {
    try {
      await rename(from, to);
      return;
    } catch (error) {
      if (tries === RENAME_TRIES || !['EBUSY', 'EACCES', 'EPERM'].includes(codeOf(error) ?? '')) throw error;
      await pause(POLL_MS);
    }
  }
}

/** Sends a copy while it grows, to its end. A reader who leaves doesn't stop the build. */
export async function pipeProgressiveNdiAlphaCache(build: NdiAlphaCacheBuild, reader: Writable): Promise<void> {
  const bytes = Buffer.allocUnsafe(CHUNK_BYTES);
  let position = 0;
  while (!reader.destroyed) {
    // Must be read before the file is: if the build finished after an empty read, bytes written in
    // between would be lost by ending here. Only an empty read begun after the finish means the
    // end.
    const wasFinished = build.finished;
    if (build.error) throw build.error;
    const read = await readAt(build, bytes, position).catch((error) => {
      if (wasFinished) throw error;
      return 0; // it is just being renamed
    });
    position += read;
    // Copied, because the stream may still hold the chunk when the next read overwrites the
    // buffer.
    if (read > 0) await written(reader, Buffer.from(bytes.subarray(0, read)));
    else if (wasFinished) {
      reader.end();
      return;
    } else await pause(POLL_MS);
  }
}

async function readAt({ temporaryPath, cachePath }: NdiAlphaCacheBuild, bytes: Buffer, position: number) {
  // The file may have got its final name since the last chunk. Its contents are the same, so the
  // position still holds.
  const file = await open(temporaryPath).catch(() => open(cachePath));
  try {
    return (await file.read(bytes, 0, bytes.length, position)).bytesRead;
  } finally {
    await file.close();
  }
}

async function written(reader: Writable, bytes: Buffer): Promise<void> {
  if (reader.write(bytes) || reader.destroyed) return;
  await new Promise<void>((resolve) => {
    // A reader that leaves never drains, so closing and failing must end the wait too.
    const events = ['drain', 'close', 'error'];
    const go = () => {
      for (const event of events) reader.off(event, go);
      resolve();
    };
    for (const event of events) reader.on(event, go);
  });
}

/** Forgets builds that broke off, and the copies that nobody has played for the longest time. */
async function prune(kept: string): Promise<void> {
  const root = resolveAlphaCacheRoot();
  const names = await readdir(root).catch(() => []);
  const found = await Promise.all(
    names.map(async (name) => {
      const path = join(root, name);
      // A file that vanished meanwhile counts as empty and new, so it is left alone.
      const { size, mtimeMs } = await stat(path).catch(() => ({ size: 0, mtimeMs: Date.now() }));
      return { path, size, age: Date.now() - mtimeMs };
    }),
  );
  const remove = (path: string) => rm(path, { force: true }).catch(() => {});
  for (const { path, age } of found) if (path.includes('.webm.part-') && age > MAX_PART_AGE_MS) await remove(path);
  const copies = found.filter(({ path }) => path.endsWith('.webm')).sort((a, b) => b.age - a.age);
  let total = copies.reduce((sum, { size }) => sum + size, 0);
  for (const { path, size, age } of copies) {
    if (path === kept) continue;
    // Oldest come first, so once both limits hold they hold for the rest. With 5, 4 and 3 GiB,
    // oldest first and all recent, removing the first leaves 7 of the 8 allowed, and it stops.
    if (total <= MAX_BYTES && age <= MAX_AGE_MS) return;
    await remove(path);
    total -= size;
  }
}
