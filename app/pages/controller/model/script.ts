import type { Passage, StageState } from '../../../shared/stage.ts';
import { isNext } from './deck.ts';
import { keyOf, type Row } from './rundown.ts';
import { rowsInOrder, type Scene, titleIn } from './scene.ts';

/** What a presenter reads at a row; it is stored with the row, and no graphic has it. */
export const presenterText = (row: Row) => (typeof row.presenterText === 'string' ? row.presenterText : '');

/** What the rundown tells those on the stage. */
export function scriptOf(scene: Scene): Pick<StageState, 'onAir' | 'next' | 'script'> {
  const { rows, air } = scene;
  const latest = [...air.keys()].at(-1);
  const next = rows.map(keyOf).find((key) => isNext(scene, key) && !air.has(key));
  const script = rowsInOrder(rows).flatMap((row): Passage[] => {
    const text = presenterText(row).trim();
    return text ? [{ rowId: keyOf(row), title: titleIn(scene, keyOf(row)), text }] : [];
  });
  return {
    onAir: latest ? titleIn(scene, latest) : '',
    next: next ? titleIn(scene, next) : '',
    script,
  };
}
