/*
 * Finds or makes the small pictures and waveforms of media files. Most requests go from memory to
 * the disk, and only when both have nothing does a task enter a queue of its connection; pictures
 * drawn by a device are kept in memory alone. A picture comes from the source's poster, from the
 * device or from a frame of the file, and a waveform from the source's own peaks or from the sound
 * itself, so that one way can stand in for another. Keys in memory begin with the connection's id
 * and a bar, on which forget depends.
 */
import { join } from 'node:path';
import { parse } from '../../../parser/parse.ts';
import { messageOf, refusal } from '../../../utils/errors.ts';
import { Remembered } from '../../../utils/kept/Remembered.ts';
import { lookInto } from '../../mediaCache/localMedia.ts';
import type { RecordMediaCache } from '../../mediaCache/RecordMediaCache.ts';
import { sourceTypeOf } from '../../switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { mediaSourceOf } from '../sources/index.ts';
import type { MediaFile, MediaSource, Picture } from '../sources/MediaSource.ts';
import { runQueuedTask, type TaskQueues } from '../taskQueues.ts';
import { tiffPicture } from '../tiffPicture.ts';
import { type FrameWish, readFfmpegFrameThumbnail } from './frames.ts';
import { isInCloud } from './isInCloud.ts';
import { type KeptPreview, KeptPreviews } from './KeptPreviews.ts';
import type { PreviewFormat } from './previewFormat.ts';
import { RecordPreviewCache } from './RecordPreviewCache.ts';
import { readFfmpegWaveform, type WaveformWish } from './waveforms.ts';

/** Whoever shares files with others may be on air himself: he is asked for less at once than a folder of this computer. */
const FROM_AFAR = { pictures: { concurrency: 2, gapMs: 120 }, waveforms: { concurrency: 1, gapMs: 80 } };
const FROM_HERE = { pictures: { concurrency: 4 }, waveforms: { concurrency: 2 } };
/**
 * Only a local folder gets the faster pace, which has no gaps between tasks.
 */
const paceOf = (connection: TricasterConnection) =>
  sourceTypeOf(connection) === 'local_folder' ? FROM_HERE : FROM_AFAR;
const POSTER_PACE = { concurrency: 6 };
const PEAKS_PACE = { concurrency: 2 };

/** Thumbnails and waveforms of media files: each is made once, and only a few at a time. */
export class MediaPreviews {
  /** Pages keep what they got until a file is replaced: these are for the next page. */
  private readonly icons = new Remembered<KeptPreview>({ ageMs: 5 * 60_000, items: 300 });
  private readonly waveforms = new Remembered<KeptPreview>({ ageMs: 60 * 60_000, items: 300 });
  private readonly fromDevices = new Remembered<Picture>({ ageMs: 5 * 60_000, items: 300 });
  /**
   * Queues are kept by connection within each map, and apart by kind of work, so slow waveforms
   * don't hold up thumbnails.
   */
  private readonly posterQueues: TaskQueues = new Map();
  private readonly peaksQueues: TaskQueues = new Map();
  private readonly pictureQueues: TaskQueues = new Map();
  private readonly waveformQueues: TaskQueues = new Map();
  private readonly local: KeptPreviews;
  private readonly ofLibraries: KeptPreviews;

  constructor(private readonly copies: RecordMediaCache) {
    const { root } = copies;
    const forever = { maxAgeMs: Number.POSITIVE_INFINITY };
    // These can stay for good: their keys hold the file's size and time of change, so a changed
    // file never meets its old preview.
    this.local = new KeptPreviews(new RecordPreviewCache(join(root, 'local-previews'), forever), 'LocalPreviewCache');
    this.ofLibraries = new KeptPreviews(new RecordPreviewCache(join(root, 'previews')), 'RecordPreviewCache');
  }

  /** A small picture of a file: what its source shows of it, or a moment of it; where one can't be had, the other. */
  async picture(
    connection: TricasterConnection,
    mediaPath: string,
    wish: FrameWish,
    { prefersFrame = false } = {},
  ): Promise<Picture> {
    const source = mediaSourceOf(connection);
    const frame = () =>
      lookInto(this.copies, connection, mediaPath, async (file) => {
        if (!file) throw refusal('Local media file unavailable', 404);
        return pictureOf(await this.icon(connection, file, wish));
      });
    // A poster stands for the file as a whole, so a wish for a certain moment passes it by.
    if (source.poster && wish.time === undefined) {
      return this.poster(connection, mediaPath, source.poster).catch((error) => {
        console.warn('[RecordMediaLibrary] Poster unavailable; trying a media frame:', messageOf(error));
        return frame();
      });
    }
    if (!source.picture) return frame();
    const { id } = connection;
    const draw = () => source.picture!(connection, mediaPath, wish);
    // The wish is part of the key, so another size or moment of the same file is drawn anew.
    const drawn = () =>
      this.fromDevices.get(`${id}|${JSON.stringify([mediaPath, wish])}`, () =>
        runQueuedTask(this.pictureQueues, id, draw, paceOf(connection).pictures),
      );
    // Both ways are functions, so the second costs nothing unless the first fails.
    const [first, second] = prefersFrame ? [frame, drawn] : [drawn, frame];
    return first().catch((error) =>
      second().catch(() => {
        // When both fail, the caller learns why the preferred way did.
        throw error;
      }),
    );
  }

  private async poster(
    connection: TricasterConnection,
    mediaPath: string,
    fetch: NonNullable<MediaSource['poster']>,
  ): Promise<Picture> {
    // No file is opened for a poster, so this key has no size or time of change in it, unlike
    // those of keyOf.
    const key = `${connection.id}|${JSON.stringify([mediaPath, 'poster'])}`;
    const make = () => runQueuedTask(this.posterQueues, connection.id, () => fetch(connection, mediaPath), POSTER_PACE);
    // The formats are looked for in this order, and the one found decides the content type.
    const kept = () => this.ofLibraries.getOr(connection, key, ['avif', 'jpg', 'png'], make);
    return pictureOf(await this.icons.get(key, kept));
  }

  private icon(connection: TricasterConnection, file: MediaFile, wish: FrameWish): Promise<KeptPreview> {
    const key = keyOf(connection, file, wish);
    const make = async () => {
      // The TIFF reader goes first; when it returns nothing, ffmpeg takes the frame, within the
      // bounds of the clip if it has any.
      const bytes =
        (await tiffPicture(file, { ...wish, format: 'jpeg' })) ??
        (await readFfmpegFrameThumbnail(file.input, wish, file.bounds));
      if (bytes) return { bytes, format: 'jpg' } as const;
      throw refusal('Local media thumbnail unavailable', 404);
    };
    // Queued only as the last step, so a picture found in memory or on the disk never waits for
    // its turn.
    const drawn = () => runQueuedTask(this.pictureQueues, connection.id, make, paceOf(connection).pictures);
    return this.icons.get(key, () => this.shelfOf(file).getOr(connection, key, ['jpg'], drawn));
  }

  /** A sound as its source has drawn it, or as it is found to be. */
  waveform(
    connection: TricasterConnection,
    mediaPath: string,
    file: MediaFile,
    wish: WaveformWish,
  ): Promise<KeptPreview> {
    const key = keyOf(connection, file, wish);
    const { peaks } = mediaSourceOf(connection);
    // The bounds are applied here and not in the key, which holds the wish as it was given.
    const analysed = async () => {
      const bytes = await readFfmpegWaveform(file.input, partOf(file, wish));
      return { bytes, format: 'png' } as const;
    };
    const known = async () => {
      const packed = await runQueuedTask(
        this.peaksQueues,
        connection.id,
        () => peaks!(connection, mediaPath),
        PEAKS_PACE,
      );
      return { bytes: Buffer.from(await parse('recordWaveform', packed, wish)), format: 'svg' } as const;
    };
    // Asking whether the file is in the cloud comes before queueing, as the answer chooses the
    // queue.
    const analyse = async () => {
      const { id } = connection;
      // a download holds up no sound that is here
      if (await isInCloud(file.input)) return runQueuedTask(this.waveformQueues, `${id}:cloud`, analysed);
      return runQueuedTask(this.waveformQueues, id, analysed, paceOf(connection).waveforms);
    };
    // Peaks that can't be fetched or parsed lead to an analysis of the sound, so the result may be
    // a PNG where an SVG was hoped for.
    const make = () =>
      known().catch((error) => {
        console.warn('[RecordMediaLibrary] Waveform unavailable; analyzing media:', messageOf(error));
        return analyse();
      });
    // Both formats are looked for whichever way would make it now, so a PNG from an earlier
    // analysis is used again and the peaks aren't asked for.
    return this.waveforms.get(key, () =>
      this.shelfOf(file).getOr(connection, key, ['svg', 'png'], peaks ? make : analyse),
    );
  }

  /** What was drawn of a source before its settings changed. */
  forget(connectionId: number): void {
    // The bar ends the id: without it, forgetting connection 1 would also match the keys of
    // connection 12. What lies on the disk stays.
    this.icons.forget(`${connectionId}|`);
    this.fromDevices.forget(`${connectionId}|`);
    this.waveforms.forget(`${connectionId}|`);
  }

  /** What a library shows can change without its file. */
  private shelfOf = ({ bounds }: MediaFile): KeptPreviews => (bounds ? this.ofLibraries : this.local);
}

const TYPES: Record<PreviewFormat, string> = {
  avif: 'image/avif',
  jpg: 'image/jpeg',
  png: 'image/png',
  svg: 'image/svg+xml',
};

export const pictureOf = ({ bytes, format }: KeptPreview): Picture => ({ bytes, contentType: TYPES[format] });

/** The wish as seconds of the file, of which only a part may belong to the clip. */
function partOf({ bounds }: MediaFile, wish: WaveformWish): WaveformWish {
  if (!bounds) return wish;
  // For a clip from second 10 to 25, a wish for 20 seconds from second 5 starts at 15 with 10
  // seconds of room, and is shortened to 10. A start at 15 leaves no room and is refused.
  const start = bounds.start + wish.start;
  const room = (bounds.end ?? Number.POSITIVE_INFINITY) - start;
  if (room <= 0) throw refusal('Waveform starts after the end of the media asset', 416);
  // A duration of 0 asks for everything up to the end, so it becomes the whole room.
  const duration = Math.min(wish.duration || room, room);
  // With no end to the clip and no duration wished, the room is infinite; it goes back to 0, the
  // value for an open end.
  return { ...wish, start, duration: Number.isFinite(duration) ? duration : 0 };
}

/** A file that was changed has another key. */
const keyOf = ({ id }: TricasterConnection, { path, size, changedAt }: MediaFile, wish: object): string =>
  `${id}|${JSON.stringify([path, size, changedAt.getTime(), wish])}`;
