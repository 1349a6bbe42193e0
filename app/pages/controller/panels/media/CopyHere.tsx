/*
 * Shows the state of a file's copy on this computer and offers the orders that fit it.
 * `followCopy` is called for the file, its status is read from `copies`, and each key sends its
 * order through `orderCopy`. The tables `KEYS` and `OFFERS` decide how an order looks and when it
 * is offered.
 */
import { Check, ChevronsUp, Pause, Play, Plus, RotateCw, X } from 'lucide-react';
import { type CSSProperties, useEffect } from 'react';
import type { CopyState, CopyStatus } from '../../../../shared/mediaCopies.ts';
import { connections } from '../../../shared/media/connections.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { type CopiedFile, copies, followCopy, orderCopy } from '../../state/media/copies.ts';

type Order = Parameters<typeof orderCopy>[1];

/**
 * `fetch` has no entry: it is given by the "Here" button alone. Any order that is added to the
 * offers needs an entry here, since the drawing relies on finding one.
 */
const KEYS: Partial<Record<Order, { says: string; Icon: typeof X }>> = {
  force: { says: 'Fetch it first, also while clips play', Icon: ChevronsUp },
  pause: { says: 'Pause', Icon: Pause },
  resume: { says: 'Go on', Icon: Play },
  stop: { says: 'Stop', Icon: X },
  reload: { says: 'Fetch again', Icon: RotateCw },
};

/** What can be done with a copy in each of its states. */
const OFFERS: Partial<Record<CopyState, Order[]>> = {
  queued: ['force', 'pause', 'stop'],
  downloading: ['pause', 'stop'],
  paused: ['resume', 'stop'],
  complete: ['reload'],
  failed: ['reload'],
};

/** Whether a file has a copy on this computer, or how far it is, and the keys that steer it. */
export function CopyHere({ file }: { file: CopiedFile }) {
  const { connectionId, path } = file;
  const status = copies.use((state) => state.files[fileKey(file)]);
  const source = connections.use((state) => state.list).find(({ id }) => id === connectionId);
  // Depends on the two values and not on `file`, so a new object for the same file does not start
  // the following again.
  useEffect(() => void followCopy({ connectionId, path }), [connectionId, path]);
  if (!status) return null;
  const { state, waitsForPlayout } = status;
  // A file in a local folder is on this computer already, so a missing copy is nothing to fetch.
  if (state === 'missing' && source?.sourceType === 'local_folder') {
    return (
      <span>
        <Check size="1.1em" /> Here
      </span>
    );
  }
  // A stopped copy is resumed, one that never was is fetched; the button looks the same for both.
  if (state === 'missing' || state === 'stopped') {
    return (
      <button
        type="button"
        title="Fetch a copy to this computer"
        onClick={() => orderCopy(file, state === 'stopped' ? 'resume' : 'fetch')}
      >
        <Plus size="1.1em" /> Here
      </button>
    );
  }
  // A download that waits for what plays offers `force` in place of `pause`, since it is standing
  // still anyway.
  const offers = waitsForPlayout && state === 'downloading' ? (['force', 'stop'] as const) : (OFFERS[state] ?? []);
  return (
    <span className={`steered ${state}`} style={{ '--part': `${status.progress ?? 0}%` } as CSSProperties}>
      {state === 'complete' && <Check size="1.1em" />}
      <span title={status.error ?? (waitsForPlayout && 'Copies wait while a clip or music plays')}>
        {sayingOf(status)}
      </span>
      {offers.map((order) => {
        const { says, Icon } = KEYS[order]!;
        return (
          <button type="button" key={order} title={says} aria-label={says} onClick={() => orderCopy(file, order)}>
            <Icon size="1.1em" />
          </button>
        );
      })}
    </span>
  );
}

/**
 * The order of the checks matters: the finished states come before the waiting one. A complete
 * copy with an error is one that could not be fetched again, and it still counts as here. A
 * download at 40 reads "Here 40 %", through the fallback at the end.
 */
function sayingOf({ state, progress = 0, error, waitsForPlayout }: CopyStatus): string {
  if (state === 'complete') return error ? `Here, ▲ not fetched again: ${error}` : 'Here';
  if (state === 'failed') return `▲ Not here: ${error}`;
  if (waitsForPlayout) return `${progress} %, waits for what plays`;
  return { queued: 'Here: waits', paused: `Here ${progress} %, paused` }[state as string] ?? `Here ${progress} %`;
}
