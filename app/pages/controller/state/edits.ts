import { ApiError } from '../../shared/api.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { rowIn } from '../model/scene.ts';
import { aimAtEdited } from './aim.ts';
import { attempt, desk } from './desk.ts';
import { exchange, laidOver, layOver, send, takeOff, takeOffAll } from './server.ts';

/** What was typed and is not stored yet, by row. */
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

/** Shown at once, stored a moment later; nothing reaches the air before it is sent. */
export function edit(id: number, patch: Record<string, unknown>): void {
  if (!rowIn(desk.get(), String(id))) return;
  edits.rows.set(id, { ...edits.rows.get(id), ...patch });
  layOver(id, patch);
  aimAtEdited(String(id));
  storeIn(STORE_MS, edits);
}

export const flushEdits = () => storeInOrder(edits);

/** Another rundown takes the desk: what was typed last belongs to the one before. */
export function leaveEdits(turn: number): void {
  void flushEdits();
  edits = { turn, rows: new Map() };
  takeOffAll();
}

function storeIn(ms: number, typed: Edits): void {
  clearTimeout(typed.timer);
  typed.timer = setTimeout(() => storeInOrder(typed), ms);
}

/** A word must not arrive before its beginning. */
const road = inOrder();

function storeInOrder(typed: Edits): Promise<unknown> {
  clearTimeout(typed.timer);
  return road(() => storeAll(typed));
}

async function storeAll(typed: Edits): Promise<void> {
  if (!typed.rows.size) return;
  const stored = await Promise.all([...typed.rows].map(([id, patch]) => store(typed, id, patch)));
  if (stored.includes(false)) storeIn(RETRY_MS, typed);
  tellOthersIn(TELL_MS);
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

function tellOthersIn(ms: number): void {
  clearTimeout(tellTimer);
  tellTimer = setTimeout(tellOthers, ms);
}

/**
 * Other controllers are not told of a changed row. Releasing a group that doesn't exist changes nothing and tells them;
 * what comes from then on has every word that was stored before.
 */
async function tellOthers(): Promise<void> {
  const stored = laidOver();
  for (const id of edits.rows.keys()) stored.delete(id);
  if (await exchange('Other controllers do not know it yet', 'uncouple', { bucketId: 'none' })) takeOff(stored);
  else tellOthersIn(RETRY_MS);
}

/** A page that closes still stores the last word. */
window.addEventListener('pagehide', () => {
  const { turn, rows } = edits;
  if (!rows.size) return;
  const closing = { turn, keepalive: true };
  for (const [id, patch] of rows) void attempt('The last word', () => send('update', { id, ...patch }, closing));
  void attempt('Other controllers', () => send('uncouple', { bucketId: 'none' }, closing));
});
