import { TURN_HEADER } from '../../../../shared/rundown.ts';
import { CALL_HEADER } from '../../../../shared/show.ts';
import { request } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import type { Row } from '../../model/rundown.ts';
import { type Desk, desk } from '../desk.ts';

/** New values of a row's fields. */
export type Patch = Record<string, unknown>;

export interface Answer {
  playlist: Row[];
  [key: string]: unknown;
}

/** A request about the rundown on the desk, or about an earlier one. */
export function send<Reply>(
  path: string,
  body: object,
  { turn = desk.get().turn, keepalive = false, call = '' } = {},
): Promise<Reply> {
  const headers = { [TURN_HEADER]: String(turn), ...(call && { [CALL_HEADER]: call }) };
  return request<Reply>(`/api/playlist/${path}`, { body, headers, keepalive });
}

/** The same, and the rundown that comes back is shown. */
export async function exchange(
  what: string,
  path: string,
  body: object,
  turn = desk.get().turn,
): Promise<Answer | undefined> {
  const before = timesSent();
  const answer = await attempt(what, () => send<Answer>(path, body, { turn }));
  if (answer && timesSent() === before && turn === desk.get().turn) show(answer.playlist);
  return answer;
}

let sent: Row[] = [];
let times = 0;

/** An answer may be older than what the server has sent by itself since the question. */
export const timesSent = () => times;
export const countSent = () => {
  times += 1;
};

/** Rows that did not change stay the same objects, so only changed ones are drawn. */
export function show(rows: Row[], also: Partial<Desk> = {}): void {
  sent = rows;
  const before = new Map(desk.get().rows.map((row) => [row.id, row]));
  const next = rows.map(({ data: _, ...row }) => {
    const now = { ...row, ...typed.get(row.id) } as Row;
    const old = before.get(row.id);
    return old && same(old, now) ? old : now;
  });
  desk.set({ ...also, rows: next });
}

function same(a: Row, b: Row): boolean {
  const keys = Object.keys(b);
  if (keys.length !== Object.keys(a).length) return false;
  return keys.every((key) => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]));
}

/** What was typed lies over what the server sends: that may have been under way when the word was stored. */
let typed = new Map<number, Patch>();

export function layOver(id: number, patch: Patch): void {
  typed.set(id, { ...typed.get(id), ...patch });
  desk.set({ rows: desk.get().rows.map((row) => (row.id === id ? { ...row, ...patch } : row)) });
}

export const laidOver = () => new Map(typed);

/** Lets go of what was laid over, except where somebody has typed on. */
export function takeOff(patches: ReadonlyMap<number, Patch>): void {
  for (const [id, patch] of patches) if (typed.get(id) === patch) typed.delete(id);
  show(sent);
}

export function takeOffAll(): void {
  typed = new Map();
}
