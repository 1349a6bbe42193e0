import type { FileFaultAnswer } from '../../../../shared/media.ts';
import { CLIP_TEMPLATE } from '../../../../shared/rundown.ts';
import { ApiError, request } from '../../../shared/api.ts';
import { addressOf } from '../../../shared/media/connections.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { slowly } from '../../../shared/slowly.ts';
import { steady } from '../../../shared/steady.ts';
import { type Clip, clipIn } from '../../model/clip.ts';
import { keyOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';

const LOOK_AGAIN_MS = 60_000;
/** What is selected may be on air in a moment, and what was at fault may be mended. */
const URGENT_MS = 5000;
const PAUSE_MS = 500;
const PATIENCE_MS = 10_000;

const lookedAt = new Map<string, number>();

/** Keeps looking whether the files of the rundown's clips are still there and can be played, one after the other. */
export async function watchFiles(): Promise<never> {
  for (;;) {
    const due = nextDue();
    if (due) await look(due);
    else await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}

/** What nobody has looked at yet comes first: a source that hangs holds up only its own files for long. */
function nextDue(): Clip | undefined {
  const { rows, selected, faults } = desk.get();
  const now = steady();
  const due = rows.flatMap((row) => {
    if (row.template !== CLIP_TEMPLATE) return [];
    const clip = clipIn(row);
    const at = lookedAt.get(fileKey(clip)) ?? Number.NEGATIVE_INFINITY;
    const isUrgent = keyOf(row) === selected || faults.has(fileKey(clip));
    return at < now - (isUrgent ? URGENT_MS : LOOK_AGAIN_MS) ? [{ clip, at }] : [];
  });
  return due.sort((one, other) => one.at - other.at)[0]?.clip;
}

/** Only a clear answer counts: a source that is slow or away may be back in time. */
async function look(clip: Clip): Promise<void> {
  const key = fileKey(clip);
  const { connectionId, path } = clip;
  const address = `${addressOf(connectionId)}/fault?${new URLSearchParams({ path })}`;
  const fault = await slowly(() => request<FileFaultAnswer>(address, { timeout: PATIENCE_MS }), connectionId).then(
    (answer) => answer.fault,
    (error) => (error instanceof ApiError && error.status === 404 ? 'Source is gone' : undefined),
  );
  lookedAt.set(key, steady());
  const { faults } = desk.get();
  if (fault === undefined || fault === (faults.get(key) ?? null)) return;
  const others = [...faults].filter(([other]) => other !== key);
  desk.set({ faults: new Map(fault ? [...others, [key, fault]] : others) });
}
