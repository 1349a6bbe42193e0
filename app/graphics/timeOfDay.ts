import { rollDigits } from './digits.ts';
import { after } from './endless.ts';

/** Shows the time of day in a time zone; an unknown or empty zone is the computer's own. */
export function showTimeOfDay(element: HTMLElement, zone = '') {
  const at = secondsOfDay(zone);
  rollDigits(element, 'H:Mm', at);
  // Every full hour it is set by the computer's clock again, which may have been put right, or on to summer time.
  after(element.firstElementChild!, 3600 - (at % 3600), () => showTimeOfDay(element, zone));
}

const DAY = 24 * 3600;

/** Seconds until clocks show a time of this day, or since then, below 0. They may be put on or back on the way. */
export function secondsUntil(time: number, zone: string, now = new Date()): number {
  const byTheClock = time - secondsOfDay(zone, now);
  const lacks = time - secondsOfDay(zone, new Date(now.getTime() + byTheClock * 1000));
  return byTheClock + lacks - Math.round(lacks / DAY) * DAY;
}

export function secondsOfDay(zone: string, now = new Date()): number {
  const parts = format(zone).formatToParts(now);
  const part = (type: string) => Number(parts.find((it) => it.type === type)?.value);
  return part('hour') * 3600 + part('minute') * 60 + part('second') + now.getMilliseconds() / 1000;
}

function format(timeZone: string): Intl.DateTimeFormat {
  const options = { hour: 'numeric', minute: 'numeric', second: 'numeric', hourCycle: 'h23' } as const;
  try {
    return new Intl.DateTimeFormat('en', { ...options, timeZone: timeZone || undefined });
  } catch {
    return new Intl.DateTimeFormat('en', options);
  }
}
