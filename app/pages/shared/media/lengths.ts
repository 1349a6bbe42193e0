import type { MediaClip, MediaDurationAnswer } from '../../../shared/media.ts';
import { request } from '../api.ts';
import { inOrder } from '../inOrder.ts';
import { slowly } from '../slowly.ts';
import { createStore } from '../store.ts';
import { addressOf } from './connections.ts';
import { contentKey } from './files.ts';

interface Lengths {
  /** Seconds by `contentKey`; 0 when the file tells none. */
  known: Readonly<Record<string, number>>;
  /** Videos without pictures, by `contentKey`. */
  sounds: ReadonlySet<string>;
}

export const lengths = createStore<Lengths>({ known: {}, sounds: new Set() });

/** Seconds of a file, as far as they are known. */
export const lengthIn = ({ known }: Lengths, file: MediaClip) => file.duration ?? known[contentKey(file)];

/** What a file is, as far as that is known; its name can be wrong. */
export const typeIn = ({ sounds }: Lengths, file: MediaClip) => (sounds.has(contentKey(file)) ? 'audio' : file.type);

/** Each has the server read in a file. */
const roads = [inOrder(), inOrder()];
let asked = 0;

/** Finds out how long a file is, if somebody still waits for it when its turn comes. */
export function measure(file: MediaClip, isWanted = () => true): Promise<number> {
  return new Promise((resolve) => {
    const road = roads[asked++ % roads.length]!;
    road(async () => resolve(lengthIn(lengths.get(), file) ?? (isWanted() ? await readLength(file) : 0)));
  });
}

/** Asks for the length anew: the file may have been replaced. */
export async function readLength(file: Pick<MediaClip, 'connectionId' | 'path' | 'size'>): Promise<number> {
  const { connectionId, path } = file;
  const answer = await slowly(
    () => request<MediaDurationAnswer>(`${addressOf(connectionId)}/duration`, { body: { path } }),
    connectionId,
  ).catch(() => null); // it is asked for again when the file is next seen
  const { known, sounds } = lengths.get();
  if (answer?.clip?.type === 'audio') lengths.set({ sounds: new Set([...sounds, contentKey(file)]) });
  if (answer) lengths.set({ known: { ...known, [contentKey(file)]: answer.duration ?? 0 } });
  return answer?.duration ?? 0;
}
