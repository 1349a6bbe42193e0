import type { MediaClip } from '../../../../shared/media.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';

/** What every kind of media source can do. Who needs one asks `mediaSourceOf`, and never what kind it is. */
export interface MediaSource {
  list(connection: TricasterConnection, options?: ListingOptions): Promise<MediaListing>;
  /** The file that a path of the listing names; null when it isn't there. Refuses what lies outside the source. */
  open(connection: TricasterConnection, mediaPath: string): Promise<MediaFile | null>;
}

export interface ListingOptions {
  /** Looks into every file, which takes long. */
  includeDurations?: boolean;
}

export interface MediaListing {
  clips: MediaClip[];
  /** Every folder below the root, with `/`. */
  folders: string[];
  /** Paths whose files could not be checked. */
  unverifiedPaths: string[];
}

/** A file that this computer can read. */
export interface MediaFile {
  path: string;
  size: number;
  changedAt: Date;
}

export const MEDIA_RESULT_LIMIT = 10_000;
