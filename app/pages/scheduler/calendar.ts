import { keptEndDateKey, timeStringToMinutes } from '../../shared/calendarDays.ts';
import { request } from '../shared/api.ts';
import type { DesktopBridge } from '../shared/desktop.ts';
import type { Calendar, Draft, Fallback, Scope } from './model.ts';

/** In the desktop the team's calendar is on the hosted service, which the controller's window can reach. */
function bridge(): DesktopBridge | undefined {
  try {
    return window.torvaDesktop ?? (window.opener as Window | null)?.torvaDesktop;
  } catch {
    return undefined;
  }
}

/** It stays so: while the controller is away, this computer's own calendar must not take the place of the team's. */
export const isElsewhere = bridge() !== undefined;

/** The desktop itself gives up after half a minute of silence. */
const PATIENCE_MS = 35_000;

async function ask<T>(method: 'GET' | 'POST' | 'DELETE', path: string, body?: unknown): Promise<T> {
  const full = `/api/playlist-scheduler${path}`;
  if (!isElsewhere) return request<T>(full, { method, body });
  const answer = await Promise.race([bridge()?.playlistSchedulerRequest({ method, path: full, body }), silence()]);
  if (!answer) throw new Error('The controller is closed');
  if (!answer.success) throw new Error(answer.error);
  return answer.data as T;
}

/** A controller that is loaded anew forgets who asked. */
const silence = () =>
  new Promise<never>((_, fail) => setTimeout(() => fail(new Error('The server did not answer')), PATIENCE_MS));

interface Question {
  scope: Scope;
  first: string;
  days: number;
}

type News = { unchanged: true } | (Calendar & { unchanged?: never });

/** The bookings of some days; what is known already isn't sent again. */
export async function readCalendar({ scope, first, days }: Question, known: Calendar | null): Promise<Calendar> {
  const query = { scope, startDate: first, days: String(days), known: known?.version ?? '' };
  const news = await ask<News>('GET', `?${new URLSearchParams(query)}`);
  if (news.unchanged) return known!;
  return { ...news, blocks: news.blocks.map((block) => ({ ...block, scope: news.calendarScope })) };
}

/**
 * Stores what was edited, and nothing else: a colleague may have changed the rest. A service of an older version takes
 * the whole booking.
 */
export function saveBlock(draft: Draft, edits: Partial<Draft>): Promise<{ id: number }> {
  const start = timeStringToMinutes(edits.startTime);
  const edited = start === null ? edits : { ...edits, slot: Math.floor(start / 30) };
  const block = { ...draft, ...edited };
  const endDateKey = keptEndDateKey(draft, block.dateKey);
  return ask('POST', '/block', { ...block, endDateKey, edited: Object.keys(edited) });
}

export const deleteBlock = ({ scope, id, dateKey, slot }: Draft) =>
  ask('DELETE', '/block', { scope, id, dateKey, slot });

export const saveFallback = (scope: Scope, fallback: Fallback) => ask('POST', '/fallback', { scope, ...fallback });
