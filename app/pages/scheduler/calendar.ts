import { request } from '../shared/api.ts';
import type { DesktopBridge } from '../shared/desktop.ts';
import type { Block, Calendar, Fallback } from './model.ts';

/** In the desktop the team's calendar is on the hosted service, which the controller's window can reach. */
function bridge(): DesktopBridge | undefined {
  try {
    return window.torvaDesktop ?? (window.opener as Window | null)?.torvaDesktop;
  } catch {
    return undefined;
  }
}

async function ask<T>(method: 'GET' | 'POST' | 'DELETE', path: string, body?: unknown): Promise<T> {
  const full = `/api/playlist-scheduler${path}`;
  const desktop = bridge();
  if (!desktop) return request<T>(full, { method, body });
  const answer = await desktop.playlistSchedulerRequest({ method, path: full, body });
  if (!answer.success) throw new Error(answer.error);
  return answer.data as T;
}

export type Scope = Calendar['calendarScope'];

export const readCalendar = (scope: Scope, startDate: string, days: number) =>
  ask<Calendar>('GET', `?${new URLSearchParams({ scope, startDate, days: String(days) })}`);

export const saveBlock = (scope: Scope, block: Partial<Block>) =>
  ask<{ id: number }>('POST', '/block', { scope, ...block });

export const deleteBlock = (scope: Scope, { id, dateKey, slot }: Block) =>
  ask('DELETE', '/block', { scope, id, dateKey, slot });

export const saveFallback = (scope: Scope, fallback: Fallback) => ask('POST', '/fallback', { scope, ...fallback });
