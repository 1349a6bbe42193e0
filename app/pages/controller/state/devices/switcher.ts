import type { Destination, SwitcherCapabilities } from '../../../../shared/switchers.ts';
import { request, wordsOf } from '../../../shared/api.ts';
import {
  addressOf,
  type Connection,
  connections,
  isSwitcher,
  readConnections,
} from '../../../shared/media/connections.ts';
import { say, unsay } from '../../../shared/notices.ts';
import { createStore } from '../../../shared/store.ts';
import { type Choice, type Cut, compositionsOf, fillSlots, inputOf, isSame } from '../../model/cut.ts';
import { cutKeyOf, layoutUnderWay } from '../../model/cutKey.ts';
import { sendCut } from '../air/cuts.ts';
import { answer } from '../answers.ts';
import { desk } from '../desk.ts';
import { socket } from '../events.ts';

export interface Offered {
  /** Null while the switcher tells nothing. */
  capabilities: SwitcherCapabilities | null;
  /** Why it doesn't. */
  away: string;
  /** It is there, but refuses its user and password. */
  isRefused: boolean;
}

export interface Switcher extends Offered {
  /** The one that keys and tiles work on. */
  current: number | null;
  choice: Choice | null;
  /** Why what was chosen holds no more. */
  lost: string;
  /** Sources of the chosen layout by their slot, and the output that it is built on. */
  sources: Cut['sources'];
  output: string;
  /** The layouts that this tab has asked for, by their switcher. */
  building: Readonly<Record<number, string>>;
  /** How the last command ended. */
  says: { text: string; problem: boolean } | null;
}

/** Until it has been asked. */
export const UNKNOWN: Offered = { capabilities: null, away: '', isRefused: false };
const CLOSED = { ...UNKNOWN, choice: null, lost: '', sources: {}, output: '', says: null };
export const switcher = createStore<Switcher>({ current: null, building: {}, ...CLOSED });

/** A page that is loaded again must not cut another switcher than before. */
const OPENED = 'torva-switcher';

/** Asks anew what there is: a TriCaster tells nobody when its inputs get other names. */
export async function loadSwitchers(): Promise<void> {
  await readConnections().catch(() => {}); // strangers have none
  askAnew();
}

/** At another address is another switcher, whose inputs have the same ids. */
let device = '';
const deviceOf = (connection?: Connection) =>
  connection ? `${connection.id} ${connection.sourceType} ${connection.url}` : '';

/** Finds the switcher that F8 cuts, and lets go of what was chosen on one that is no longer there. */
export function followConnections(): void {
  socket.on('libraryChanged', ({ action }) => action === 'connection' && void readConnections().catch(() => {}));
  connections.subscribe(() => {
    const all = connections.get().list.filter(isSwitcher);
    const { current, choice } = switcher.get();
    const same = all.find(({ id }) => id === current);
    const opened = same ?? all.find(({ id }) => String(id) === sessionStorage.getItem(OPENED)) ?? all[0];
    if (deviceOf(opened) === device) return;
    open(opened, choice ? `The switcher ${same ? 'has another address' : 'is gone'}` : '');
  });
}

export const openSwitcher = (id: number) => open(connections.get().list.find((each) => each.id === id));

function open(connection: Connection | undefined, lost = ''): void {
  device = deviceOf(connection);
  if (connection) sessionStorage.setItem(OPENED, String(connection.id));
  switcher.set({ current: connection?.id ?? null, ...CLOSED, lost });
  askAnew();
}

let leave = () => {};

/** Asks the open switcher what it has; a choice that is still there stays. */
function askAnew(): void {
  leave();
  const { current } = switcher.get();
  leave = current === null ? () => {} : followSwitcher(current, take);
}

/** What is known of the open switcher stays until it has told all of it again. */
function take(offered: Offered): void {
  const isLess = offered.capabilities && !isAllTold(offered.capabilities) && isAllTold(switcher.get().capabilities);
  if (!isLess) switcher.set(offered);
}

/** One that is away may be back; and an ATEM tells what somebody else has cut, but only when it is asked. */
const ASK_AGAIN_MS = 2000;

/** Tells what a switcher offers: one that is away is asked until it is back. Gives what ends it. */
export function followSwitcher(id: number, tell: (offered: Offered) => void): () => void {
  const end = new AbortController();
  const ask = async () => {
    const offered = await readSwitcher(id, end.signal);
    if (end.signal.aborted) return;
    tell(offered);
    if (!isAllTold(offered.capabilities)) setTimeout(ask, ASK_AGAIN_MS);
  };
  void ask();
  return () => end.abort();
}

/** A TriCaster that has told everything tells nothing new. */
const isAllTold = (capabilities: SwitcherCapabilities | null) =>
  capabilities?.type === 'tricaster' && !capabilities.isWaitedFor;

async function readSwitcher(id: number, signal: AbortSignal): Promise<Offered> {
  try {
    const { capabilities } = await request<{ capabilities: SwitcherCapabilities }>(
      `${addressOf(id)}/switcher-capabilities`,
      { signal },
    );
    if (capabilities.discovered) return { ...UNKNOWN, capabilities };
    if (capabilities.refusal === 401)
      return { ...UNKNOWN, away: 'Enter them under Set up, Connections.', isRefused: true };
    return { ...UNKNOWN, away: 'It tells nothing about its inputs' };
  } catch (error) {
    return { ...UNKNOWN, away: wordsOf(error) };
  }
}

export function choose(choice: Choice): void {
  const { capabilities, sources } = switcher.get();
  const composition = capabilities && compositionsOf(capabilities).find((each) => isSame(each.choice, choice));
  const filled = composition ? fillSlots(capabilities, composition, sources) : {};
  switcher.set({ choice, sources: { ...sources, ...filled }, output: '', says: null });
}

/** The layout that the open switcher is building, for this tab or for a row. */
function buildingNow(): string | null {
  const { current, building } = switcher.get();
  return building[current ?? 0] ?? layoutUnderWay(desk.get(), current);
}

export function useBuilding(): string | null {
  switcher.use(buildingNow);
  return desk.use(buildingNow);
}

export const toPreview = () => send('preview');

/** The key of the bottom row: it changes what is on Program. */
export function cut(): void {
  const building = buildingNow();
  const { state, says } = cutKeyOf({ ...switcher.get(), building, contact: desk.get().contact });
  if (state === 'off') answer(says);
  else void send('program');
}

/** The last problem stands at the foot, for whoever looks elsewhere, until a command works. */
let problemAtFoot = '';
/** Commands of this tab, by their number. */
let commands = 0;
let withProblem = 0;
/** The last one for each bus of each switcher. */
const newest = new Map<string, number>();

function tell({ id, name }: Cut['switcher'], command: number, outcome: string, problem = false): void {
  if (command < withProblem) return; // how an older one ended hides no problem of a newer one
  withProblem = problem ? command : 0;
  const isOpen = switcher.get().current === id;
  const text = isOpen ? outcome : `${name}: ${outcome}`;
  if (isOpen) switcher.set({ says: { text, problem } });
  if (problem) say({ text, problem });
  else {
    unsay(problemAtFoot);
    answer(text);
  }
  problemAtFoot = problem ? text : '';
}

/** What is chosen, with all that the switcher and a row need. */
export function chosenCut(destination: Destination): Cut | null {
  const { current, capabilities, choice, sources: chosen, output } = switcher.get();
  const connection = connections.get().list.find(({ id }) => id === current);
  if (!choice || !capabilities || !connection) return null;
  const { id, name } = connection;
  const composition = compositionsOf(capabilities).find((each) => isSame(each.choice, choice));
  const slots = (composition?.slots ?? []).map(({ key }) => [key, chosen[key] ?? { id: '', label: '' }]);
  return {
    switcher: { id, name },
    destination,
    output,
    choice: { ...choice, name: composition?.name ?? inputOf(capabilities, choice.id)?.label ?? choice.id },
    sources: Object.fromEntries(slots),
  };
}

async function send(destination: Destination): Promise<void> {
  const cut = chosenCut(destination);
  if (!cut) return;
  if (cut.choice.kind === 'input') await carryOut(cut);
  else if (!buildingNow()) await build(cut);
}

async function build(cut: Cut): Promise<void> {
  const { id } = cut.switcher;
  switcher.set({ building: { ...switcher.get().building, [id]: cut.choice.name }, says: null });
  await carryOut(cut);
  const { [id]: _, ...others } = switcher.get().building;
  switcher.set({ building: others });
}

async function carryOut(cut: Cut): Promise<void> {
  const { choice, destination, switcher: device } = cut;
  const bus = `${device.id} ${destination}`;
  commands += 1;
  const command = commands;
  newest.set(bus, command);
  try {
    const { warning, overtaken } = await sendCut(device.id, cut);
    if (newest.get(bus) !== command) return; // that one tells what is there in the end
    const done =
      choice.kind === 'input' && destination === 'program' ? 'It was cut to program' : `It is on ${destination}`;
    const outcome = overtaken ? `Something newer was asked for on ${destination}` : (warning ?? done);
    tell(device, command, outcome, Boolean(warning));
  } catch (error) {
    tell(device, command, `${choice.name}: ${wordsOf(error)}`, true);
  }
  if (switcher.get().capabilities?.type === 'blackmagic_atem') askAnew();
}
