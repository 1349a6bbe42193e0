/** The pool: a folder of one desktop that others on the network list, play from and fill. */

/** `GET /api/media-server/status`, and what every change of the pool answers. */
export interface MediaServerAnswer extends MediaServerStatus {
  success: true;
}

export interface MediaServerStatus {
  enabled: boolean;
  /** A full path; the folder is made when the pool starts. */
  poolPath: string;
  poolExists: boolean;
  /** What other desktops enter as the access token; empty while the pool is off. */
  token: string;
  lanAddresses: string[];
  serverPort: number;
  /** What other desktops enter as the address. */
  baseUrl: string;
  /** Whether the owner has a switcher among the sources. */
  tricasterActive: boolean;
  /** Whether the owner's own pages list the pool, as a folder. */
  hasLocalFolderSource: boolean;
}

/** One file of the pool. Paths are relative to it, with `/`. */
export interface PoolClip {
  path: string;
  filename: string;
  name: string;
  size: number;
  type: 'video' | 'audio' | 'image' | 'media';
  virtualFolder: string;
  mediaId: string;
}

/** What other desktops are told of the pool: 1,200 files at most. */
export interface PoolListing {
  success: true;
  clips: PoolClip[];
  /** Older desktops don't say it. */
  hasAllFiles?: boolean;
  folders: string[];
}

/** What another desktop is told of the files that it has brought. */
export interface PoolUploadResult {
  success: true;
  folder: string;
  tags: string[];
  items: { path: string; name: string; mediaId: string; registered: boolean }[];
}
