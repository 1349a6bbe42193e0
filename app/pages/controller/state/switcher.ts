import type { Destination, LayoutAnswer, SwitcherCapabilities } from '../../../shared/switchers.ts';
import { get, post, request, wordsOf } from '../../shared/api.ts';
import { createStore } from '../../shared/store.ts';
import { type Choice, compositionsOf, cutKeyOf, sourcesFor } from '../model/cut.ts';
import { addressOf, type Connection, connections, readConnections } from './connections.ts';
import { desk } from './desk.ts';

export interface Switcher {
  /** The one that keys and tiles work on. */
  current: number | null;
  /** What it offers; null while it doesn't answer. */
  capabilities: SwitcherCapabilities | null;
  /** Why it doesn't. */
  away: string;
  choice: Choice | null;
  /** Sources of the chosen layout by their slot, and the output that it is built on. */
  sources: Readonly<Record<string, string>>;
  output: string;
  building: string | null;
  /** How the last command ended. */
  says: { text: string; problem: boolean } | null;
}

const CLOSED = { capabilities: null, away: '', choice: null, sources: {}, output: '', says: null };
/** Building a layout takes seconds, and the switcher may be busy with another. */
const SLOW_MS = 120_000;

export const switcher = createStore<Switcher>({ current: null, building: null, ...CLOSED });

/** A page that is loaded again must not cut another switcher than before. */
const OPENED = 'torva-switcher';

/** An ATEM always has inputs; a TriCaster may be there for its clips alone. */
export const isSwitcher = ({ sourceType, showOnSwitcher }: Connection) =>
  sourceType === 'blackmagic_atem' || (sourceType === 'tricaster' && showOnSwitcher);

export async function loadSwitchers(): Promise<void> {
  await readConnections().catch(() => {}); // strangers have none
  const all = connections.get().list.filter(isSwitcher);
  const { current } = switcher.get();
  if (all.some(({ id }) => id === current)) return;
  const opened = all.find(({ id }) => String(id) === sessionStorage.getItem(OPENED)) ?? all[0];
  if (opened) await openSwitcher(opened.id);
  else switcher.set({ current: null, ...CLOSED });
}

export async function openSwitcher(id: number): Promise<void> {
  sessionStorage.setItem(OPENED, String(id));
  switcher.set({ current: id, ...CLOSED });
  await readSwitcher();
}

/** Asks the switcher what it has; a choice that is still there stays. */
export async function readSwitcher(): Promise<void> {
  const { current } = switcher.get();
  if (current === null) return;
  try {
    const { capabilities } = await get<{ capabilities: SwitcherCapabilities }>(
      `${addressOf(current)}/switcher-capabilities`,
    );
    if (switcher.get().current !== current) return;
    const answers = capabilities.discovered;
    switcher.set(
      answers ? { capabilities, away: '' } : { capabilities: null, away: 'It tells nothing about its inputs' },
    );
  } catch (error) {
    if (switcher.get().current === current) switcher.set({ capabilities: null, away: wordsOf(error) });
  }
}

export function choose(choice: Choice): void {
  const { capabilities, sources } = switcher.get();
  const composition = capabilities && compositionsOf(capabilities).find((each) => each.choice.id === choice.id);
  const filled = (composition?.slots ?? []).map(({ key }, at) => {
    const offered = sourcesFor(capabilities!, key);
    const input = capabilities!.inputs[at]?.id;
    const known = offered.find(({ id }) => id === (sources[key] || input)) ?? offered[0];
    return [key, known?.id ?? ''];
  });
  switcher.set({ choice, sources: { ...sources, ...Object.fromEntries(filled) }, output: '', says: null });
}

export const toPreview = () => send('preview');

/** The key of the bottom row: it changes what is on Program. */
export function cut(): void {
  if (cutKeyOf({ ...switcher.get(), contact: desk.get().contact }).state !== 'off') void send('program');
}

/** The last problem stands at the foot, for whoever looks elsewhere, until a command works. */
let problemAtFoot = '';

function tell(text: string, problem = false): void {
  switcher.set({ says: { text, problem } });
  if (problem) desk.set({ notice: { text, problem } });
  else if (desk.get().notice?.text === problemAtFoot) desk.set({ notice: null });
  problemAtFoot = problem ? text : '';
}

async function send(destination: Destination): Promise<void> {
  const { current, choice, capabilities, building } = switcher.get();
  if (!choice || !capabilities || building) return;
  try {
    if (choice.kind === 'input') {
      await post(`${addressOf(current!)}/switcher-route`, { inputId: choice.id, destination });
      tell(destination === 'program' ? 'It was cut to program' : 'It is on preview');
    } else {
      const { warning } = await build(choice, destination);
      tell(warning ?? (destination === 'program' ? 'It is on program' : 'It is on preview'), Boolean(warning));
    }
  } catch (error) {
    tell(wordsOf(error), true);
  } finally {
    switcher.set({ building: null });
  }
  if (capabilities.type === 'blackmagic_atem') await readSwitcher();
}

function build({ kind, id }: Choice, destination: Destination): Promise<LayoutAnswer> {
  const { current, capabilities, sources: chosen, output } = switcher.get();
  const { name, slots } = compositionsOf(capabilities!).find((each) => each.choice.id === id)!;
  switcher.set({ building: name, says: null });
  const { background, ...sources } = Object.fromEntries(slots.map(({ key }) => [key, chosen[key] ?? '']));
  const sourceLabels = Object.fromEntries(
    slots.map(({ key }) => [
      key,
      sourcesFor(capabilities!, key).find((source) => source.id === chosen[key])?.label ?? '',
    ]),
  );
  const layout = {
    [kind === 'state' ? 'pipState' : 'layout']: id,
    destination,
    sources,
    background,
    sourceLabels,
    ...(output && { output }),
  };
  return request(`${addressOf(current!)}/visual-layout`, { body: { layout }, timeout: SLOW_MS });
}
