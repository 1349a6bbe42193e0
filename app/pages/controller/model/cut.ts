import { asText, recordOf } from '../../../shared/looseValues.ts';
import { INFO_TEMPLATE, type SwitcherRow } from '../../../shared/rundown.ts';
import type { PipState, SwitcherCapabilities, SwitcherInput } from '../../../shared/switchers.ts';
import { type LayoutRequest, layouts, type PipStateRequest } from '../../../shared/visualLayouts.ts';
import type { Row } from './rundown.ts';

/** What is chosen on a switcher; nothing of it has been sent. */
export type Choice = Omit<SwitcherRow['choice'], 'name'>;

/** All that a switcher is asked for, and of which one: rows keep it. */
export type Cut = Omit<SwitcherRow, 'action'>;

const KINDS: readonly unknown[] = ['input', 'layout', 'state'] satisfies Choice['kind'][];

/** What a row cuts. Somebody else may have written it. */
export function cutIn(row: Row): Cut {
  const [switcher, choice] = [recordOf(row.switcher), recordOf(row.choice)];
  const kind = KINDS.includes(choice.kind) ? (choice.kind as Choice['kind']) : 'input';
  const sources = Object.entries(recordOf(row.sources)).map(([slot, source]) => {
    const { id, label } = recordOf(source);
    return [slot, { id: asText(id), label: asText(label) }];
  });
  return {
    switcher: { id: Number(switcher.id), name: asText(switcher.name) },
    destination: row.destination === 'preview' ? 'preview' : 'program',
    choice: { kind, id: asText(choice.id), name: asText(choice.name) || asText(choice.id) },
    sources: Object.fromEntries(sources),
    output: asText(row.output),
  };
}

/** What a row of the rundown keeps of a cut. */
export const rowOfCut = (cut: Cut) => ({
  template: INFO_TEMPLATE,
  fields: '',
  duration: 0,
  ...({ action: 'switcher', ...cut } satisfies SwitcherRow),
});

/** The switcher that is meant: an id is another's in another account, or since the old one was deleted. */
export const meantBy = <Known extends Cut['switcher']>({ switcher: { id, name } }: Cut, all: readonly Known[]) =>
  all.find((each) => each.id === id && each.name === name) ?? all.find((each) => each.name === name);

/** The whole effect, as its key says it. */
export const effectOf = ({ choice, destination }: Cut) => `${choice.name} to ${destination}`;

/** The sources in the boxes of a layout. */
export const sourcesIn = ({ sources: { background: _, ...boxes } }: Cut) =>
  Object.values(boxes)
    .map(({ label }) => label)
    .join(', ');

/** What the switcher is asked for a layout. */
export function layoutOf({ choice, destination, sources, output }: Cut): LayoutRequest | PipStateRequest {
  const part = (name: 'id' | 'label') =>
    Object.fromEntries(Object.entries(sources).map(([slot, source]) => [slot, source[name]]));
  const { background = '', ...boxes } = part('id');
  const common = { destination, background, sourceLabels: part('label'), ...(output && { output }) };
  if (choice.kind === 'state') return { ...common, pipState: choice.id, sources: boxes };
  const { input1 = '', input2 = '' } = boxes;
  return { ...common, layout: choice.id, sources: { input1, input2 } };
}

/** A layout that can be chosen: one of Torva's own, or one saved on the switcher. */
export interface Composition {
  choice: Choice;
  name: string;
  state?: PipState;
  /** The sources that it takes, in the words of the form. */
  slots: { key: string; label: string }[];
}

export const isSame = (one: Choice, other: Choice | null) => one.kind === other?.kind && one.id === other.id;

export const inputOf = (capabilities: SwitcherCapabilities | null, id: string): SwitcherInput | undefined =>
  capabilities?.inputs.find((input) => input.id === id);

/** Equal compositions, saved on several M/Es, are one choice; the M/E tells different ones of the same name apart. */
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
  const all = [...own, ...saved.map(savedOne)];
  const isAlone = (name: string) => all.filter((each) => each.name === name).length === 1;
  return all.map((each) =>
    !each.state || isAlone(each.name) ? each : { ...each, name: `${each.state.output.toUpperCase()} · ${each.name}` },
  );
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

/** A source for each slot of a composition: the one that was chosen, where it fits. */
export function fillSlots(
  capabilities: SwitcherCapabilities,
  { slots }: Composition,
  chosen: Readonly<Record<string, { id: string }>>,
): Cut['sources'] {
  const filled = slots.map(({ key }, at) => {
    const offered = sourcesFor(capabilities, key);
    const wanted = chosen[key]?.id || capabilities.inputs[at]?.id;
    const { id = '', label = '' } = offered.find((source) => source.id === wanted) ?? offered[0] ?? {};
    return [key, { id, label }];
  });
  return Object.fromEntries(filled);
}

/** The same on another switcher, as far as it has something of that name. What it lacks has to be chosen anew. */
export function sameOn(capabilities: SwitcherCapabilities, cut: Cut): Pick<Cut, 'choice' | 'sources' | 'output'> {
  const { kind, name } = cut.choice;
  if (kind === 'input') {
    const input = capabilities.inputs.find(({ label }) => label === name);
    return { choice: { kind, name, id: input?.id ?? '' }, sources: {}, output: '' };
  }
  const composition = compositionsOf(capabilities).find((each) => each.name === name);
  if (!composition) return { choice: { kind, name, id: '' }, sources: cut.sources, output: '' };
  const named = composition.slots.map(({ key }) => {
    const source = sourcesFor(capabilities, key).find(({ label }) => label === cut.sources[key]?.label);
    return [key, { id: source?.id ?? '' }];
  });
  const sources = fillSlots(capabilities, composition, Object.fromEntries(named));
  return { choice: { ...composition.choice, name }, sources, output: '' };
}

/** Where a composition can be built, first where it is when nobody says it; nothing to choose on an ATEM. */
export function outputsFor(
  capabilities: SwitcherCapabilities,
  { state }: Composition,
): { id: string; label: string }[] {
  if (capabilities.type !== 'tricaster') return [];
  const outputs = capabilities.layoutOutputs.filter(({ nativeGeometry }) => state || nativeGeometry);
  return outputs.length > 0 ? [{ id: '', label: state ? 'Its own M/E' : 'Any free M/E' }, ...outputs] : [];
}
