import type { FileFaultAnswer } from '../../../../shared/media.ts';
import { ApiError, request } from '../../../shared/api.ts';
import { addressOf } from '../../../shared/media/connections.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { forgetPictures } from '../../../shared/media/pictures.ts';
import { sleep } from '../../../shared/sleep.ts';
import { slowly } from '../../../shared/slowly.ts';
import { steady } from '../../../shared/steady.ts';
import { type Clip, clipIn, withLength } from '../../model/clip.ts';
import { keyOf, typeOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';
import { correct } from '../rundown/edits.ts';

const LOOK_AGAIN_MS = 60_000;
/** What is selected may be on air in a moment, and what was at fault may be mended. */
const URGENT_MS = 5000;
const PAUSE_MS = 500;
const FILE_PATIENCE_MS = 10_000;

const lookedAt = new Map<string, number>();

/** Keeps looking what has become of the files of the rundown's clips, one after the other. */
export async function watchFiles(): Promise<never> {
  for (;;) {
    const due = nextDue();
    if (due) await look(due);
    else await sleep(PAUSE_MS);
  }
}

/** What nobody has looked at yet comes first: a source that hangs holds up only its own files for long. */
function nextDue(): Clip | undefined {
  const { rows, selected, faults } = desk.get();
  const now = steady();
  const due = rows.flatMap((row) => {
    if (typeOf(row) !== 'clip') return [];
    const clip = clipIn(row);
    const at = lookedAt.get(fileKey(clip)) ?? Number.NEGATIVE_INFINITY;
    const isUrgent = keyOf(row) === selected || faults.has(fileKey(clip));
    return at < now - (isUrgent ? URGENT_MS : LOOK_AGAIN_MS) ? [{ clip, at }] : [];
  });
  return due.sort((one, other) => one.at - other.at)[0]?.clip;
}

type Found = Omit<FileFaultAnswer, 'success'>;
const NO_SOURCE: Found = { fault: 'Source is gone', seconds: null, changedAt: null };

/** Only a clear answer counts: a source that is slow or away may be back in time. */
async function look(clip: Clip): Promise<void> {
  const { connectionId, path } = clip;
  const address = `${addressOf(connectionId)}/fault?${new URLSearchParams({ path })}`;
  const found = await slowly(() => request<Found>(address, { timeout: FILE_PATIENCE_MS }), connectionId).catch(
    (error) => (error instanceof ApiError && error.status === 404 ? NO_SOURCE : null),
  );
  lookedAt.set(fileKey(clip), steady());
  if (!found) return;
  keepFault(fileKey(clip), found.fault);
  keepPictures(clip, found.changedAt);
  if (found.seconds && clip.type !== 'image') keepLength(fileKey(clip), found.seconds);
}

function keepFault(key: string, fault: string | null): void {
  const { faults } = desk.get();
  if (fault === (faults.get(key) ?? null)) return;
  const others = [...faults].filter(([other]) => other !== key);
  desk.set({ faults: new Map(fault ? [...others, [key, fault]] : others) });
}

const writtenAt = new Map<string, number>();

function keepPictures(clip: Clip, changedAt: number | null): void {
  if (changedAt === null) return;
  const before = writtenAt.get(fileKey(clip));
  writtenAt.set(fileKey(clip), changedAt);
  if (before !== undefined && before !== changedAt) forgetPictures(clip);
}

/** A new cut under the old name plays to its own end. What is on air stays as it was played. */
function keepLength(key: string, seconds: number): void {
  const { rows, air } = desk.get();
  for (const row of rows) {
    if (typeOf(row) !== 'clip' || fileKey(clipIn(row)) !== key || air.has(keyOf(row))) continue;
    if (clipIn(row).full !== seconds) correct(row.id, withLength(row, seconds));
  }
}
