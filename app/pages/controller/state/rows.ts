import type { OpenRundown } from '../../../shared/rundown.ts';
import { get } from '../../shared/api.ts';
import { keyOf, type Row } from '../model/rundown.ts';
import { attempt, type Desk, desk } from './desk.ts';
import { flushEdits, leaveEdits } from './edits.ts';
import { select } from './selection.ts';
import { type Answer, exchange, receive, send, show, timesSent } from './server.ts';

type OpenAnswer = OpenRundown & Answer;

/** The next rundown, which takes the desk together with its rows. */
let coming: OpenRundown | null = null;

export function onOpened(open: OpenRundown): void {
  if (open.turn === desk.get().turn) desk.set(open);
  else coming = open;
}

export function onRows(rows: Row[]): void {
  receive(rows, coming ? takeDesk(coming) : { savedAt: Date.now() });
}

export async function loadRundown(): Promise<void> {
  const before = timesSent();
  const answer = await attempt('The rundown could not be read', () => get<OpenAnswer>('/api/playlist/open'));
  if (!answer) return;
  if (timesSent() === before) show(answer.playlist, takeDesk(answer));
  else await loadRundown();
}

/** Puts another rundown on the desk of every controller; what stood there is kept. */
export async function openRundown(what: string, chosen: { file: string | null } | { playlistId: number }) {
  await flushEdits();
  const before = timesSent();
  const answer = await attempt(what, () => send<OpenAnswer>('open', chosen));
  if (!answer) return;
  if (timesSent() === before) show(answer.playlist, takeDesk(answer));
  const { selected, rows } = desk.get();
  if (selected === null && rows[0]) select(keyOf(rows[0]));
}

/** One that follows another names the turn of that one: it is meant for the same rundown. */
export async function change(what: string, path: string, body: object, turn = desk.get().turn) {
  await flushEdits();
  return exchange(what, path, body, turn);
}

function takeDesk({ file, titles, turn }: OpenRundown): Partial<Desk> {
  const before = desk.get().turn;
  coming = null;
  if (turn === before) return { file, titles };
  leaveEdits(turn);
  return { file, titles, turn, ...(before === null ? {} : UNTOUCHED) };
}

/** Nothing is selected under the hands of somebody who didn't open it: a key would put it on air. */
const UNTOUCHED = { savedAt: null, selected: null, marked: [], played: {}, steps: [], notice: null };
