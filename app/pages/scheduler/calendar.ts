import {
  addDaysToDateKey,
  keptEndDateKey,
  resolveSchedulerEndDateKey,
  timeStringToMinutes,
} from '../../shared/calendarDays.ts';
import type { HostedRequest } from '../../shared/desktop.ts';
import { hosted } from '../shared/hosted.ts';
import type { Block, Calendar, Draft, Fallback, Place, Scope } from './model.ts';

async function ask<T>(method: HostedRequest['method'], path: string, body?: unknown): Promise<T> {
  const answer = await hosted.playlistSchedulerRequest({ method, path: `/api/playlist-scheduler${path}`, body });
  if (!answer.success) throw new Error(answer.error);
  return answer.data as T;
}

interface Question {
  scope: Scope;
  first: string;
  days: number;
}

type News = { unchanged: true } | (Calendar & { unchanged?: never });

/** The bookings of some days, and what reaches into them; what is known already isn't sent again. */
export async function readCalendar({ scope, first, days }: Question, known: Calendar | null): Promise<Calendar> {
  const query = {
    scope,
    startDate: addDaysToDateKey(first, -1),
    days: String(days + 1),
    known: known?.version ?? '',
  };
  const news = await ask<News>('GET', `?${new URLSearchParams(query)}`);
  if (news.unchanged) return known!;
  return {
    ...news,
    blocks: news.blocks.map((block) => ({ ...block, endDateKey: endOf(block), ...placeOf(news) })),
  };
}

export const placeOf = ({ calendarScope, teamId }: Pick<Calendar, 'calendarScope' | 'teamId'>): Place => ({
  scope: calendarScope,
  teamId,
});

/** Older versions filed what runs past midnight as if it ended on the day of its start. */
const endOf = ({ dateKey, startTime, endDateKey, endTime }: Block) =>
  endDateKey > dateKey ? endDateKey : resolveSchedulerEndDateKey(dateKey, startTime, endTime, null);

/**
 * Stores what was edited, and nothing else: a colleague may have changed the rest. A service of an older version takes
 * the whole booking. By the name of its form a new one stays one, however often it is sent.
 */
export function saveBlock(draft: Draft, edits: Partial<Draft>, form: string): Promise<{ id: number }> {
  const start = timeStringToMinutes(edits.startTime);
  const edited = start === null ? edits : { ...edits, slot: Math.floor(start / 30) };
  const block = { ...draft, ...edited };
  const endDateKey = keptEndDateKey(draft, block.dateKey);
  return ask('POST', '/block', { ...block, endDateKey, edited: Object.keys(edited), form });
}

/** The service's words for a booking that was deleted meanwhile. */
export const GONE = 'Scheduled block not found';

export const deleteBlock = ({ scope, teamId, id, dateKey, slot }: Draft) =>
  ask('DELETE', '/block', { scope, teamId, id, dateKey, slot });

export const saveFallback = (place: Place, fallback: Fallback) => ask('POST', '/fallback', { ...fallback, ...place });
