import { isMadeForOutputs } from '../../../shared/outputForm.ts';
import type { AirTrouble } from '../../../shared/protocol.ts';
import { streamOf } from '../../shared/clipPicture.ts';
import { slowly } from '../../shared/slowly.ts';
import { type Clip, clipIn, fileKey } from '../model/clip.ts';
import { CLIP } from '../model/rundown.ts';
import { rowIn, titleIn } from '../model/scene.ts';
import { onTrouble } from './air.ts';
import { desk, note } from './desk.ts';
import { play } from './playout.ts';

const asked = new Set<string>();

/** Outputs play a light copy of a transparent clip. It is made as soon as somebody selects the row. */
export function prepareSelected(): void {
  desk.subscribe(() => {
    const state = desk.get();
    const row = rowIn(state, state.selected);
    if (row?.template !== CLIP) return;
    const clip = clipIn(row);
    if (!hasCopy(clip) || asked.has(fileKey(clip))) return;
    asked.add(fileKey(clip));
    void prepare(clip);
  });
}

const hasCopy = ({ type, path, transparent }: Clip) => type === 'video' && transparent && isMadeForOutputs(path, true);

/** The server goes on with it when nobody waits any more. */
const ORDER_MS = 1000;

/** Whether the copy is ready; null while it is being made. */
const prepare = (clip: Clip): Promise<boolean | null> =>
  slowly(
    () => fetch(`${streamOf(clip)}&ndi=1&preserveAlpha=1&prepare=1`, { signal: AbortSignal.timeout(ORDER_MS) }),
    clip.connectionId,
  ).then(
    ({ ok }) => ok,
    () => null,
  );

/** The row that comes on air as soon as its copy is ready. */
let awaited: string | null = null;

export function forgetAwaited(): void {
  awaited = null;
}

/** Clips that were late before: these have another reason. */
const late = new Set<string>();

/** A transparent clip that was not ready in time comes as soon as it is, unless another one is played meanwhile. */
export async function onLate(trouble: AirTrouble): Promise<void> {
  const { row: key } = trouble;
  const row = rowIn(desk.get(), key);
  const clip = row && clipIn(row);
  if (!clip || !hasCopy(clip) || !desk.get().inHand || late.has(fileKey(clip))) return onTrouble(trouble);
  late.add(fileKey(clip));
  awaited = key;
  const text = `${titleIn(desk.get(), key)} is still being made ready. It comes as soon as it is.`;
  note(text, { label: 'Don’t wait', run: forgetAwaited });
  const isWanted = () => awaited === key && rowIn(desk.get(), key) !== undefined;
  let isReady: boolean | null = null;
  while (isWanted() && isReady === null) isReady = await prepare(clip);
  if (!isWanted()) return;
  forgetAwaited();
  if (isReady) play(key);
  else onTrouble(trouble);
}
