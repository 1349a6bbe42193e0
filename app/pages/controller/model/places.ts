import type { Placement } from '../../../shared/graphicPage.ts';
import { type Air, type OnAir, type Output, outputsOf } from './air.ts';
import { placementOf } from './command.ts';
import { keyOf, type Row } from './rundown.ts';
import type { Scene } from './scene.ts';
import { isPlaced } from './templates.ts';

/** A graphic that goes out, and where. */
export interface Leaving {
  key: string;
  outputs: readonly Output[];
}

type Around = Pick<Scene, 'air' | 'templates' | 'look'>;

/** What stands in the same place as a row, on the outputs that the row goes to: it has to make room. */
export function inPlaceOf(row: Row, { air, templates, look }: Around): Leaving[] {
  const template = templates.get(row.template);
  const place = isPlaced(template) ? placementOf(row, template, look) : null;
  const placeOf = ({ command }: OnAir) => (isPlaced(templates.get(command.template)) ? command.placement : null);
  return neighboursOf(row, air).filter(({ item }) => isSame(place, placeOf(item)));
}

/** What a graphic that fills the frame lies over. */
export function beneath(row: Row, { air, templates }: Around): Leaving[] {
  if (isPlaced(templates.get(row.template))) return [];
  return neighboursOf(row, air).filter(({ item }) => isPlaced(templates.get(item.command.template)));
}

/** Everything on the outputs that a row goes to. */
export function neighboursOf(row: Row, air: Air) {
  return [...air].flatMap(([key, item]) => {
    const outputs = item.outputs.filter((output) => outputsOf(row.renderTarget).includes(output));
    return key !== keyOf(row) && outputs.length ? [{ key, outputs, item }] : [];
  });
}

/** The height of the lowest plate: graphics that stand closer to each other touch. */
const APART = 56;

/** Null is the whole frame. */
function isSame(one: Placement | null, other: Placement | null | undefined): boolean {
  if (!one || !other) return one === other;
  return one.origin === other.origin && Math.max(Math.abs(one.x - other.x), Math.abs(one.y - other.y)) < APART;
}
