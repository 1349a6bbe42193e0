import type { Readable } from 'node:stream';
import type { MediaClip } from '../../../../shared/media.ts';
import type { RecordBounds } from '../../../../shared/recordLibrary.ts';
import type { OutsideFile } from '../../../utils/web/passOn.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import type { ByteRange } from '../byteRange.ts';
import type { LookProgress } from '../looks/LookProgress.ts';
import type { KeptPreview } from '../previews/KeptPreviews.ts';
import type { PackedPeaks } from '../previews/recordWaveform.ts';

/** What every kind of media source can do. Who needs one asks `mediaSourceOf`, and never what kind it is. */
export interface MediaSource {
  list(connection: TricasterConnection, options?: ListingOptions): Promise<MediaListing>;
  /** The file that a path of the listing names; null when it isn't there. Refuses what lies outside the source. */
  open(connection: TricasterConnection, mediaPath: string): Promise<MediaFile | null>;
  /** What another machine answers for a file of its own; null for a form that it doesn't make. */
  relay?(connection: TricasterConnection, mediaPath: string, wanted: RelayRequest): Promise<OutsideFile | null>;
  /** What a device draws of a file itself, also where this computer can't read that. */
  picture?(connection: TricasterConnection, mediaPath: string, wish: PictureWish): Promise<Picture>;
  /** The picture by which a library shows a file, whatever size that has. */
  poster?(connection: TricasterConnection, mediaPath: string): Promise<KeptPreview>;
  /** How loud a sound is, where a library has found that out; throws when it hasn't. */
  peaks?(connection: TricasterConnection, mediaPath: string): Promise<PackedPeaks>;
  /** Puts a file into the source under a name that nobody has there. Nobody sees it before it is whole. */
  place(connection: TricasterConnection, media: NewMedia): Promise<PlacedMedia>;
  /** The same file where another desktop may have put it, in a pool that several fill. */
  alike?(connection: TricasterConnection, media: NewMedia): Promise<PlacedMedia | null>;
  /**
   * Gives a file to another collection; null when it lies there already. Sources that can't have no such method: only
   * the library knows of their collections.
   */
  move?(connection: TricasterConnection, mediaPath: string, collection: string): Promise<PlacedMedia | null>;
  /**
   * Ends the file itself: 404 when it is gone already, 502 when the source can't be reached. Sources that only hide it
   * tell so; they refuse with 409 what something else there uses, unless that is allowed.
   */
  delete(
    connection: TricasterConnection,
    mediaPath: string,
    options?: { allowReferences: boolean },
  ): Promise<'hidden' | undefined>;
  /**
   * A collection is a path with `/`, as `normalizeCollectionPath` gives it. One that is there already is fine. Where it is
   * no folder, it has an id.
   */
  createCollection(
    connection: TricasterConnection,
    collection: string,
  ): Promise<{ id: string; name: string } | undefined>;
  /** Looks whether a file that the library knows is still there and whole; throws what is wrong. */
  confirm(connection: TricasterConnection, known: KnownMedia): Promise<PlacedMedia>;
}

export interface RelayRequest {
  method?: 'GET' | 'HEAD';
  range?: string | undefined;
  /** What is wanted in place of the file itself: the flags of the stream route. */
  form?: Record<string, string>;
}

export interface PictureWish {
  width: number;
  /** 40 to 100. */
  quality: number;
}

export interface Picture {
  bytes: Buffer;
  contentType: string;
}

export interface NewMedia {
  /** With its extension; the source makes it safe. */
  name: string;
  /** Empty: the source's root. */
  collection: string;
  size: number;
  /** The whole content, also a second time. */
  read(): Readable;
  /** For sources that keep a library of their own. */
  mediaId: string;
  tags: string[];
  /** Once it is aborted, nothing of the file stays. */
  signal?: AbortSignal;
}

export interface PlacedMedia {
  /** In the source's own form, as its listing has it. */
  path: string;
  /** As people read it. */
  name: string;
  size: number;
  /** Where the source keeps a library of its own, which knows the file by this. */
  mediaId?: string;
}

export type KnownMedia = Pick<PlacedMedia, 'path'> & { mediaId: string; size: number | null };

export interface ListingOptions {
  /** A TriCaster has playlists beside its files. */
  source?: 'filebrowser' | 'ddr_playlist';
  /** Not from memory. */
  force?: boolean;
  /** Looks into every file, which takes long. */
  includeDurations?: boolean;
  /** Asks for every file whether it can be read, where the list alone doesn't tell. */
  verifyFiles?: boolean;
}

export interface MediaListing {
  clips: MediaClip[];
  /** Nothing was cut off: a file that isn't among them isn't there. */
  hasAllFiles: boolean;
  /** Those below the root, with `/`. */
  folders: string[];
  hasAllFolders: boolean;
  /** Paths whose files could not be checked. */
  unverifiedPaths: string[];
}

/** A file that this computer can read, wherever it lies. */
export interface MediaFile {
  /** Names the file among those of all sources. */
  path: string;
  size: number;
  changedAt: Date;
  /** The seconds that belong to the clip, where a file can hold more. */
  bounds?: RecordBounds;
  /** What ffmpeg opens: the path itself, or an address of this computer behind which the file is fetched. */
  input: string;
  /** The same for its sound alone, where another computer sends that. */
  soundInput?: string;
  read(range?: Partial<ByteRange>): Readable;
  /** Another one once the content has changed; `sha256-` and its digest where the source tells it in no other way. */
  version(look?: ContentLook): Promise<string>;
}

/** Where the version takes a look at the whole content. */
export interface ContentLook {
  signal?: AbortSignal | undefined;
  /** Of an interrupted look: this one goes on there. */
  progress?: LookProgress | undefined;
}

export const MEDIA_RESULT_LIMIT = 10_000;
