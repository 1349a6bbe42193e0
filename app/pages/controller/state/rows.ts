import type { OpenRundown } from '../../../shared/rundown.ts';
import { get } from '../../shared/api.ts';
import { keyOf, type Row } from '../model/rundown.ts';
import { attempt, type Desk, desk } from './desk.ts';
import { flushEdits, leaveEdits } from './edits.ts';
import { type Answer, countSent, exchange, send, show, timesSent } from './server.ts';

type OpenAnswer = OpenRundown & Answer;

/** The next rundown, which takes the desk together with its rows. */
let coming: OpenRundown | null = null;
let isOpening = false;

/** Another rundown comes to the desk, or the one there got a name. */
export function onOpened(open: OpenRundown): void {
  countSent();
  if (open.turn === desk.get().turn) desk.set({ ...open, savedAt: Date.now() });
  else coming = open;
}

export function onRows(rows: Row[]): void {
  countSent();
  show(rows, coming ? takeDesk(coming, rows) : { savedAt: Date.now() });
}

export async function loadRundown(): Promise<void> {
  const before = timesSent();
  const answer = await attempt('The rundown could not be read', () => get<OpenAnswer>('/api/playlist/open'));
  if (!answer) return;
  if (timesSent() === before) show(answer.playlist, takeDesk(answer, answer.playlist));
  else await loadRundown();
}

/** Puts another rundown on the desk of every controller; what stood there is kept. A caller from outside names its call. */
export async function openRundown(
  what: string,
  chosen: { file: string | null } | { playlistId: number },
  call?: string,
) {
  await flushEdits();
  const before = timesSent();
  isOpening = true;
  const answer = await attempt(what, () => send<OpenAnswer>('open', chosen, call ? { call } : {}));
  if (answer && timesSent() === before) show(answer.playlist, takeDesk(answer, answer.playlist));
  if (!answer || answer.turn === desk.get().turn) isOpening = false;
}

/** One that follows another names the turn of that one: it is meant for the same rundown. */
export async function change(what: string, path: string, body: object, turn = desk.get().turn) {
  await flushEdits();
  return exchange(what, path, body, turn);
}

function takeDesk({ file, titles, turn }: OpenRundown, rows: Row[]): Partial<Desk> {
  const before = desk.get().turn;
  coming = null;
  if (turn === before) return { file, titles };
  leaveEdits(turn);
  if (before === null) return { file, titles, turn };
  // Only who opened it finds a row selected: the keys of the others must not put it on air.
  const selected = isOpening && rows[0] ? keyOf(rows[0]) : null;
  isOpening = false;
  return { file, titles, turn, selected, savedAt: null, marked: [], played: {}, steps: [], notice: null };
}
