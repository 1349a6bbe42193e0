import { recordOf, type Unread } from './looseValues.ts';

/** What is read at one row of the rundown. */
export interface Passage {
  rowId: string;
  title: string;
  text: string;
}

/** A countdown as it stood when it was told; all times in seconds. */
export interface Timer {
  /** 0: there is no countdown, and displays show the time of day. */
  length: number;
  /** Below 0 it counts over. */
  left: number;
  running: boolean;
  warnAt: number;
}

/**
 * What controllers tell stage timers and prompters, by the event `stage-timer:local-update` for this studio and
 * `stage-timer:update` for a team. The hub passes it on as it is, and keeps it for displays that come later.
 */
export interface StageState {
  timer: Timer;
  message: string;
  /** The graphics that are on air and that come next, in the operator's words. */
  onAir: string;
  next: string;
  script: Passage[];
  /** Orders what several controllers tell at once; only what an operator does moves it on. */
  changedAt: number;
  /** The displays of this studio learn these two by events of their own; those of a team learn them here. */
  arrangement?: StageTimerLayout;
  prompter?: Steering & Told & { age: number };
}

export interface StageTimerLayout {
  layout: 'classic' | 'production';
  /** `message` is the share of the screen's height that a message gets. */
  sizing: { message?: number } | null;
}

/** Where the prompters are in the script, and how they go on; the hub knows these keys and no others. */
export interface Steering {
  /** Tells one steering from every other. */
  sourceId: string;
  /** The page that steered last. It also says when the end is reached. */
  ownerId: string;
  /** The passage at the reading line, and how much of it is read. */
  rowId: string;
  scrollRatio: number;
  /** On a page that is 1280 wide: 24 to 180. */
  fontSize: number;
  /** 0 to 100; 50 is the pace of a calm presenter. */
  speed: number;
  running: boolean;
}

/** What the hub adds to every state. */
export interface Told {
  /** The server's clock for displays, which nobody sets. */
  generatedAt: number;
  /** For the displays of this studio; without it a state is for a team. */
  transport?: 'local';
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const numberOf = (value: unknown, otherwise = 0) => (Number.isFinite(value) ? (value as number) : otherwise);

/**
 * What a display or a controller was told. Any account may tell something: what is missing or of the wrong kind stands
 * for nothing, and what has no countdown is no state at all.
 */
export function stageStateFrom(told: unknown): (StageState & Told) | null {
  const state: Unread<StageState & Told> = recordOf(told);
  const { timer, message, onAir, next, script, changedAt, arrangement, prompter, transport, generatedAt } = state;
  if (typeof timer !== 'object' || timer === null) return null;
  const { length, left, running, warnAt }: Unread<Timer> = recordOf(timer);
  return {
    timer: { length: numberOf(length), left: numberOf(left), running: running === true, warnAt: numberOf(warnAt, 60) },
    message: textOf(message),
    onAir: textOf(onAir),
    next: textOf(next),
    script: Array.isArray(script) ? script.map(passageFrom) : [],
    changedAt: numberOf(changedAt),
    ...(arrangement !== undefined && { arrangement: arrangementFrom(arrangement) }),
    ...(prompter !== undefined && { prompter: { ...steeringFrom(prompter), age: numberOf(recordOf(prompter).age) } }),
    ...(transport === 'local' && { transport }),
    generatedAt: numberOf(generatedAt),
  };
}

function passageFrom(sent: unknown): Passage {
  const { rowId, title, text }: Unread<Passage> = recordOf(sent);
  return { rowId: textOf(rowId), title: textOf(title), text: textOf(text) };
}

export function arrangementFrom(told: unknown): StageTimerLayout {
  const { layout, sizing }: Unread<StageTimerLayout> = recordOf(told);
  const message = numberOf(recordOf(sizing).message);
  return { layout: layout === 'production' ? layout : 'classic', sizing: message ? { message } : null };
}

export function steeringFrom(told: unknown): Steering & Told {
  const steering: Unread<Steering & Told> = recordOf(told);
  const { sourceId, ownerId, rowId, scrollRatio, fontSize, speed, running, transport, generatedAt } = steering;
  return {
    sourceId: textOf(sourceId),
    ownerId: textOf(ownerId),
    rowId: textOf(rowId),
    scrollRatio: numberOf(scrollRatio),
    fontSize: numberOf(fontSize, 64),
    speed: numberOf(speed, 50),
    running: running === true,
    ...(transport === 'local' && { transport }),
    generatedAt: numberOf(generatedAt),
  };
}

export const leftAt = ({ timer, generatedAt }: StageState & Told, now: number) =>
  timer.running ? timer.left - (now - generatedAt) / 1000 : timer.left;

export type Phase = 'clock' | 'ready' | 'running' | 'paused' | 'warn' | 'over';

export function phaseOf({ length, running, warnAt }: Timer, left: number): Phase {
  if (!length) return 'clock';
  if (left <= 0) return 'over';
  if (!running) return left === length ? 'ready' : 'paused';
  return left <= warnAt ? 'warn' : 'running';
}

const SAME_COUNT_MS = 300;

/** A running countdown that is told again keeps its second: a message's time on the way must not make it stutter. */
export function onTheSameCount<State extends StageState & Told>(before: State | null, next: State): State {
  if (!before?.timer.running || !next.timer.running) return next;
  const drift = endOf(next) - endOf(before);
  return Math.abs(drift) < SAME_COUNT_MS ? { ...next, generatedAt: next.generatedAt - drift } : next;
}

const endOf = ({ timer, generatedAt }: StageState & Told) => generatedAt + timer.left * 1000;
