import type { TypedOver } from '../../../../shared/rundown.ts';
import { ApiError } from '../../../shared/api.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { attempt, say } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { shortened } from '../../model/deck.ts';
import { numberIn, rowIn } from '../../model/scene.ts';
import { isDueWith } from '../../model/timeline.ts';
import { aimAtEdited } from '../air/aim.ts';
import { desk, forgetLoss, lose } from '../desk.ts';
import { exchange, laidOver, layOver, type Patch, send, takeOff, takeOffAll } from './server.ts';
import { rememberWriting } from './writing.ts';

interface Edits {
  /** The rundown that it was typed in. */
  turn: number | null;
  /** What was typed and is not stored yet, by row. */
  rows: Map<number, Typed>;
  /** What was typed last in each field, stored or not. */
  last: Map<number, Patch>;
  timer?: ReturnType<typeof setTimeout>;
}

interface Typed {
  patch: Patch;
  /** What the typist saw there before. When it was something else by then, the server tells whoever had typed that. */
  typedOver: Patch;
}

const STORE_MS = 300;
const RETRY_MS = 2000;
const TELL_MS = 700;

const nothing = (turn: number | null): Edits => ({ turn, rows: new Map(), last: new Map() });
let edits = nothing(null);
/** What somebody typed on with after another rundown had taken the desk. */
let late = nothing(null);

/** Shown at once, stored a moment later; nothing reaches the air before it is sent. */
export function edit(id: number, patch: Patch): void {
  const row = rowIn(desk.get(), String(id));
  if (!row) return;
  const isTiming = 'startOffset' in patch;
  if (isTiming && isDueWith(row, patch.startOffset, desk.get().runs, steady())) {
    say({ text: 'The timeline is past that start already. “In” plays the row now', problem: true });
    return;
  }
  rememberWriting(row, patch, (now, before) => type(now.id, before, now));
  type(id, patch, row);
  // Any controller may play it next.
  if (isTiming) void shareEdits();
}

/** What a row's file turns out to be is stored as well, but nobody has typed it: no key aims at the row for that. */
export function correct(id: number, patch: Patch): void {
  keep(edits, id, patch, patch);
  layOver(id, patch);
}

function type(id: number, patch: Patch, seen: Patch): void {
  keep(edits, id, patch, seen);
  edits.last.set(id, { ...edits.last.get(id), ...patch });
  for (const field of Object.keys(patch)) forgetLoss(`${id} ${field}`);
  layOver(id, patch);
  aimAtEdited(String(id));
}

/** A word that was begun in an earlier rundown belongs there to its end. */
export function typeOn(turn: number | null, id: number, patch: Patch): void {
  if (late.turn !== turn) late = nothing(turn);
  keep(late, id, patch, {});
}

function keep(typed: Edits, id: number, patch: Patch, seen: Patch): void {
  const before = typed.rows.get(id);
  const typedOver = { ...alike(patch, seen), ...before?.typedOver };
  typed.rows.set(id, { patch: { ...before?.patch, ...patch }, typedOver });
  storeIn(STORE_MS, typed);
}

/** The fields of one patch as another has them. */
const alike = (patch: Patch, other: Patch): Patch =>
  Object.fromEntries(Object.keys(patch).map((field) => [field, other[field]]));

/** Two typed into one field, and the other was later. Who puts his words back types over those, unseen as well. */
export function onTypedOver({ id, texts }: TypedOver): void {
  for (const [field, text] of Object.entries(texts)) {
    if (edits.last.get(id)?.[field] !== text) continue;
    lose(`${id} ${field}`, {
      text: `Row ${numberIn(desk.get(), String(id))}: “${shortened(text)}” was typed over elsewhere`,
      problem: true,
      action: { label: 'Put it back', run: () => type(id, { [field]: text }, {}) },
    });
  }
}

export function flushEdits(): Promise<unknown> {
  void storeInOrder(late);
  return storeInOrder(edits);
}

/**
 * What goes on air, or when, the other controllers have to know at once: their keys would offer to send what was there
 * before, and their timelines play it.
 */
export async function shareEdits(): Promise<void> {
  if (!laidOver().size) return;
  await flushEdits();
  await tellOthers();
}

/** Another rundown takes the desk: what was typed last belongs to the one before. */
export function leaveEdits(turn: number): void {
  void flushEdits();
  edits = nothing(turn);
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
  const stored = await Promise.all([...typed.rows].map(([id, each]) => store(typed, id, each)));
  if (stored.includes(false)) storeIn(RETRY_MS, typed);
  tellOthersIn(TELL_MS);
}

/** False when it is worth another try. */
async function store({ turn, rows }: Edits, id: number, { patch, typedOver }: Typed): Promise<boolean> {
  let refused = '';
  const answer = await attempt('The change is not stored yet', () =>
    send('update', { id, ...patch, typedOver }, { turn }).catch((error) => {
      refused = refusalOf(error);
      if (!refused) throw error;
      return {};
    }),
  );
  if (!answer) return false;
  const now = rows.get(id);
  const left = Object.fromEntries(Object.entries(now?.patch ?? {}).filter(([field, value]) => patch[field] !== value));
  rows.delete(id);
  if (refused) say({ text: `What was typed last is not stored: ${refused}`, problem: true });
  else if (Object.keys(left).length)
    rows.set(id, { patch: left, typedOver: alike(left, { ...now?.typedOver, ...patch }) });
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

/** Other controllers are not told of a changed row. Releasing a group that doesn't exist changes nothing and tells them. */
const TELLS_OTHERS = ['uncouple', { bucketId: 'none' }] as const;

/** What comes from then on has every word that was stored before. */
async function tellOthers(): Promise<void> {
  clearTimeout(tellTimer);
  const stored = laidOver();
  for (const id of edits.rows.keys()) stored.delete(id);
  if (await exchange('Other controllers do not know it yet', ...TELLS_OTHERS)) takeOff(stored);
  else tellOthersIn(RETRY_MS);
}

/** A page that closes still stores the last word. */
window.addEventListener('pagehide', () => {
  const { turn, rows } = edits;
  if (!rows.size) return;
  const closing = { turn, keepalive: true };
  for (const [id, { patch, typedOver }] of rows)
    void attempt('The last word', () => send('update', { id, ...patch, typedOver }, closing));
  void attempt('Other controllers', () => send(...TELLS_OTHERS, closing));
});
