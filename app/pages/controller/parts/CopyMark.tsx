/*
 * Marks the row of a clip whose connection is known and isn't a local folder. Mark reads the
 * status of the copy from the copies store under the file's key, and asks for it through
 * lookForCopy by way of useInSight. Icon, short text and tooltip all follow from that one status.
 */
import { Check, Cloud } from 'lucide-react';
import { useRef } from 'react';
import type { CopyStatus } from '../../../shared/mediaCopies.ts';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { connections } from '../../shared/media/connections.ts';
import { fileKey } from '../../shared/media/files.ts';
import { useInSight } from '../../shared/useInSight.ts';
import { copies, lookForCopy } from '../state/media/copies.ts';

/** In the row of a clip from elsewhere: whether its copy is on this computer, or how far it is. */
export function CopyMark({ file }: { file: MediaFile }) {
  const { connectionId } = file;
  const source = connections.use((state) => state.list).find(({ id }) => id === connectionId);
  return source && source.sourceType !== 'local_folder' ? <Mark file={file} /> : null;
}

/**
 * A component of its own, so that rows of local files neither watch their place on the screen nor
 * ask for a copy.
 */
function Mark({ file }: { file: MediaFile }) {
  const status = copies.use((state) => state.files[fileKey(file)]);
  const mark = useRef<HTMLElement>(null);
  useInSight(mark, fileKey(file), (isThere) => void lookForCopy(file, isThere));
  // The element is there even without a status, because the ref needs something to watch.
  return (
    <em ref={mark} className="row-mark" title={status && titleOf(status)}>
      {status && (status.state === 'complete' ? <Check size={12} /> : <Cloud size={12} />)}
      {status && sayingOf(status)}
    </em>
  );
}

/**
 * A download at 40 gives “40 %”, and one without progress “0 %”. States that the icon tells well
 * enough give no text.
 */
function sayingOf({ state, progress = 0 }: CopyStatus): string {
  if (state === 'queued') return 'waits';
  if (state === 'failed') return '▲';
  return state === 'downloading' || state === 'paused' ? `${progress} %` : '';
}

/**
 * The order counts: waiting for playout is told before the state is looked at, except for a copy
 * that is complete or has failed.
 */
function titleOf({ state, error, waitsForPlayout }: CopyStatus): string {
  if (state === 'complete') return 'Its copy is on this computer';
  if (state === 'failed') return `Not on this computer: ${error}`;
  if (waitsForPlayout) return 'Its copy waits while a clip or music plays';
  return state === 'missing' || state === 'stopped' ? 'Not on this computer' : 'Its copy is on the way';
}
