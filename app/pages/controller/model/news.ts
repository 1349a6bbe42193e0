/*
 * Puts into short spoken sentences what changed on air between two scenes, and describes the
 * selected row or group. The caller holds both scenes: newsOf passes them to helpers that each
 * work out one kind of difference by comparing keys, and joins their sentences in the order in
 * which they are to be heard. Nothing is remembered here between calls, so passing the same scene
 * twice gives no news. selectedIn looks at one scene only, but shares the wording for outputs and
 * standing.
 */
import { type OnAir, type Output, outputsOf } from '../../../shared/air.ts';
import type { Outcome, OutputStates } from '../../../shared/show.ts';
import { listed } from './deck.ts';
import { faultOf, hindranceOf } from './hindrance.ts';
import { nameOf } from './names.ts';
import { inPlaceOf } from './places.ts';
import { type Group, groupOf, keyOf, typeOf } from './rundown.ts';
import { linesIn, namedIn, numberIn, rowIn, type Scene } from './scene.ts';

/** "output 1", "both outputs". */
export const outputsInWords = (outputs: readonly Output[]) =>
  outputs.length > 1 ? 'both outputs' : `output ${outputs[0]}`;

/** More than these are told by their numbers. */
const FEW = 3;

type Shown = Scene & Pick<OutputStates, 'silent'>;

/** What has become of the air between two moments, in words that are heard and not seen: first what came. */
export function newsOf(before: Shown, now: Shown): string[] {
  const left = [...before.air.keys()].filter((key) => !now.air.has(key));
  // When four or more leave and nothing remains, their numbers are left out and "Nothing on air"
  // stands for them; up to three are still named before it.
  const isEmptied = left.length > 0 && now.air.size === 0;
  return [
    ...(now.contact && !before.contact ? ['The server is back'] : []),
    ...timelinesOf(before, now),
    ...told(now, cameBetween(before, now), (key) => standingOf(now.air.get(key)!), 'on air'),
    ...(isEmptied && left.length > FEW ? [] : told(now, left, () => 'out', 'out')),
    ...told(
      now,
      partlyLeft(before, now),
      (key) => `now only on ${outputsInWords(now.air.get(key)!.outputs)}`,
      'partly out',
    ),
    ...(isEmptied ? ['Nothing on air'] : []),
    ...cutsOf(before, now),
    ...faultsOf(before, now),
    ...now.silent.filter((output) => !before.silent.includes(output)).map((output) => `Output ${output} sends nothing`),
    ...before.silent.filter((output) => !now.silent.includes(output)).map((output) => `Output ${output} sends again`),
  ];
}

/** What wasn't there as it is now. */
export const cameBetween = (before: Scene, now: Scene) =>
  [...now.air].flatMap(([key, item]) => {
    const known = before.air.get(key);
    // A key also counts as come when its loading state changes or an output is added: from output
    // 1 to both it is told again. From both to output 1 it isn't, as partlyLeft tells that.
    const isKnown =
      known?.isLoading === item.isLoading && item.outputs.every((output) => known?.outputs.includes(output));
    return isKnown ? [] : [key];
  });

const partlyLeft = (before: Scene, now: Scene) =>
  [...now.air.keys()].filter((key) => isPartOf(now.air.get(key)!.outputs, before.air.get(key)?.outputs));

/**
 * True only for a real part: fewer outputs, all of them among the others. A key that wasn't there
 * before falls back to the empty list and so is never a part.
 */
const isPartOf = (outputs: readonly Output[], all: readonly Output[] = []) =>
  outputs.length < all.length && outputs.every((output) => all.includes(output));

const standingOf = ({ isLoading, outputs }: OnAir) =>
  isLoading ? 'is loading' : `on air on ${outputsInWords(outputs)}`;

/**
 * Up to three keys get a sentence each through "how"; from four on, one sentence lists their
 * numbers and ends with "all".
 */
const told = (scene: Scene, keys: string[], how: (key: string) => string, all: string) =>
  keys.length > FEW
    ? [`${listed(keys.map((key) => numberIn(scene, key)))} ${all}`]
    : keys.map((key) => `${namedIn(scene, key)} ${how(key)}`);

const callOf = ({ name }: Group) => name || 'Group';

function timelinesOf(before: Scene, now: Scene): string[] {
  // Swapping the two scenes turns starts into ends. Names come from the present rows in both
  // directions.
  const between = (from: Scene, to: Scene, says: string) =>
    Object.keys(to.runs)
      .filter((id) => !(id in from.runs))
      .map((id) => `${callOf(groupOf(now.rows, id))} ${says}`);
  return [...between(before, now, 'is running'), ...between(now, before, 'has ended')];
}

/**
 * A state without an entry here gives no sentence in cutsOf.
 */
const OUTCOMES: Partial<Record<Outcome['state'], string>> = {
  building: 'is being built',
  sent: 'was sent',
  overtaken: 'was overtaken by something newer',
  rehearsed: 'was rehearsed, nothing was sent',
};

/** What went wrong with one stands at the foot. */
function cutsOf(before: Scene, now: Scene): string[] {
  return Object.entries(now.desktop?.outcomes ?? {}).flatMap(([key, { state, at }]) => {
    const known = before.desktop?.outcomes[key];
    // An unknown key already differs in state, so "known.at" is read only where there is an
    // earlier outcome. The same state 400 ms apart is the same outcome; 1500 ms apart it is a new
    // one and told again.
    const isNew = known?.state !== state || Math.abs(known.at - at) > SAME_MS;
    return isNew && OUTCOMES[state] ? [`${namedIn(now, key)} ${OUTCOMES[state]}`] : [];
  });
}

/** Rows that can't be played, and could before. Without templates nobody knows yet. */
function faultsOf(before: Shown, now: Shown): string[] {
  // A scene without templates counts as free of faults, so the first one that has them tells all
  // its faults as new.
  const faulty = (scene: Shown) => (scene.templates.size ? scene.rows.filter((row) => faultOf(row, scene)) : []);
  const known = new Set(faulty(before).map(keyOf));
  const found = faulty(now).filter((row) => !known.has(keyOf(row)));
  if (found.length > FEW) return [`${found.length} rows have a problem`];
  return found.map((row) => `${namedIn(now, keyOf(row))}: ${faultOf(row, now)?.toLowerCase()}`);
}

/** Each telling of the server reads its clock anew. */
const SAME_MS = 1000;

/** What is selected: its number, its name, and what would come of playing it. */
export function selectedIn(scene: Scene): string {
  const { selected, air, runs } = scene;
  const line = linesIn(scene.rows).find(({ key }) => key === selected);
  if (line?.kind === 'group') {
    const { group } = line;
    const rows = group.rows.length === 1 ? '1 row' : `${group.rows.length} rows`;
    return `${callOf(group)}, ${rows} on one timeline, ${group.id in runs ? 'running' : 'ready'}`;
  }
  if (!selected) return '';
  const name = namedIn(scene, selected);
  const onAir = air.get(selected);
  // Being on air comes before any hindrance: what is already out is described by its standing.
  if (onAir) return `${name}, ${standingOf(onAir)}`;
  const row = rowIn(scene, selected);
  if (!row) return '';
  if (typeOf(row) === 'note') return `${name}, a note`;
  const hindrance = hindranceOf(row, scene);
  const ownName = nameOf(row, scene.templates.get(row.template));
  // Keeps the name from being said twice: a hindrance that begins with it stands alone, otherwise
  // ": " and the row's own name are cut from it.
  if (hindrance) return hindrance.startsWith(name) ? hindrance : `${name}, ${hindrance.replace(`: ${ownName}`, '')}`;
  if (typeOf(row) === 'cut') return `${name}, ready`;
  const out = inPlaceOf(row, scene).map(({ key, outputs }) => {
    // An item on both outputs that would lose only output 1 is told with "on output 1"; one that
    // loses all its outputs is told by its number alone.
    const isPart = isPartOf(outputs, air.get(key)?.outputs);
    return `${numberIn(scene, key)}${isPart ? ` on ${outputsInWords(outputs)}` : ''}`;
  });
  const replaces = out.length ? `, replaces ${listed(out)}` : '';
  return `${name}, ready for ${outputsInWords(outputsOf(row.renderTarget))}${replaces}`;
}
