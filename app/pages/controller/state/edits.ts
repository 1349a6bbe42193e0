import { TURN_HEADER } from '../../../shared/rundown.ts';
import { ApiError, request } from '../../shared/api.ts';
import type { Row } from '../model/rundown.ts';
import { rowIn } from '../model/scene.ts';
import { attempt, desk } from './desk.ts';
import { setAlarm } from './playout.ts';

/** What was typed and the server has not confirmed yet, by row. */
interface Edits {
  /** The rundown that it was typed in. */
  turn: number | null;
  rows: Map<number, Record<string, unknown>>;
  timer?: ReturnType<typeof setTimeout>;
}

const STORE_MS = 300;
const RETRY_MS = 2000;
const TELL_MS = 700;

let edits: Edits = { turn: null, rows: new Map() };

/** Edits lie over whatever the server sends. */
export const withEdits = (row: Row): Row => ({ ...row, ...edits.rows.get(row.id) });

/** Shown at once, stored a moment later; nothing reaches the air before it is sent. */
export function edit(id: number, patch: Record<string, unknown>): void {
  if (!rowIn(desk.get(), String(id))) return;
  edits.rows.set(id, { ...edits.rows.get(id), ...patch });
  desk.set({ rows: desk.get().rows.map((row) => (row.id === id ? { ...row, ...patch } : row)) });
  setAlarm();
  storeIn(STORE_MS, edits);
}

export const flushEdits = () => storeInOrder(edits);

/** Another rundown takes the desk: what was typed last belongs to the one before. */
export function leaveEdits(turn: number): void {
  void flushEdits();
  edits = { turn, rows: new Map() };
}

/** A change of the rundown, or of the earlier one that it was made in. */
export function send<Answer>(
  path: string,
  body: object,
  { turn = desk.get().turn, keepalive = false } = {},
): Promise<Answer> {
  return request<Answer>(`/api/playlist/${path}`, { body, headers: { [TURN_HEADER]: String(turn) }, keepalive });
}

function storeIn(ms: number, typed: Edits): void {
  clearTimeout(typed.timer);
  typed.timer = setTimeout(() => storeInOrder(typed), ms);
}

/** A word must not arrive before its beginning. */
let last: Promise<void> = Promise.resolve();

function storeInOrder(typed: Edits): Promise<void> {
  clearTimeout(typed.timer);
  last = last.then(() => storeAll(typed));
  return last;
}

async function storeAll(typed: Edits): Promise<void> {
  if (!typed.rows.size) return;
  const stored = await Promise.all([...typed.rows].map(([id, patch]) => store(typed, id, patch)));
  if (stored.includes(false)) storeIn(RETRY_MS, typed);
  tellOthersSoon();
}

/** False when it is worth another try. */
async function store({ turn, rows }: Edits, id: number, patch: Record<string, unknown>): Promise<boolean> {
  let refused = '';
  const answer = await attempt('The change is not stored yet', () =>
    send('update', { id, ...patch }, { turn }).catch((error) => {
      refused = refusalOf(error);
      if (!refused) throw error;
      return {};
    }),
  );
  if (!answer) return false;
  const left = Object.entries(rows.get(id) ?? {}).filter(([key, value]) => patch[key] !== value);
  if (left.length && !refused) rows.set(id, Object.fromEntries(left));
  else rows.delete(id);
  if (refused) desk.set({ notice: { text: `What was typed last is not stored: ${refused}`, problem: true } });
  return true;
}

/** Why the server will never take a change; empty when it may later. */
function refusalOf(error: unknown): string {
  if (!(error instanceof ApiError) || ![400, 404, 409, 413].includes(error.status)) return '';
  return error.status === 404 ? 'the row was deleted elsewhere' : error.message;
}

let tellTimer: ReturnType<typeof setTimeout> | undefined;

/** Other controllers are not told of a changed row. Releasing a group that doesn't exist changes nothing and tells them. */
function tellOthersSoon(): void {
  clearTimeout(tellTimer);
  tellTimer = setTimeout(() => attempt('Other controllers', () => send('uncouple', { bucketId: 'none' })), TELL_MS);
}

/** A page that closes still stores the last word. */
window.addEventListener('pagehide', () => {
  const { turn, rows } = edits;
  if (!rows.size) return;
  const closing = { turn, keepalive: true };
  for (const [id, patch] of rows) void attempt('The last word', () => send('update', { id, ...patch }, closing));
  void attempt('Other controllers', () => send('uncouple', { bucketId: 'none' }, closing));
});
