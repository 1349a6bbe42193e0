import { outputsOf } from './air.ts';
import { placementOf } from './command.ts';
import { keyOf, type Row } from './rundown.ts';
import type { Scene } from './scene.ts';
import { isPlaced } from './templates.ts';

/** The height of the lowest plate: graphics that stand closer to each other touch. */
const APART = 56;

/** The graphic on air that a row would be put over. */
export function coveredBy(row: Row, { templates, look, air }: Scene): string | undefined {
  const template = templates.get(row.template);
  if (!isPlaced(template)) return undefined;
  const { x, y, origin } = placementOf(row, template, look);
  const covered = [...air].find(([key, { command, outputs }]) => {
    const there = command.placement;
    const touches = there?.origin === origin && Math.max(Math.abs(there.x - x), Math.abs(there.y - y)) < APART;
    const together = outputsOf(row.renderTarget).some((output) => outputs.includes(output));
    return touches && together && key !== keyOf(row) && isPlaced(templates.get(command.template));
  });
  return covered?.[0];
}
