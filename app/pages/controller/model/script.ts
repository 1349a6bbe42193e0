import type { Passage, StageState } from '../../../shared/stage.ts';
import { keyOf, type Row } from './rundown.ts';
import { rowIn, rowsInOrder, type Scene, titleIn } from './scene.ts';

/** What a presenter reads at a row; it is stored with the row, and no graphic has it. */
export const presenterText = (row: Row) => (typeof row.presenterText === 'string' ? row.presenterText : '');

/** What the rundown tells those on the stage. */
export function scriptOf(scene: Scene): Pick<StageState, 'onAir' | 'next' | 'script'> {
  const { rows, air, current, aim } = scene;
  const script = rowsInOrder(rows).flatMap((row): Passage[] => {
    const text = presenterText(row).trim();
    return text ? [{ rowId: keyOf(row), title: titleIn(scene, keyOf(row)), text }] : [];
  });
  return {
    onAir: current && air.has(current) ? titleIn(scene, current) : '',
    next: aim.next && !air.has(aim.next) && rowIn(scene, aim.next) ? titleIn(scene, aim.next) : '',
    script,
  };
}
