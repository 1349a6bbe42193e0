import type { LayoutOutput, PipState, SwitcherCapabilities, SwitcherInput } from '../../../shared/switchers.ts';
import { layouts } from '../../../shared/visualLayouts.ts';
import type { KeyCap } from './deck.ts';

/** What is chosen on a switcher; nothing of it has been sent. */
export interface Choice {
  kind: 'input' | 'layout' | 'state';
  id: string;
}

/** A layout that can be chosen: one of Torva's own, or one saved on the switcher. */
export interface Composition {
  choice: Choice;
  name: string;
  state?: PipState;
  /** The sources that it takes, in the words of the form. */
  slots: { key: string; label: string }[];
}

export const inputOf = (capabilities: SwitcherCapabilities | null, id: string): SwitcherInput | undefined =>
  capabilities?.inputs.find((input) => input.id === id);

/** Equal compositions, saved on several M/Es, are one choice. */
export function compositionsOf(capabilities: SwitcherCapabilities): Composition[] {
  const own = layouts.map(
    ({ id, name }): Composition => ({
      choice: { kind: 'layout', id },
      name,
      slots: [
        { key: 'input1', label: 'First' },
        { key: 'input2', label: 'Second' },
        { key: 'background', label: 'Behind' },
      ],
    }),
  );
  if (capabilities.type !== 'tricaster') return own;
  const seen = new Set<string>();
  const saved = capabilities.pipStates.filter(({ id, layoutSignature = id }) => {
    const isNew = !seen.has(layoutSignature);
    seen.add(layoutSignature);
    return isNew;
  });
  return [...own, ...saved.map(savedOne)];
}

function savedOne(state: PipState): Composition {
  const rows = state.inputRows ?? [{ label: 'First' }, { label: 'Second' }];
  const slots = rows.map(({ label }, at) => ({ key: `input${at + 1}`, label }));
  return {
    choice: { kind: 'state', id: state.id },
    name: state.label,
    state,
    slots: [...slots, { key: 'background', label: 'Behind' }],
  };
}

/** What can stand in a slot. */
export function sourcesFor(capabilities: SwitcherCapabilities, key: string): { id: string; label: string }[] {
  if (capabilities.type === 'tricaster') return capabilities.layoutSources;
  return capabilities.layoutSources.filter((source) =>
    key === 'background' ? source.backgroundAvailable : source.boxAvailable,
  );
}

/** Where a composition can be built; nothing to choose on an ATEM. */
export function outputsFor(capabilities: SwitcherCapabilities, { choice }: Composition): LayoutOutput[] {
  if (capabilities.type !== 'tricaster') return [];
  return capabilities.layoutOutputs.filter(({ nativeGeometry }) => choice.kind === 'state' || nativeGeometry);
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
