/**
 * Local copies of media files, so that a show plays from this computer's disk: what the routes below
 * `/api/tricaster-connections` take and answer. Errors are `{ error }`, in words for the operator.
 */

/**
 * `paused` goes on where it was. `stopped` is left alone until it is fetched again. `missing`: nothing is known of a
 * copy since the system started; `GET :id/record-cache` tells `complete` also of one from an earlier day.
 */
export type CopyState =
  'missing' | 'queued' | 'downloading' | 'pausing' | 'paused' | 'stopping' | 'stopped' | 'complete' | 'failed';

export interface CopyStatus {
  state: CopyState;
  /** Whole percent. */
  progress?: number;
  /** Why it `failed`. */
  error?: string;
  /** It waits until no clip and no music plays. */
  waitsForPlayout?: true;
}

/** `GET :id/record-cache?path=`, and what POST answers to an action or in the background. */
export type CopyStatusAnswer = { success: true } & CopyStatus;

/** `force` goes first, and on while clips play. `resume` and `force` also begin a download that isn't there. */
export type CopyAction = 'pause' | 'resume' | 'stop' | 'force';

/** `POST :id/record-cache`. Pages fetch with `background: true`: without it the answer comes when the copy is here. */
export interface CopyRequest {
  /** As the source lists it (`MediaClip.path`). */
  path: string;
  action?: CopyAction;
  background?: true;
  /** Throws the copy away and fetches it again; 409 while it is played or on its way. */
  reload?: true;
}

export interface CopySettings {
  /** 1 to 1000, whole. */
  limitGiB: number;
  /** Copies are played without asking their source whether they are current: it may be out of reach. */
  vpnMode: boolean;
}

/** `GET record-cache`, and `PUT record-cache` with `limitGiB` and, if it changes, `vpnMode`. */
export interface CopySpaceAnswer extends CopySettings {
  success: true;
  usedBytes: number;
  /** Complete copies. */
  fileCount: number;
  /** Queued and running downloads. */
  pendingCount: number;
  /** Answered to PUT only: more than the limit is in use, and goes as soon as it may. */
  pendingCleanup?: boolean;
}

/** `POST media-cache/sync`: fetches 1 to 1000 files one after the other, and keeps them until the next such list. */
export interface RundownCopiesRequest {
  items: { connectionId: number; path: string; name?: string }[];
}

export interface RundownCopies {
  state: 'queued' | 'downloading' | 'complete' | 'failed';
  /** Each file counts once. */
  total: number;
  completed: number;
  /** The name of the file that it is at. */
  current?: string;
  /** With `failed`: the file and what was wrong with it. Those before it are here. */
  error?: string;
  waitsForPlayout?: true;
}

/** `GET media-cache/sync`, and the answer to POST; 409 while one is under way. */
export type RundownCopiesAnswer = { success: true } & (RundownCopies | { state: 'idle' });
