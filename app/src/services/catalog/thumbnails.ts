import { createHash, randomBytes } from 'node:crypto';
import { mkdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { ffmpegExecutable } from '../../utils/ffmpegExecutable.ts';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';
import { LimitedFolder } from '../../utils/files/LimitedFolder.ts';
import { isFile, statIfThere } from '../../utils/files/onDisk.ts';
import { collectFfmpeg } from '../../utils/runFfmpeg.ts';
import { runQueuedTask, type TaskQueues } from '../media/taskQueues.ts';

const THUMBNAIL_FILTER = 'scale=480:270:force_original_aspect_ratio=decrease:force_divisible_by=2';
const WAVEFORM_FILTER = '[0:a:0]showwavespic=s=640x360:colors=0x68a7ff';
const LIMITS = { purpose: 'media thumbnail', deadlineMs: 15_000, mostBytes: 1024 * 1024 };

const AT_ONCE = { concurrency: 3 };
/** Some ten thousand pictures. */
const MOST_BYTES = 300 * 1024 * 1024;

/** A file as it was found on its disk. */
interface PicturedFile {
  /** The folder that it belongs to: one that hangs holds up the pictures of no other. */
  root: string;
  path: string;
  mediaType: string;
  size: number;
  mtimeMs: number;
}

/** Small pictures of media files. Each is made once, and only a few at a time; the oldest make room for new ones. */
export class CatalogThumbnails {
  private readonly running = new Map<string, Promise<string>>();
  private readonly queues: TaskQueues = new Map();
  private readonly kept: LimitedFolder;

  constructor(
    private readonly folder: string,
    mostBytes = MOST_BYTES,
  ) {
    this.kept = new LimitedFolder(folder, mostBytes);
  }

  /** The path of a file's picture. A file that was changed gets another one. */
  async pathOf({ root, path, mediaType, size, mtimeMs }: PicturedFile): Promise<string> {
    const identity = [mediaType, path, size, mtimeMs].join('\0');
    const thumbnail = join(this.folder, `${createHash('sha256').update(identity).digest('hex')}.jpg`);
    const running = this.running.get(thumbnail);
    if (running || isFile(thumbnail)) return running ?? thumbnail;
    const draw = async () => {
      await generateThumbnail(path, mediaType, thumbnail);
      await this.kept.keep(basename(thumbnail), (await stat(thumbnail)).size);
      return thumbnail;
    };
    const made = runQueuedTask(this.queues, root, draw, AT_ONCE).finally(() => this.running.delete(thumbnail));
    this.running.set(thumbnail, made);
    return made;
  }
}

/** Makes a small picture of a file: a moment of a clip, or the waveform of a sound. */
export async function generateThumbnail(source: string, mediaType: string, thumbnailPath: string): Promise<string> {
  if (!ffmpegExecutable || !isFile(ffmpegExecutable)) throw new Error('The bundled FFmpeg executable is unavailable');
  await mkdir(dirname(thumbnailPath), { recursive: true });
  const temporary = `${thumbnailPath}.${process.pid}.${randomBytes(6).toString('hex')}.tmp.jpg`;
  /** What went wrong; nothing when the picture is there. A clip that is over before its picture makes an empty one. */
  const draw = async (start: number, picture: string[]): Promise<string> => {
    const input = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-y', ...ffmpegInput(source, start)];
    const output = ['-frames:v', '1', '-q:v', '5', '-f', 'image2', temporary];
    const { end } = await collectFfmpeg([...input, ...picture, ...output], LIMITS);
    if (end.code !== 0) return end.words.replaceAll(source, 'The file').trim() || 'FFmpeg could not read the file';
    return (await statIfThere(temporary))?.size ? '' : 'FFmpeg produced an empty media thumbnail';
  };
  const still = ['-map', '0:v:0', '-vf', THUMBNAIL_FILTER];
  try {
    const isMoving = mediaType !== 'audio' && mediaType !== 'image';
    let failure = await draw(Number(isMoving), mediaType === 'audio' ? ['-filter_complex', WAVEFORM_FILTER] : still);
    if (failure && isMoving) failure = await draw(0, still);
    if (failure) throw new Error(failure);
    await rename(temporary, thumbnailPath);
    return thumbnailPath;
  } finally {
    await rm(temporary, { force: true });
  }
}
