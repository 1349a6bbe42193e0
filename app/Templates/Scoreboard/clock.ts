import { rollDigits } from '../../graphics/digits.ts';
import { empty } from '../../graphics/endless.ts';
import { secondsOfDay } from '../../graphics/timeOfDay.ts';

/** A match clock: where it stood when it was set last, and where it has gone from there. */
export interface Clock {
  seconds: number;
  way: 'up' | 'down' | 'still';
}

const WAYS: Record<string, Clock['way']> = { Runs: 'up', 'Runs down': 'down', Stopped: 'still' };

/** The clock as the fields have it; none without a time. */
export function readClock(time: string, choice: string, since: string): Clock | undefined {
  const way = WAYS[choice] ?? 'up';
  const seconds = secondsIn(time);
  if (seconds === undefined) return undefined;
  return { seconds: advance({ seconds, way }, secondsSince(since)), way };
}

/** Shows the clock and lets it run. */
export function startClock(element: HTMLElement, clock: Clock | undefined) {
  if (clock) rollDigits(element, 'CTm:Ss', clock.seconds, clock.way);
  else empty(element);
}

/** Where a running clock is now; one that runs down shows the second that isn't over. */
export function readOff(element: HTMLElement, clock: Clock): number {
  const [roll] = element.getAnimations({ subtree: true });
  const seconds = advance(clock, Number(roll?.currentTime ?? 0) / 1000);
  return clock.way === 'down' ? Math.ceil(seconds) : seconds;
}

function advance({ seconds, way }: Clock, passed: number): number {
  if (way === 'still') return seconds;
  return way === 'up' ? seconds + passed : Math.max(0, seconds - passed);
}

/** Minutes and seconds, or only minutes. */
function secondsIn(time: string): number | undefined {
  const [minutes, seconds = 0] = time.split(/[:.]/).map(Number);
  return time && Number.isFinite(minutes! + seconds) ? minutes! * 60 + seconds : undefined;
}

function secondsSince(timeOfDay: string): number {
  const [hours, minutes, seconds = 0] = timeOfDay.split(/[:.]/).map(Number);
  const passed = secondsOfDay('') - (hours! * 3600 + minutes! * 60 + seconds);
  return Number.isFinite(passed) ? (passed + 24 * 3600) % (24 * 3600) : 0;
}
