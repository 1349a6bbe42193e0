import { plainDigits } from '../shared/plainDigits.ts';
import { rollDigits } from './digits.ts';
import { empty } from './endless.ts';
import { secondsUntil } from './timeOfDay.ts';

/**
 * Counts down from minutes and seconds ("05:00"), or to a time of day ("19:30:00"); anything else shows nothing. It began
 * some seconds ago.
 */
export function countDownTo(element: HTMLElement, text: string, zone: string, ago: number) {
  const whole = secondsFrom(text, zone, ago);
  if (whole === undefined) {
    empty(element);
    return;
  }
  const long = whole >= 3600;
  element.classList.toggle('long', long);
  rollDigits(element, long ? 'H:Mm:Ss' : 'Mm:Ss', Math.max(0, whole - ago), 'down');
}

const DAY = 24 * 3600;
const LATE = 3 * 3600;

/** How long the whole countdown is. */
export function secondsFrom(text: string, zone: string, ago: number): number | undefined {
  const found = /^(?:(\d{1,2})[:.])?(\d{1,3})[:.](\d{2})$/.exec(plainDigits(text));
  if (!found) return undefined;
  const [hours, minutes, seconds] = found.slice(1).map(Number) as [number, number, number];
  if (!found[1]) return minutes * 60 + seconds;
  const time = hours * 3600 + minutes * 60 + seconds;
  const begun = new Date(Date.now() - ago * 1000);
  const until = secondsUntil(time, zone, begun);
  // A start that has just passed shows zeros; one long past is tomorrow's.
  return until < -LATE ? secondsUntil(time + DAY, zone, begun) : Math.max(0, until);
}
