import type { SwitcherCapabilities } from '../../../shared/switchers.ts';
import { type Choice, compositionsOf, cutIn, inputOf, meantBy } from './cut.ts';
import type { KeyCap } from './deck.ts';
import { keyOf, type Row } from './rundown.ts';
import type { Scene } from './scene.ts';

/** The layout that a switcher is building for a row. */
export function layoutUnderWay({ rows, desktop, switchers }: Scene, switcher: number | null): string | null {
  const isBuilding = (row: Row) => desktop?.outcomes[keyOf(row)]?.state === 'building';
  const cuts = desktop ? rows.filter(isBuilding).map(cutIn) : [];
  return cuts.find((cut) => meantBy(cut, switchers ?? [])?.id === switcher)?.choice.name ?? null;
}

interface Cutting {
  /** The server answers. */
  contact: boolean;
  capabilities: SwitcherCapabilities | null;
  choice: Choice | null;
  /** The layout that is being built. */
  building: string | null;
}

/** The key that changes what the switcher has on Program. */
export function cutKeyOf({ contact, capabilities, choice, building }: Cutting): KeyCap {
  if (!contact) return { state: 'off', says: 'No contact' };
  if (building) return { state: 'off', says: `${building} is being built` };
  if (!capabilities) return { state: 'off', says: 'The switcher does not answer' };
  if (!choice) return { state: 'off', says: 'No input chosen' };
  if (choice.kind === 'input') {
    return { state: 'on', says: `${inputOf(capabilities, choice.id)?.label ?? choice.id} to program` };
  }
  const composition = compositionsOf(capabilities).find((each) => each.choice.id === choice.id);
  return { state: 'on', says: `${composition?.name ?? 'The layout'}: takes seconds` };
}
