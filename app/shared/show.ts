import type { OnAir, Output } from './air.ts';
import type { GraphicCommand, RenderTarget } from './protocol.ts';

/** A timeline that is running. */
export interface Run {
  /** Who slept while it was stopped, and started anew, means another one. */
  id: string;
  startedAt: number;
  /** Rows that were played since the start, by the timeline or by hand. */
  played: readonly string[];
}

/** What a computer's operator has to know of it. */
export interface Trouble {
  title: string;
  message: string;
}

/** What its engine tells of a computer's outputs. */
export interface OutputStates {
  /** Outputs from which nothing leaves this computer, whatever is on air. */
  silent: readonly Output[];
  /** Outputs whose sound the mixer has turned off. */
  muted: readonly Output[];
}

/** What came of a row that is a cut, or a web page that isn't on air. */
export interface Outcome {
  state: 'building' | 'sent' | 'overtaken' | 'rehearsed' | 'failed';
  at: number;
  /** What went wrong with it, in words that follow the row's name. */
  says?: string;
}

/** What the account's desktop does for rows. Only its own window knows them, so it asks no command what they say. */
export interface DesktopRows {
  /** Cuts are sent, and not only rehearsed. */
  isLive: boolean;
  /** What its window is to do, in this order. */
  asked: readonly string[];
  outcomes: Readonly<Record<string, Outcome>>;
}

/**
 * Where an account's show stands. The server keeps it and tells every controller, with all times on its own clock: the
 * whole of it when a controller has joined, from then on what changes.
 */
export interface Show extends OutputStates {
  /** Of the server that tells it: one that began anew knows less. */
  life: string;
  /** Counts the tellings: who misses one asks for the whole. */
  changes: number;
  /** What is missing from `items` and `played` isn't the same as before, but unknown. */
  isWhole: boolean;
  /** On the teller's clock. */
  now: number;
  /** What is on air, in the order it went on. */
  order: readonly string[];
  items: readonly [key: string, item: OnAir][];
  /** When rows of this rundown last went out. */
  played: readonly [key: string, at: number][];
  /** What was put on air last. */
  latest: string | null;
  /** Of the computer that plays the show. */
  trouble: Trouble | null;
  /** Running timelines by group. */
  runs: Readonly<Record<string, Run>>;
  /** When it has changed; null where no desktop is. */
  desktop?: DesktopRows | null;
  /** What went off the screen before its time, without being told. */
  brokeOff?: string;
  /** The command that this comes from, as its sender named it (`COMMAND_HEADER`). */
  by?: string;
}

/** A cut that comes later than this belongs to another moment: neither a controller nor the desktop's window sends it. */
export const CUT_LATE_MS = 3000;

/** What a controller remembers of a show, for a server that began anew. */
export type Memory = Pick<Show, 'now' | 'items' | 'played' | 'latest' | 'runs' | 'desktop'>;

/** What is said of a row whose page fails, after the row's title. */
export const DID_NOT_LOAD = 'did not load';
export const WENT_BY_ITSELF = 'went off the screen by itself';
export const COMES_BACK = `${WENT_BY_ITSELF}, and is being opened again`;

/** What a controller asks of a timeline: only controllers know the rows, so they play them. */
export interface TimelineStep {
  group: string;
  /** The `id` of its run. */
  run: string;
  /** Rows whose time has come. Each is given to one controller. */
  due: readonly string[];
  /** Rows that nobody plays any more: their time went by. */
  missed: readonly string[];
  /** Those of them that say so: cuts. */
  late: readonly string[];
  /** The timeline has come to its end. */
  isOver: boolean;
}

/** Names a command of a controller, which so recognises what came of it. */
export const COMMAND_HEADER = 'X-Torva-Command';

/** Until when somebody waits for it, on the server's clock (`Show.now`). */
export const UNTIL_HEADER = 'X-Torva-Until';

/** Names the call of somebody outside that a controller carries out with this: once given up, nothing of it happens. */
export const CALL_HEADER = 'X-Torva-Call';

/** What one key of a controller does, all at one moment. */
export interface Press {
  /** What comes in goes first, so that the picture is never empty between. */
  commands: readonly (GraphicCommand & { renderTarget: RenderTarget })[];
  /**
   * What plays it, when no key was pressed: the run of a timeline, or the call of somebody outside. Once that was stopped
   * or given up, nothing of it goes on air.
   */
  run?: string;
  /**
   * It only changes these values of what is on air. The others stay as they are there, where a colleague may have changed
   * them a moment ago; what has left meanwhile stays out.
   */
  changes?: readonly string[];
}

/** The same times, read on another clock. */
export function onClock<Told extends Memory>(told: Told, now: number): Told {
  const lead = now - told.now;
  return {
    ...told,
    now,
    items: told.items.map(([key, item]) => [key, { ...item, since: item.since + lead }]),
    played: told.played.map(([key, at]) => [key, at + lead]),
    runs: Object.fromEntries(
      Object.entries(told.runs).map(([group, run]) => [group, { ...run, startedAt: run.startedAt + lead }]),
    ),
    ...(told.desktop && { desktop: desktopLater(told.desktop, lead) }),
  };
}

const desktopLater = (desktop: DesktopRows, lead: number): DesktopRows => ({
  ...desktop,
  outcomes: Object.fromEntries(
    Object.entries(desktop.outcomes).map(([key, outcome]) => [key, { ...outcome, at: outcome.at + lead }]),
  ),
});
