import { plainDigits } from '../../shared/plainDigits.ts';
import { steady } from './steady.ts';

/** Seconds as an operator reads them: 0:08, 1:12, 1:02:05. Parts of a second count up, so nothing ends before 0:00. */
export function clock(seconds: number): string {
  const whole = Math.max(0, Math.ceil(seconds - 0.001));
  const [h, m, s] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  const two = (part: number) => String(part).padStart(2, '0');
  return h ? `${h}:${two(m)}:${two(s)}` : `${m}:${two(s)}`;
}

/** The same for points in a clip, where parts of a second count: 1:12.5 */
export function point(seconds: number): string {
  const hundredths = Math.round(seconds * 100);
  const part = hundredths % 100;
  return clock((hundredths - part) / 100) + (part ? `.${String(part).padStart(2, '0').replace(/0$/, '')}` : '');
}

/** What somebody typed as a time: 8, 8.5, 8 s, 0:08, 1:12. Null when it is none. */
export function readClock(text: string): number | null {
  const parts = plainDigits(text).replace(/s\s*$/, '').trim().replace(',', '.').split(':');
  if (parts.length > 3 || parts.some((part) => !/^\d+(\.\d+)?$/.test(part))) return null;
  return parts.reduce((sum, part) => sum * 60 + Number(part), 0);
}

/** When a moment of the steady time was. */
export const timeAt = (moment: number) => timeOfDay(moment + Date.now() - steady());

export function timeOfDay(at: number): string {
  return new Date(at).toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit' });
}
