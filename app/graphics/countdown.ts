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

function secondsFrom(text: string, zone: string, ago: number): number | undefined {
  const found = /^(?:(\d{1,2}):)?(\d{1,3}):(\d{2})$/.exec(plainDigits(text));
  if (!found) return undefined;
  const [hours, minutes, seconds] = found.slice(1).map(Number) as [number, number, number];
  if (!found[1]) return minutes * 60 + seconds;
  const time = hours * 3600 + minutes * 60 + seconds;
  const until = secondsUntil(time, zone);
  // A start that has just passed shows zeros; one long past is tomorrow's.
  return ago + (until < -12 * 3600 ? secondsUntil(time + 24 * 3600, zone) : Math.max(0, until));
}
