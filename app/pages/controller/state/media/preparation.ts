import type { AirTrouble } from '../../../../shared/protocol.ts';
import { streamOf } from '../../../shared/clipPicture.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { note, unsay } from '../../../shared/notices.ts';
import { sleep } from '../../../shared/sleep.ts';
import { slowly } from '../../../shared/slowly.ts';
import { createStore } from '../../../shared/store.ts';
import { type Clip, clipIn } from '../../model/clip.ts';
import { typeOf } from '../../model/rundown.ts';
import { rowIn, titleIn } from '../../model/scene.ts';
import { onTrouble } from '../air/air.ts';
import { play } from '../air/playout.ts';
import { obeys } from '../air/remote.ts';
import { desk } from '../desk.ts';

/** Transparent clips, by `fileKey`, of which outputs get a light copy that is still being made. */
export const preparation = createStore<{ making: ReadonlySet<string> }>({ making: new Set() });

const followed = new Set<string>();

/** The copy is made as soon as somebody selects the row. */
export function prepareSelected(): void {
  desk.subscribe(() => {
    const clip = selectedClip();
    if (!clip || !hasCopy(clip) || followed.has(fileKey(clip))) return;
    followed.add(fileKey(clip));
    const isSelected = () => fileKey(selectedClip() ?? { connectionId: 0, path: '' }) === fileKey(clip);
    // Whoever selects it again sees how it stands by then.
    void whenReady(clip, isSelected).then((isReady) => isReady === null && followed.delete(fileKey(clip)));
  });
}

function selectedClip(): Clip | undefined {
  const row = rowIn(desk.get(), desk.get().selected);
  return row && typeOf(row) === 'clip' ? clipIn(row) : undefined;
}

const hasCopy = ({ type, transparent }: Clip) => type === 'video' && transparent;

const PAUSE_MS = 1000;

/** Whether there is a copy in the end; null when nobody waits for it any more. */
async function whenReady(clip: Clip, isWanted: () => boolean): Promise<boolean | null> {
  let isReady = await prepare(clip);
  while (isReady === null && isWanted()) {
    tell(clip, true);
    await sleep(PAUSE_MS);
    isReady = await prepare(clip);
  }
  tell(clip, false);
  return isReady;
}

function tell(clip: Clip, isBeingMade: boolean): void {
  const { making } = preparation.get();
  if (making.has(fileKey(clip)) === isBeingMade) return;
  const others = [...making].filter((key) => key !== fileKey(clip));
  preparation.set({ making: new Set(isBeingMade ? [...others, fileKey(clip)] : others) });
}

/** The server goes on with it when nobody waits any more. */
const ORDER_MS = 1000;

/** Orders the copy and tells whether it is ready; null while it is being made. */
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
  if (awaited === key) return; // on the other output it was late, too
  const row = rowIn(desk.get(), key);
  const clip = row && clipIn(row);
  if (!clip || !hasCopy(clip) || late.has(fileKey(clip))) return onTrouble(trouble);
  late.add(fileKey(clip));
  // Of several controllers one plays it.
  if (!(await obeys())) {
    late.delete(fileKey(clip));
    return onTrouble(trouble);
  }
  awaited = key;
  const text = `${titleIn(desk.get(), key)} is still being made ready. It comes as soon as it is.`;
  note(text, { label: 'Don’t wait', run: forgetAwaited });
  const isWanted = () => awaited === key && rowIn(desk.get(), key) !== undefined;
  const isReady = await whenReady(clip, isWanted);
  unsay(text);
  if (!isWanted()) return;
  forgetAwaited();
  if (isReady) play(key);
  else onTrouble(trouble);
}
