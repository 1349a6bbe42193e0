import { type Air, endOf, type OnAir, type Output } from '../../../shared/air.ts';
import { MOST_ROWS } from '../../../shared/rundown.ts';
import type { DesktopRows, OutputStates, Run, Show, Trouble } from '../../../shared/show.ts';
import { LatestMap } from '../../utils/kept/LatestMap.ts';
import { StayingClips } from './StayingClips.ts';

/** More than a rundown has. */
export const REMEMBERED_ROWS = MOST_ROWS + 1000;

/** What one account's or team's outputs show, and showed. All times are on the server's steady clock. */
export interface Programme extends OutputStates {
  air: Air;
  /** What was put on air last. */
  latest: string | null;
  /** Of this computer. */
  trouble: Trouble | null;
  runs: Readonly<Record<string, ServerRun>>;
  /** When rows of the open rundown last went out. */
  readonly played: LatestMap<string, number>;
  /** When anything last went off an output, or a timeline was stopped: pages that slept may still show it. */
  readonly left: LatestMap<string, number>;
  clearedAt: number;
  staying: Readonly<Record<Output, StayingClips>>;
  /** Known from a page only, which tells no pictures. */
  readonly believed: Set<string>;
  /** The accounts that put on air what is there: a team has many. */
  readonly players: Map<string, number>;
  /** Null where no desktop is. */
  desktop: DesktopRows | null;
  changes: number;
}

export interface ServerRun extends Run {
  /** When a row was given to a controller to play it. */
  given: ReadonlyMap<string, number>;
}

/** What was on air before this server began has times below zero. */
const LONG_AGO = Number.NEGATIVE_INFINITY;

export const noneStaying = (): Programme['staying'] => ({ 1: new StayingClips(1), 2: new StayingClips(2) });

/** It remembers so many rows that went out. */
export const newProgramme = (remembered: number): Programme => ({
  air: new Map(),
  latest: null,
  silent: [],
  muted: [],
  trouble: null,
  runs: {},
  played: new LatestMap(remembered),
  left: new LatestMap(remembered),
  clearedAt: LONG_AGO,
  staying: noneStaying(),
  believed: new Set(),
  players: new Map(),
  desktop: null,
  changes: 0,
});

/** How a timeline's stop is noted among what left. */
export const runKey = (group: string) => `run:${group}`;

/** Whether what was on air, or ran, at a time was taken out or stopped after that. */
export const endedSince = ({ left, clearedAt }: Programme, key: string, since: number): boolean =>
  since < Math.max(clearedAt, left.get(key) ?? LONG_AGO);

/** A clip ends itself with its last picture. Only when no page plays it, nobody does. */
const CLIP_LATE_MS = 5000;

/** When an item is taken out; infinite: it stays until somebody does. */
export const outMoment = (item: OnAir): number =>
  (endOf(item) ?? Number.POSITIVE_INFINITY) + (item.command.ndiVideo ? CLIP_LATE_MS : 0);

/** The whole of it, as controllers are told. */
export function wholeOf(programme: Programme, life: string, now: number): Show {
  const { air, played, desktop } = programme;
  return { ...stateOf(programme, life, now), isWhole: true, items: [...air], played: [...played], desktop };
}

/** What changed since the telling before. */
export function newsOf(programme: Programme, before: Programme, life: string, now: number): Show {
  const items = [...programme.air].filter(([key, item]) => before.air.get(key) !== item);
  const played = [...before.air.keys()].flatMap((key): [string, number][] => {
    const at = programme.air.has(key) ? undefined : programme.played.get(key);
    return at === undefined ? [] : [[key, at]];
  });
  const { desktop } = programme;
  return {
    ...stateOf(programme, life, now),
    isWhole: false,
    items,
    played,
    ...(desktop !== before.desktop && { desktop }),
  };
}

function stateOf({ air, latest, silent, muted, trouble, runs, changes }: Programme, life: string, now: number) {
  const told = Object.entries(runs).map(([group, { id, startedAt, played }]) => [group, { id, startedAt, played }]);
  const order = [...air.keys()];
  return { life, changes, now, order, latest, silent, muted, trouble, runs: Object.fromEntries(told) as Show['runs'] };
}
