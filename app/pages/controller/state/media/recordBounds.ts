import { RECORD_END, RECORD_START, type RecordBounds } from '../../../../shared/recordLibrary.ts';
import { streamOf } from '../../../shared/clipPicture.ts';
import { sleep } from '../../../shared/sleep.ts';
import { type Clip, clipIn, inBounds } from '../../model/clip.ts';
import { type Row, typeOf } from '../../model/rundown.ts';
import { rowIn } from '../../model/scene.ts';
import { desk } from '../desk.ts';
import { correct } from '../rundown/edits.ts';

/** The library may first have to look for an address that answers. */
const LIBRARY_PATIENCE_MS = 20_000;
const AGAIN_MS = 5000;

let followed: string | null = null;

/** Finds out which part of its file a clip of a record library is, as soon as its row is selected: a take can't wait. */
export function followBounds(): void {
  desk.subscribe(() => {
    const { selected } = desk.get();
    if (selected === followed) return;
    followed = selected;
    void learn(selected);
  });
}

async function learn(key: string | null): Promise<void> {
  for (let row = assetIn(key); row; row = assetIn(key)) {
    const bounds = await ask(clipIn(row));
    if (bounds) return keep(row, bounds);
    await sleep(AGAIN_MS);
  }
}

/** The selected row, if it plays a clip of a record library. */
function assetIn(key: string | null): Row | undefined {
  const row = followed === key ? rowIn(desk.get(), key) : undefined;
  return row && typeOf(row) === 'clip' && clipIn(row).recordStart !== undefined ? row : undefined;
}

/** Not in line with pictures and lengths. */
async function ask(clip: Clip): Promise<RecordBounds | null> {
  const signal = AbortSignal.timeout(LIBRARY_PATIENCE_MS);
  const answer = await fetch(streamOf(clip), { method: 'HEAD', cache: 'no-store', signal }).catch(() => null);
  if (!answer?.ok) return null;
  const [start, end] = [RECORD_START, RECORD_END].map((name) => answer.headers.get(name));
  return { start: Number(start), end: end ? Number(end) : null };
}

function keep({ id }: Row, bounds: RecordBounds): void {
  const row = rowIn(desk.get(), String(id));
  const patch = row ? inBounds(row, bounds) : {};
  if (Object.keys(patch).length) correct(id, patch);
}
