import { itemsOf } from '../../graphics/items.ts';
import { plainDigits } from '../../shared/plainDigits.ts';

export interface Programme {
  /** In the whole list. */
  place: number;
  /** As it was typed; empty where none was. */
  time: string;
  name: string;
  /** Seconds after the midnight before the first programme. */
  start: number;
}

const DAY = 24 * 3600;
const LINE =
  /^(?<time>(?<hours>[\d٠-٩۰-۹０-９]{1,2})[:：.h](?<minutes>[\d٠-٩۰-۹０-９]{2})(?:\s*(?<half>[ap])\.?m\.?(?!\p{L}))?)\s+(?<name>.+)$/iu;

/** The programmes of a day in their order; those after midnight belong to it. */
export function readProgrammes(text: string): Programme[] {
  let latest = 0;
  return itemsOf(text).map((line, place) => {
    const { time = '', hours, minutes, half, name = line } = LINE.exec(line)?.groups ?? {};
    if (!time) return { place, time, name, start: latest };
    const [hour = 0, minute = 0] = [hours, minutes].map((figures = '') => Number(plainDigits(figures)));
    const hourOfDay = half ? (hour % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : hour;
    const start = hourOfDay * 3600 + minute * 60;
    latest = start + Math.ceil(Math.max(0, latest - start) / DAY) * DAY;
    return { place, time, name, start: latest };
  });
}

/** Which programme is on, -1 for none yet, and the seconds until the next one begins. */
export function whatIsOn(programmes: Programme[], timeOfDay: number): { current: number; left: number } {
  const timed = programmes.filter(({ time }) => time);
  const [first, last] = [timed[0]?.start ?? 0, timed.at(-1)?.start ?? 0];
  // Before the first one it is rather the end of the night before, or rather the beginning of this day.
  const isNight = timeOfDay < first && timeOfDay + DAY - last < first - timeOfDay;
  const now = isNight ? timeOfDay + DAY : timeOfDay;
  const current = programmes.findLastIndex(({ time, start }) => time && start <= now);
  const next = timed.find(({ start }) => start > now);
  return { current, left: (next?.start ?? Number.POSITIVE_INFINITY) - now };
}
