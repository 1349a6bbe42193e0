/** What the routes below `/api/tricaster-connections` answer about media, and how a clip is played. */

import { asText } from './looseValues.ts';

/** What a file is by its name. Only the first three are listed and played. */
export type MediaType = 'video' | 'audio' | 'image' | 'media';

/** What somebody connects to: switchers, and where files come from. An ATEM has no files. */
export type SourceType = 'tricaster' | 'blackmagic_atem' | 'media_server' | 'record_library' | 'local_folder';

/** One file of a media source. */
export interface MediaClip {
  /** The same on every listing, as long as the file keeps its place in the list. */
  id: string;
  connectionId: number;
  connectionName: string;
  /** Missing for clips of a TriCaster's playlists. */
  sourceType?: string;
  source: string;
  name: string;
  alias: string;
  /** Names the file to every other route, in the source's own form; `filename` is the same. */
  path: string;
  filename: string;
  ddr: string;
  ddrLabel: string;
  index: number;
  presetIndex?: number;
  current?: boolean;
  /** Where a file of a TriCaster stands in its media players as well. */
  ddrPlaylistIndex?: number | undefined;
  ddrPresetIndex?: number | undefined;
  /** Seconds; null when nobody has asked for it (`POST :id/duration`). */
  duration: number | null;
  frameRate: string;
  type: MediaType;
  size?: number;
  /** Milliseconds since the epoch. */
  createdAt?: number;
  changedAt?: number;
  /** Names the same file on every computer. */
  mediaId?: string;
  /** Where the file lies below the source's root, with `/`; empty at the root itself. */
  virtualFolder?: string;
}

/** `GET :id/media` (`?source=ddr_playlist`: a TriCaster's playlists; `force=1`: not from memory;
 * `verifyRecordFiles=1`: a record library asks for each file whether it can be read). */
export interface MediaListingAnswer {
  success: true;
  /** The source as `GET /api/tricaster-connections` lists it. */
  connection: { id: number; name: string; sourceType: string };
  source: 'filebrowser' | 'ddr_playlist';
  clips: MediaClip[];
  /** Nothing was cut off: a file that isn't among them isn't there. */
  hasAllFiles: boolean;
  /** Those below the source's root, with `/`. */
  folders: string[];
  hasAllFolders: boolean;
  unverifiedPaths: string[];
}

/** `POST :id/duration` with `{ path }`. Both are null when the file tells no length; 503 while too many are asked for. */
export interface MediaDurationAnswer {
  success: true;
  duration: number | null;
  clip: ClipMetadata | null;
}

/** `GET :id/fault?path=`. */
export interface FileFaultAnswer {
  success: true;
  /** Why the file can't be played at all, in the words of its row; null when nothing is known against it. */
  fault: string | null;
  /** Its length, as far as it has one; null also for a part of a file. */
  seconds: number | null;
  /** When it was last written, in milliseconds. */
  changedAt: number | null;
}

export interface ClipMetadata {
  name: string;
  alias: string;
  path: string;
  ddr: string;
  ddrLabel: string;
  index?: number;
  presetIndex?: number;
  current: boolean;
  duration: number | null;
  frameRate: string;
  type: string;
}

const kindOf = ({ mediaType }: Pick<NdiVideoCommand, 'mediaType'>) => asText(mediaType).toLowerCase();
/** Nothing is seen of a sound. */
export const isSeen = (clip: Pick<NdiVideoCommand, 'mediaType'>) => kindOf(clip) !== 'audio';
export const isStill = (clip: Pick<NdiVideoCommand, 'mediaType'>) => kindOf(clip) === 'image';
/** Clips that hide whatever clip lies below. */
export const covers = (clip: NdiVideoCommand) => isSeen(clip) && !clip.preserveAlpha;

/**
 * How a clip is played: `ndiVideo` of a graphics update (`POST /api/update`), beside `itemId` and `renderTarget`. It
 * reaches the engine, which sends the sound, and the render pages, which show the picture.
 */
export interface NdiVideoCommand {
  /** `mute` sets the sound, its level included. Everything but that and `play` stops: the item, or its group, or, with neither, all media of the output. */
  action: 'play' | 'mute' | 'stop';
  /** The rundown row, as text. */
  itemId?: string;
  name?: string;
  connectionId?: number;
  /** As the source lists it (`MediaClip.path`). */
  path?: string;
  mediaType?: MediaType;
  muted?: boolean;
  /** 0 to 2; 1 when missing. */
  gain?: number;
  /** Its sound fades in so long, and music out. */
  crossfadeSeconds?: number;
  /** Keeps a clip's transparency. */
  preserveAlpha?: boolean;
  /** Reads the source itself, also when there is a local copy. */
  sourceOnly?: boolean;
  /** Clips of one group can take each other's place. */
  sourceGroupId?: string;
  /** What else of the group, or of the output, is on air stays there until this one shows, and then leaves. */
  replaceGroupOnReady?: boolean;
  replaceAllOnReady?: boolean;
  /** So do these items. */
  replaces?: readonly string[];
  /** Seconds into the file where it begins. */
  trimStart?: number;
  /**
   * A clip of a record library can be a part of its file: then `trimStart` counts from that part, and `recordStart` from
   * the file.
   */
  recordSource?: boolean;
  recordStart?: number;
  /** Seconds that it plays; 0 or missing: to its end. A still stays until it is stopped. */
  playbackDuration?: number;
  /** Seconds of the whole file. */
  duration?: number;
  sourceFrameRate?: number | string;
}

/**
 * Why a clip leaves an output that nobody took out: its time was over; it was not ready in time; it can't be played;
 * nothing came from its source.
 */
export type ClipEnd = 'over' | 'late' | 'unplayable' | 'silent';

/** The desktop's engine tells its controller that a clip is seen and heard (`onNdiMediaStarted` of the page bridge). */
export interface NdiMediaStartedEvent {
  outputId: 'render1' | 'render2';
  /** The `itemId` of the play command. */
  sourceId: string;
  sourceGroupId: string;
  startedAt: number;
}
