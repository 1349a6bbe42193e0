import { messageOf, refusal } from '../../../utils/errors.ts';
import { Remembered } from '../../../utils/Remembered.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { mediaSourceOf } from '../sources/index.ts';
import type { MediaFile, Picture } from '../sources/MediaSource.ts';
import { runQueuedTask, type TaskQueues } from '../taskQueues.ts';
import { type FrameWish, readFfmpegFrameThumbnail } from './frames.ts';
import type { PreviewFormat } from './previewFormat.ts';
import { RecordPreviewCache } from './RecordPreviewCache.ts';
import { readFfmpegWaveform, type WaveformWish } from './waveforms.ts';

const DEVICE_PACE = { concurrency: 2, gapMs: 120 };

/** Thumbnails and waveforms of media files: each is made once, and only a few at a time. */
export class MediaPreviews {
  private readonly icons = new Remembered<Buffer>({ ageMs: 5 * 60_000, items: 300 });
  private readonly waveforms = new Remembered<Buffer>({ ageMs: 60 * 60_000, items: 300 });
  private readonly drawn = new Remembered<Picture>({ ageMs: 5 * 60_000, items: 300 });
  private readonly deviceQueues: TaskQueues = new Map();
  private readonly iconQueues: TaskQueues = new Map();
  private readonly waveformQueues: TaskQueues = new Map();
  private readonly stored: RecordPreviewCache;

  constructor(folder: string) {
    this.stored = new RecordPreviewCache(folder, { maxAgeMs: Number.POSITIVE_INFINITY });
  }

  /** A small picture of a file: what its device draws itself, or a moment of it; where one can't be had, the other. */
  async picture(
    connection: TricasterConnection,
    mediaPath: string,
    wish: FrameWish,
    { prefersFrame = false } = {},
  ): Promise<Picture> {
    const source = mediaSourceOf(connection);
    const frame = async () => {
      const file = await source.open(connection, mediaPath);
      if (!file) throw refusal('Local media file unavailable', 404);
      return { bytes: await this.icon(connection, file, wish), contentType: 'image/jpeg' };
    };
    if (!source.picture) return frame();
    const { id } = connection;
    const draw = () => source.picture!(connection, mediaPath, wish);
    const drawn = () =>
      this.drawn.get(`${id}|${JSON.stringify([mediaPath, wish])}`, () =>
        runQueuedTask(this.deviceQueues, id, draw, DEVICE_PACE),
      );
    const [first, second] = prefersFrame ? [frame, drawn] : [drawn, frame];
    return first().catch((error) =>
      second().catch(() => {
        throw error;
      }),
    );
  }

  private icon(connection: TricasterConnection, file: MediaFile, wish: FrameWish): Promise<Buffer> {
    const key = keyOf(connection, file, wish);
    const make = async () => {
      const picture = await readFfmpegFrameThumbnail(file.input, wish);
      if (picture) return picture;
      throw refusal('Local media thumbnail unavailable', 404);
    };
    return this.icons.get(key, () =>
      this.keptOr(connection, key, 'jpg', () =>
        runQueuedTask(this.iconQueues, connection.id, make, { concurrency: 4 }),
      ),
    );
  }

  waveform(connection: TricasterConnection, file: MediaFile, wish: WaveformWish): Promise<Buffer> {
    const key = keyOf(connection, file, wish);
    const make = () => readFfmpegWaveform(file.input, wish);
    return this.waveforms.get(key, () =>
      this.keptOr(connection, key, 'png', () =>
        runQueuedTask(this.waveformQueues, connection.id, make, { concurrency: 2 }),
      ),
    );
  }

  /** What was drawn of a source before its settings changed. */
  forget(connectionId: number): void {
    this.icons.forget(`${connectionId}|`);
    this.drawn.forget(`${connectionId}|`);
    this.waveforms.forget(`${connectionId}|`);
  }

  /** A disk that can't be read or written only costs time. */
  private async keptOr(
    connection: TricasterConnection,
    key: string,
    format: PreviewFormat,
    make: () => Promise<Buffer>,
  ): Promise<Buffer> {
    const kept = await this.stored.get(connection, key, format).catch((error) => {
      console.warn('[LocalPreviewCache] Could not read preview:', messageOf(error));
      return null;
    });
    if (kept) return kept;
    const made = await make();
    this.stored.put(connection, key, format, made).catch((error) => {
      console.warn('[LocalPreviewCache] Could not save preview:', messageOf(error));
    });
    return made;
  }
}

/** A file that was changed has another key. */
const keyOf = ({ id }: TricasterConnection, { path, size, changedAt }: MediaFile, wish: object): string =>
  `${id}|${JSON.stringify([path, size, changedAt.getTime(), wish])}`;
