import { streamOf } from '../../shared/clipPicture.ts';
import { slowly } from '../../shared/slowly.ts';
import { steady } from '../../shared/steady.ts';
import { type Clip, clipIn, fileKey } from '../model/clip.ts';
import { CLIP, keyOf } from '../model/rundown.ts';
import { desk } from './desk.ts';

const LOOK_AGAIN_MS = 60_000;
/** What is selected may be on air in a moment. */
const SELECTED_MS = 5000;
const PAUSE_MS = 500;
const PATIENCE_MS = 10_000;

const lookedAt = new Map<string, number>();

/** Keeps looking whether the files of the rundown's clips are still there, one after the other. */
export async function watchFiles(): Promise<never> {
  for (;;) {
    const due = nextDue();
    if (due) await look(due);
    else await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}

function nextDue(): Clip | undefined {
  const { rows, selected } = desk.get();
  const now = steady();
  const row = rows.find((each) => {
    if (each.template !== CLIP) return false;
    const rest = keyOf(each) === selected ? SELECTED_MS : LOOK_AGAIN_MS;
    return (lookedAt.get(fileKey(clipIn(each))) ?? Number.NEGATIVE_INFINITY) < now - rest;
  });
  return row && clipIn(row);
}

/** Only a clear answer counts: a source that is slow or away may be back in time. */
async function look(clip: Clip): Promise<void> {
  const key = fileKey(clip);
  const status = await slowly(async () => {
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const { status } = await fetch(streamOf(clip), { method: 'HEAD', cache: 'no-store', signal });
    return status;
  }, clip.connectionId).catch(() => 0);
  lookedAt.set(key, steady());
  const { lost } = desk.get();
  const isLost = status === 404 || (lost.has(key) && status !== 200);
  if (isLost === lost.has(key)) return;
  const others = [...lost].filter((other) => other !== key);
  desk.set({ lost: new Set(isLost ? [...others, key] : others) });
}
