import { laterBy, SHORTEST_SECONDS } from '../../../shared/clipCommands.ts';
import type { MediaClip, MediaType, NdiVideoCommand } from '../../../shared/media.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { CLIP_TEMPLATE } from '../../../shared/rundown.ts';
import { fileName, isAsset } from '../../shared/media/files.ts';
import { keyOf, lengthOf, type Row, typeOf } from './rundown.ts';

/** A clip, sound or still as its row plays it. */
export interface Clip {
  connectionId: number;
  path: string;
  /** What it is called at its source. */
  name: string;
  type: MediaType;
  /** A clip of a record library can be a part of its file: the second where that begins. All others have none. */
  recordStart?: number;
  /** Seconds of the whole file, or of that part; 0 as long as nobody knows. */
  full: number;
  /** Seconds into the file where it begins and ends; `to` is 0 when it plays to an end that nobody knows. */
  from: number;
  to: number;
  muted: boolean;
  /** 0 to 2; 1 is the file's own level. */
  gain: number;
  transparent: boolean;
  /** Music on the outputs makes way for its sound. */
  fadesMusic: boolean;
}

const positive = (value: unknown) => Math.max(0, Number(value) || 0);

export function clipIn(row: Row): Clip {
  const from = positive(row.videoTrimStart);
  const full = positive(row.videoOriginalDuration) || positive(row.tricasterDuration);
  const path = String(row.tricasterPath ?? row.path ?? '');
  return {
    connectionId: Number(row.connectionId),
    path,
    name: String(row.recordTitle ?? fileName(path)),
    type: (row.tricasterMediaType ?? 'video') as MediaType,
    full,
    from,
    to: lengthOf(row) ? from + lengthOf(row) : full,
    muted: row.muted === true,
    gain: positive(row.gain ?? 1),
    transparent: row.preserveAlpha === true,
    fadesMusic: positive(row.crossfadeSeconds) > 0,
    ...(row.recordStart !== undefined && { recordStart: positive(row.recordStart) }),
  };
}

/** It ends with its file, also when that is longer or shorter by now than its row knows. */
const playsToEnd = ({ type, recordStart, full, to }: Clip) =>
  type !== 'image' && recordStart === undefined && toHundredths(to) === toHundredths(full);

/** What a rundown row keeps of a file. */
export const rowOf = (file: MediaClip, seconds = 0): Partial<Row> => ({
  template: CLIP_TEMPLATE,
  fields: '',
  connectionId: file.connectionId,
  mediaId: file.mediaId,
  tricasterPath: file.path,
  tricasterMediaType: file.type,
  ...(isAsset(file) && { recordTitle: file.name, recordStart: 0 }),
  ...ofLength(seconds),
});

/** What changes in a row when its library says which part of the file it plays. */
export function inBounds(row: Row, { start, end }: RecordBounds): Partial<Row> {
  const { recordStart, full } = clipIn(row);
  const length = end === null ? full : toHundredths(end - start);
  if (length === toHundredths(full)) return recordStart === start ? {} : { recordStart: start };
  return { recordStart: start, ...withLength(row, length) };
}

/** What changes in a row when its file turns out to be that long; a part that somebody chose stays, and an end the end. */
export function withLength(row: Row, full: number): Partial<Row> {
  const { from, to, full: former } = clipIn(row);
  const playsToItsEnd = toHundredths(to) === toHundredths(former);
  if (from === 0 && playsToItsEnd) return ofLength(full);
  const part = playingPart({ full }, from, playsToItsEnd ? full : to);
  return { tricasterDuration: full, videoOriginalDuration: full, ...part };
}

export const ofLength = (seconds: number): Partial<Row> => ({
  duration: seconds,
  ...(seconds && { tricasterDuration: seconds, videoOriginalDuration: seconds, videoTrimStart: 0, videoTrimEnd: 0 }),
});

const toHundredths = (seconds: number) => Math.round(seconds * 100) / 100;

/** Another part of the file; the row is as long as what plays. */
export function playingPart({ full }: Pick<Clip, 'full'>, from: number, to: number): Partial<Row> {
  const end = full ? Math.min(to || full, full) : to;
  const start = end ? Math.max(0, Math.min(from, end - SHORTEST_SECONDS)) : from;
  return {
    videoTrimStart: toHundredths(start),
    videoTrimEnd: full ? toHundredths(full - end) : 0,
    duration: end ? toHundredths(end - start) : 0,
  };
}

/** What makes a row last that long: of a clip another part plays. */
export function lasting(row: Row, seconds: number): Partial<Row> {
  if (typeOf(row) !== 'clip' || clipIn(row).type === 'image') return { duration: seconds };
  const clip = clipIn(row);
  return playingPart(clip, clip.from, seconds && clip.from + seconds);
}

const KINDS: Record<MediaType, string> = { video: 'Clip', audio: 'Sound', image: 'Picture', media: 'Clip' };
export const clipKind = (row: Row) => KINDS[clipIn(row).type] ?? 'Clip';

/** So long music takes to make way for a clip, whose sound takes as long to come in. */
export const MUSIC_FADE_SECONDS = 1;

/** What plays a row. One that comes late begins further in, and still ends in time. */
export function playCommand(row: Row, late = 0): GraphicCommand & { ndiVideo: NdiVideoCommand } {
  const clip = clipIn(row);
  const { connectionId, path, name, type, recordStart, full, from, muted, gain, transparent, fadesMusic } = clip;
  const isToEnd = playsToEnd(clip);
  const ndiVideo = laterBy<NdiVideoCommand>(late, {
    action: 'play',
    itemId: keyOf(row),
    name: String(row.rowName || name),
    connectionId,
    path,
    mediaType: type,
    muted,
    gain,
    preserveAlpha: transparent,
    ...(fadesMusic && { crossfadeSeconds: MUSIC_FADE_SECONDS }),
    trimStart: from,
    ...(recordStart !== undefined && { recordSource: true, recordStart: recordStart + from }),
    playbackDuration: isToEnd ? 0 : lengthOf(row),
    duration: isToEnd ? 0 : full,
  });
  const hold = ndiVideo.playbackDuration || Math.max(0, lengthOf(row) - late);
  return { itemId: keyOf(row), template: CLIP_TEMPLATE, hold, ndiVideo };
}

/** Only its sound can change while it plays. */
export const soundCommand = (row: Row): GraphicCommand => ({
  itemId: keyOf(row),
  template: CLIP_TEMPLATE,
  ndiVideo: { action: 'mute', itemId: keyOf(row), muted: clipIn(row).muted, gain: clipIn(row).gain },
});
