import { rollDigits } from '../../graphics/digits.ts';
import { after, empty } from '../../graphics/endless.ts';
import { secondsUntil } from '../../graphics/timeOfDay.ts';
import { setAt } from '../../shared/formerValues.ts';
import type { Aired } from '../../shared/graphicPage.ts';
import { plainDigits } from '../../shared/plainDigits.ts';

/** A match clock: where it stood when it was set last, and where it has gone from there. */
export interface Clock {
  seconds: number;
  way: 'up' | 'down' | 'still';
  /** Seconds until it begins to run. */
  waits?: number;
}

const WAYS: Record<string, Clock['way']> = { Runs: 'up', 'Runs down': 'down', Stopped: 'still' };

const wayOf = (choice: string) => WAYS[choice] ?? 'up';

/** The clock as the fields have it, after every stop and start since it was set; none without a time. */
export function readClock(text: (field: string) => string, { airedFor, formerValues }: Aired): Clock | undefined {
  let seconds = secondsIn(text('f4'));
  if (seconds === undefined) return undefined;
  const wasSetAt = Math.max(setAt(formerValues, 'f4'), setAt(formerValues, 'f6'));
  const passed = secondsSince(text('f6'), text('studioTimeZone'));
  let from = passed === undefined ? wasSetAt : airedFor - passed * 1000;
  for (const [choice, until] of formerValues.f5 ?? []) {
    if (until <= wasSetAt) continue;
    seconds = haltAfter({ seconds, way: wayOf(choice) }, (until - from) / 1000);
    from = until;
  }
  const way = wayOf(text('f5'));
  const runsFor = (airedFor - from) / 1000;
  return { seconds: advance({ seconds, way }, runsFor), way, waits: -runsFor };
}

/** Shows the clock and lets it run. */
export function startClock(element: HTMLElement, clock: Clock | undefined) {
  if (!clock) return empty(element);
  const { seconds, way, waits = 0 } = clock;
  rollDigits(element, 'CTm:Ss', seconds, waits > 0 ? 'still' : way);
  if (waits > 0) after(element.firstElementChild!, waits, () => startClock(element, { seconds, way }));
}

/** Where a running clock is now. */
export function readOff(element: HTMLElement, clock: Clock): number {
  const [roll] = element.getAnimations({ subtree: true });
  return haltAfter(clock, Number(roll?.currentTime ?? 0) / 1000);
}

/** One that runs down shows the second that isn't over. */
function haltAfter(clock: Clock, passed: number): number {
  const seconds = advance(clock, passed);
  return clock.way === 'down' ? Math.ceil(seconds) : seconds;
}

function advance({ seconds, way }: Clock, passed: number): number {
  if (way === 'still' || passed < 0) return seconds;
  return way === 'up' ? seconds + passed : Math.max(0, seconds - passed);
}

/** Minutes and seconds, or only minutes. */
function secondsIn(time: string): number | undefined {
  const [minutes, seconds = 0] = partsOf(time);
  return time && Number.isFinite(minutes! + seconds) ? minutes! * 60 + seconds : undefined;
}

const partsOf = (time: string) => plainDigits(time).split(/[:.]/).map(Number);

/** Below 0 for a time that comes; half a day from now it is yesterday's. */
function secondsSince(timeOfDay: string, zone: string): number | undefined {
  const [hours, minutes, seconds = 0] = partsOf(timeOfDay);
  const time = hours! * 3600 + minutes! * 60 + seconds;
  if (!Number.isFinite(time)) return undefined;
  const until = secondsUntil(time, zone);
  return -(until > 12 * 3600 ? secondsUntil(time - 24 * 3600, zone) : until);
}
