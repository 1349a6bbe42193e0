import { createStore } from '../shared/store.ts';
import { freeName, type Kind, mayBecome, newThing, placed, type Thing, turned } from './plan.ts';

type Things = readonly Thing[];

interface Planner {
  things: Things;
  selected: number | null;
  /** What undo and redo go back and forth between. */
  before: readonly Things[];
  after: readonly Things[];
  /** What the last change belonged to; more of the same is one step. */
  step: string;
  /** What needs to be known now. */
  note: string;
}

export const planner = createStore<Planner>({
  things: [],
  selected: null,
  before: [],
  after: [],
  step: '',
  note: '',
});

export const KIND_NAMES: Record<Kind, string> = {
  camera: 'Camera',
  light: 'Light',
  desk: 'Desk',
  person: 'Person',
  wall: 'Wall',
  model: 'Model',
};

/** False when the plan would get too long for its booking. */
function change(next: Things, step = ''): boolean {
  const { things, before, step: last } = planner.get();
  if (!mayBecome({ things }, { things: next })) {
    planner.set({ note: '▲ The plan is full. Remove something, or use shorter names.' });
    return false;
  }
  const isMore = step !== '' && step === last;
  planner.set({ things: next, before: isMore ? before : [...before, things], after: [], step, note: '' });
  return true;
}

export function add(kind: Kind, model?: { name: string; address: string }): void {
  const { things } = planner.get();
  const thing = newThing(kind, things, model ?? { name: freeName(KIND_NAMES[kind], things) });
  if (change([...things, thing])) select(thing.id);
}

/** Changes with the same `step` are taken back together. */
export function put(id: number, patch: Partial<Pick<Thing, 'name' | 'x' | 'z' | 'turn'>>, step: string): void {
  const { things } = planner.get();
  const now = things.find((thing) => thing.id === id);
  if (!now) return;
  const next = { ...now, ...patch };
  const thing = { ...next, x: placed(next.x), z: placed(next.z), turn: turned(next.turn) };
  const isSame = thing.name === now.name && thing.x === now.x && thing.z === now.z && thing.turn === now.turn;
  if (!isSame) change(things.with(things.indexOf(now), thing), `${step} ${id}`);
}

export function remove(id: number): void {
  const { things } = planner.get();
  if (change(things.filter((thing) => thing.id !== id))) select(null);
}

export const select = (selected: number | null) => planner.set({ selected, step: '' });

export const selectedThing = ({ things, selected }: Planner) => things.find(({ id }) => id === selected) ?? null;

/** The next change is a step of its own. */
export const endStep = () => planner.set({ step: '' });

export function undo(): void {
  const { things, before, after } = planner.get();
  const last = before.at(-1);
  if (last) planner.set({ things: last, before: before.slice(0, -1), after: [things, ...after], step: '', note: '' });
}

export function redo(): void {
  const { things, before, after } = planner.get();
  const [next, ...rest] = after;
  if (next) planner.set({ things: next, before: [...before, things], after: rest, step: '', note: '' });
}
