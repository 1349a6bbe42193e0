import type { Destination, TricasterCapabilities } from '../../../../shared/switchers.ts';
import { normalizeSwitcherSource, type SwitcherState } from './liveState.ts';

/** A shortcut as it is sent, and how long the switcher needs afterwards. */
export interface ShortcutCommand {
  query: URLSearchParams;
  delayMs: number;
}

/** A named control and the value that it must have. */
export interface ShortcutAssignment {
  name: string;
  value: string;
}

/** Everything that builds one layout, planned before anything is sent. */
export interface VisualLayoutPlan {
  /** The layout or the saved composition, for the answer. */
  layout: string;
  destination: Destination;
  output: string;
  commands: ShortcutCommand[];
  /** Torva's own recipe: the switcher reports its geometry, which is compared. */
  native: boolean;
  /** Sources that Program may hold; with any other nobody knows what is on air. */
  knownSources: string[];
  /** Outputs that are changed and must not be on air. */
  protectedOutputs: string[];
  route: URLSearchParams;
  /** A saved composition is prepared on PREVIZ with these sources, and then copied to its output with those. */
  sourceAssignments: ShortcutAssignment[];
  outputAssignments: ShortcutAssignment[];
  transferCommands: ShortcutCommand[];
}

export function commandOf(name: string, params: Record<string, string> = {}, delayMs = 0): ShortcutCommand {
  return { query: new URLSearchParams({ name, ...params }), delayMs };
}

/** The control that puts a source on a bus. */
export const busOf = (destination: Destination): string =>
  `main_${destination === 'preview' ? 'b' : 'a'}_row_named_input`;

/** Some models tell their outputs in capitals and ignore a command that names one so. */
export const routeOf = (output: string, destination: Destination): URLSearchParams =>
  new URLSearchParams({ name: busOf(destination), value: output.toLowerCase() });

export function destinationOf(value: unknown): Destination {
  if (value === 'preview' || value === 'program') return value;
  throw new Error('Choose Preview or Program');
}

export function assertDiscovered({ discovered }: TricasterCapabilities): void {
  if (!discovered) throw new Error('TriCaster sources could not be verified. Reconnect before recalling a layout.');
}

/** Everything that a layout can show. */
export const sourceIdsOf = ({ layoutSources, inputs }: TricasterCapabilities): string[] =>
  (layoutSources.length > 0 ? layoutSources : inputs).map(({ id }) => id);

/** What Program itself holds at this moment. */
export const shownOn = ({ mainSource, overlays }: SwitcherState): string[] => [
  mainSource,
  ...overlays.filter(({ position }) => position > 0).map(({ source }) => source),
];

/** What the audience sees at this moment, also inside M/Es. */
export const liveSourcesIn = (state: SwitcherState | null): string[] =>
  state ? withContents(shownOn(state), state) : [];

/** These sources, and all that stand in them at any depth. */
function withContents(sources: string[], state: SwitcherState | null): string[] {
  const all = new Set(sources.map(normalizeSwitcherSource));
  for (const source of all) for (const inner of state?.mixEffects?.[source] ?? []) all.add(inner); // seen to in turn
  return [...all];
}

/**
 * Where something new can be built: out of the audience's sight, and if possible out of the layout's own, and of what
 * somebody has prepared on Preview.
 */
export function findOffAir<Place>(
  places: Place[],
  mixEffectOf: (place: Place) => string,
  sources: string[],
  state: SwitcherState | null,
): Place | undefined {
  const outOf = (sight: string[], among: Place[]) =>
    among.filter((place) => !sight.includes(normalizeSwitcherSource(mixEffectOf(place))));
  const offAir = outOf(liveSourcesIn(state), places);
  const own = sources.map(normalizeSwitcherSource);
  const unused = outOf(withContents(own, state), offAir);
  const prepared = withContents([state?.previewSource ?? ''], state);
  return [...outOf(prepared, unused), ...unused, ...outOf(own, offAir), ...offAir][0];
}

/** Nothing is sent while the picture that it would change may be on air; what was just cut there is, too. */
export function assertOutputNotLive(plan: VisualLayoutPlan, state: SwitcherState | null, justCut: string[] = []): void {
  if (!state?.mainSource) throw new Error('Could not verify Program state. Layout preparation was blocked.');
  const known = new Set(plan.knownSources.map(normalizeSwitcherSource));
  if (!shownOn(state).every((source) => known.has(source))) {
    throw new Error('Program contains an unverified source. Layout preparation was blocked.');
  }
  const live = withContents([...shownOn(state), ...justCut], state);
  if (plan.protectedOutputs.some((output) => live.includes(normalizeSwitcherSource(output)))) {
    throw new Error(
      'A PIP state source or selected output M/E is live. Choose off-air M/Es before building the layout.',
    );
  }
}
