import type { OpenRundown } from '../../../shared/rundown.ts';
import { get } from '../../shared/api.ts';
import { keyOf, type Row } from '../model/rundown.ts';
import { attempt, type Desk, desk } from './desk.ts';
import { flushEdits, leaveEdits, send, withEdits } from './edits.ts';
import { setAlarm } from './playout.ts';
import { select } from './selection.ts';

interface Answer {
  playlist: Row[];
  [key: string]: unknown;
}
type OpenAnswer = OpenRundown & Answer;

/** How often the server sent the rundown. What it answers to a request may be older than what it sent meanwhile. */
let sent = 0;
/** The next rundown, which takes the desk together with its rows. */
let coming: OpenRundown | null = null;

export function onOpened(open: OpenRundown): void {
  if (open.turn === desk.get().turn) desk.set(open);
  else coming = open;
}

export function onRows(rows: Row[]): void {
  sent += 1;
  if (coming) putOnDesk(coming, rows);
  else show(rows, { savedAt: Date.now() });
}

export async function loadRundown(): Promise<void> {
  const before = sent;
  const answer = await attempt('The rundown could not be read', () => get<OpenAnswer>('/api/playlist/open'));
  if (!answer) return;
  if (sent === before) putOnDesk(answer, answer.playlist);
  else await loadRundown();
}

/** Puts another rundown on the desk of every controller; what stood there is kept. */
export async function openRundown(what: string, chosen: { file: string | null } | { playlistId: number }) {
  await flushEdits();
  const before = sent;
  const answer = await attempt(what, () => send<OpenAnswer>('open', chosen));
  if (!answer) return;
  if (sent === before) putOnDesk(answer, answer.playlist);
  const { selected, rows } = desk.get();
  if (selected === null && rows[0]) select(keyOf(rows[0]));
}

/** One that follows another names the turn of that one: it is meant for the same rundown. */
export async function change(
  what: string,
  path: string,
  body: object,
  turn = desk.get().turn,
): Promise<Answer | undefined> {
  await flushEdits();
  const before = sent;
  const answer = await attempt(what, () => send<Answer>(path, body, { turn }));
  if (answer && sent === before && turn === desk.get().turn) show(answer.playlist);
  return answer;
}

function putOnDesk({ file, titles, turn }: OpenRundown, rows: Row[]): void {
  const before = desk.get().turn;
  coming = null;
  if (turn === before) {
    show(rows, { file, titles });
    return;
  }
  leaveEdits(turn);
  show(rows, { file, titles, turn, ...(before === null ? {} : FRESH) });
}

/** Nothing is selected under the hands of somebody who didn't open it: a key would put it on air. */
const FRESH = { savedAt: null, selected: null, marked: [], played: {}, deleted: [], notice: null };

/** Rows that did not change stay the same objects, so only changed ones are drawn. */
function show(rows: Row[], also: Partial<Desk> = {}): void {
  const before = new Map(desk.get().rows.map((row) => [row.id, row]));
  const next = rows.map(({ data: _, ...row }) => {
    const now = withEdits(row as Row);
    const old = before.get(row.id);
    return old && same(old, now) ? old : now;
  });
  desk.set({ ...also, rows: next, loaded: true });
  setAlarm();
}

function same(a: Row, b: Row): boolean {
  const keys = Object.keys(b);
  if (keys.length !== Object.keys(a).length) return false;
  return keys.every((key) => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]));
}
