import type { Row } from '../../model/rundown.ts';
import { rowIn } from '../../model/scene.ts';
import { desk } from '../desk.ts';
import { idNow } from './deletion.ts';
import { change } from './rows.ts';
import { remember, stepping } from './undo.ts';

/** How rows follow each other, and which of them share a timeline. */
const arrangementOf = (rows: readonly Row[]) => rows.map(({ id, bucketId }) => `${id} ${bucketId}`).join();

/** Does something that moves or groups rows, so that it can be taken back. */
export const arrange = (work: (turn: number | null) => Promise<unknown>): Promise<void> =>
  stepping(() => rememberBefore(work));

async function rememberBefore(work: (turn: number | null) => Promise<unknown>): Promise<void> {
  const { rows: before, turn } = desk.get();
  await work(turn);
  const { rows, turn: now } = desk.get();
  if (now === turn && arrangementOf(rows) !== arrangementOf(before)) {
    remember({ takeBack: () => rearrange(before, turn) });
  }
}

async function rearrange(before: readonly Row[], turn: number | null): Promise<boolean> {
  const ask = (path: string, body: object) => change('The rows did not go back', path, body, turn);
  for (const { id: oldId, bucketId, startOffset = 0, bucketName, bucketDuration } of before) {
    const id = idNow(oldId);
    const group = rowIn(desk.get(), String(id))?.bucketId;
    if (group === undefined || group === bucketId) continue;
    const answer = bucketId
      ? await ask('update', { id, bucketId, startOffset, bucketName, bucketDuration })
      : await ask('uncouple', { bucketId: group, itemIds: [id] });
    if (!answer) return false;
  }
  return Boolean(await ask('reorder', { order: before.map(({ id }) => idNow(id)) }));
}
