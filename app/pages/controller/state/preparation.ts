import { isMadeForOutputs } from '../../../shared/outputForm.ts';
import { streamOf } from '../../shared/clipPicture.ts';
import { slowly } from '../../shared/slowly.ts';
import { type Clip, clipIn, fileKey } from '../model/clip.ts';
import { CLIP } from '../model/rundown.ts';
import { rowIn } from '../model/scene.ts';
import { desk } from './desk.ts';

const asked = new Set<string>();

/** Outputs play a light copy of a transparent clip. It is made as soon as somebody selects the row. */
export function prepareSelected(): void {
  desk.subscribe(() => {
    const state = desk.get();
    const row = rowIn(state, state.selected);
    if (row?.template === CLIP) prepare(clipIn(row));
  });
}

/** The server goes on with it when nobody waits any more. */
const ORDER_MS = 1000;

function prepare(clip: Clip): void {
  const { type, path, transparent } = clip;
  if (type !== 'video' || !transparent || !isMadeForOutputs(path, true) || asked.has(fileKey(clip))) return;
  asked.add(fileKey(clip));
  const order = `${streamOf(clip)}&ndi=1&preserveAlpha=1&prepare=1`;
  slowly(() => fetch(order, { signal: AbortSignal.timeout(ORDER_MS) })).catch(() => {}); // too late for an answer
}
