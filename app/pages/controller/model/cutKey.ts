import type { SwitcherCapabilities } from '../../../shared/switchers.ts';
import { type Choice, compositionsOf, cutIn, inputOf, isSame, meantBy } from './cut.ts';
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
  /** The switcher is there, but refuses its user and password. */
  isRefused: boolean;
  choice: Choice | null;
  /** Why what was chosen holds no more. */
  lost: string;
  /** The layout that is being built: another one has to wait, inputs don't. */
  building: string | null;
}

/** The key that changes what the switcher has on Program. */
export function cutKeyOf({ contact, capabilities, isRefused, choice, lost, building }: Cutting): KeyCap {
  if (!contact) return { state: 'off', says: 'No contact' };
  if (isRefused) return { state: 'off', says: 'It refuses user and password' };
  if (!capabilities) return { state: 'off', says: 'The switcher does not answer' };
  if (!choice) return { state: 'off', says: lost || 'No input chosen' };
  const input = choice.kind === 'input' && inputOf(capabilities, choice.id);
  if (input) return { state: 'on', says: `${input.label} to program` };
  if (choice.kind !== 'input' && building) return { state: 'off', says: `${building} is being built` };
  const composition = compositionsOf(capabilities).find((each) => isSame(each.choice, choice));
  if (composition) return { state: 'on', says: `${composition.name}: takes seconds` };
  return { state: 'off', says: 'The switcher has it no more' };
}
