/**
 * What the routes below `/api/tricaster-connections` answer about record libraries: media servers that keep their files
 * under titles, tags and collections of their own. Failures are a `SourceFailure`.
 */

/** Of a library with two addresses: the first, inside its network, or the second, such as one through a VPN. */
export type RecordRoute = 'internal' | 'vpn';

/** The seconds of its file that belong to an asset; without an end, all that follow. */
export interface RecordBounds {
  start: number;
  end: number | null;
}

/** Stands as `recordRoute` with each library in the list of sources, unless its credentials can't be read any more. */
export interface RecordRouteStatus {
  /** The second address; empty when there is none, and then there is nothing to lock. */
  vpnUrl: string;
  /** The address in use; null before any was found to answer. */
  active: RecordRoute | null;
  /** Kept for a broadcast. Until it is unlocked the source can't be changed or deleted (409). */
  locked: boolean;
}

/** What `POST` and `PUT :id` take for a library beside the fields of every source. A field that is missing stays. */
export interface RecordLibraryEntry {
  sourceType: 'record_library';
  /** `username:password`; needed once. */
  auth?: string;
  /** What the operator approved of the address, as `CertificateReview` shows it; colons and capitals don't matter. */
  certificateFingerprint?: string;
  /** Empty: no second address any more. With one, certificates that this computer trusts need no approval. */
  vpnUrl?: string;
  vpnCertificateFingerprint?: string;
}

/**
 * `POST record-certificate` with `{ url, connectionId? }`: the certificate that an address shows right now. Nothing is
 * sent there but the greeting.
 */
export interface CertificateReview {
  success: true;
  /** SHA-256 as 64 hexadecimal digits. */
  fingerprint: string;
  /** It is the one that was approved for this address of that library. */
  matchesApproved: boolean;
  /** Another one was approved for this address: the likely reason why the library can't be reached. */
  changed: boolean;
}

/**
 * `PUT :id/record-route-lock` with `{ locked }`. 409: nothing was tested yet that could be kept, or a clip of the library
 * still plays.
 */
export interface RouteLockAnswer {
  success: true;
  recordRoute: RecordRouteStatus;
}

/** `GET :id/record-library/metadata?path=…` */
export interface RecordMetadataAnswer {
  success: true;
  tags: string[];
  /** How many other assets of the library use this one. */
  references: number;
}

/**
 * `PATCH :id/record-library/metadata`. 409 when somebody else changed the tags meanwhile: read them again and show them.
 */
export interface RecordTagsChange {
  path: string;
  tags: string[];
  /** The tags as the operator saw them before his change, in their order. */
  expectedTags: string[];
}

export interface RecordCollection {
  id: string;
  name: string;
  /** Whether clips can be added. */
  writable: boolean;
}

/**
 * `GET :id/record-library/collections`. `POST` there with `{ path, collectionId }` adds a clip; a new collection comes
 * from `POST :id/media-library/collections` with `{ folder: name }`, which answers `{ success, collection: { id, name } }`.
 */
export interface RecordCollectionsAnswer {
  success: true;
  collections: RecordCollection[];
}

/**
 * An asset can be a part of its file. `HEAD :id/stream?path=…` tells in these headers which seconds of the file belong to
 * it; without an end, all that follow. It can take as long as looking for an address that answers: 8 s and more.
 */
export const RECORD_START = 'X-Torva-Record-Start';
export const RECORD_END = 'X-Torva-Record-End';
