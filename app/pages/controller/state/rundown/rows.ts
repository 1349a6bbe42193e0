import { type OpenRundown, titleOf } from '../../../../shared/rundown.ts';
import { get } from '../../../shared/api.ts';
import { attempt, type Notice, say } from '../../../shared/notices.ts';
import { randomId } from '../../../shared/randomId.ts';
import { sleep } from '../../../shared/sleep.ts';
import { keyOf, type Row } from '../../model/rundown.ts';
import { rowIn } from '../../model/scene.ts';
import { type Desk, desk } from '../desk.ts';
import { flushEdits, leaveEdits } from './edits.ts';
import { type Answer, countSent, exchange, send, show, timesSent } from './server.ts';

type OpenAnswer = OpenRundown & Answer;

const RETRY_MS = 1000;

/** The next rundown, which takes the desk together with its rows. */
let coming: OpenRundown | null = null;

/** What this window is called among all that are open. */
const WINDOW = randomId();
/** The turn and the row that somebody worked with here last. Others may open several rundowns until he looks up. */
let worked: Pick<Desk, 'turn' | 'selected'> = { turn: null, selected: null };

/** Another rundown comes to the desk, or the one there got a name. */
export function onOpened(open: OpenRundown): void {
  countSent();
  const { file, titles, turn } = open;
  if (turn === desk.get().turn) desk.set({ file, titles, savedAt: Date.now() });
  else coming = open;
}

export function onRows(rows: Row[]): void {
  countSent();
  if (desk.get().turn === null) return; // nobody could say yet which rundown his words are for
  show(rows, coming ? takeDesk(coming, rows) : { savedAt: Date.now() });
}

/** Settles with the first rundown. What is added waits for it, or it would belong to none. */
export const firstRundown = new Promise<void>((resolve) => {
  const end = desk.subscribe(() => {
    if (desk.get().turn === null) return;
    end();
    resolve();
  });
});

export async function loadRundown(): Promise<void> {
  const before = timesSent();
  const answer = await attempt('The rundown could not be read', () => get<OpenAnswer>('/api/playlist/open'));
  const isLatest = timesSent() === before;
  // Where colleagues work all the time, there may not be a quiet moment for long.
  const isFirst = desk.get().turn === null && answer && answer.turn >= (coming?.turn ?? 0);
  if (answer && (isLatest || isFirst)) show(answer.playlist, takeDesk(answer, answer.playlist));
  if (answer && isLatest) return;
  if (!answer) await sleep(RETRY_MS);
  await loadRundown();
}

/** Puts another rundown on the desk of every controller; what stood there is kept. A caller from outside names its call. */
export async function openRundown(
  what: string,
  chosen: { file: string | null } | { playlistId: number },
  call?: string,
) {
  await flushEdits();
  const before = timesSent();
  const answer = await attempt(what, () => send<OpenAnswer>('open', { ...chosen, by: WINDOW }, call ? { call } : {}));
  if (answer && timesSent() === before) show(answer.playlist, takeDesk(answer, answer.playlist));
}

/** One that follows another names the turn of that one: it is meant for the same rundown. */
export async function change(what: string, path: string, body: object, turn = desk.get().turn) {
  await flushEdits();
  return exchange(what, path, body, turn);
}

function takeDesk(open: OpenRundown, rows: Row[]): Partial<Desk> {
  const { file, titles, turn } = open;
  const before = desk.get();
  coming = null;
  if (turn === before.turn) return { file, titles };
  leaveEdits(turn);
  if (before.turn === null) return { file, titles, turn };
  if (before.selected !== null) worked = { turn: before.turn, selected: before.selected };
  const opened = { file, titles, turn, savedAt: null, marked: [], fresh: null, played: {}, steps: [] };
  say(null);
  // Only who opened it finds a row selected: the keys of the others must not put it on air.
  if (open.by !== WINDOW) return { ...opened, selected: null, losses: lossBy(open) };
  const row = rowIn({ rows }, worked.selected) ?? rows[0];
  worked = { turn, selected: null };
  return { ...opened, selected: row ? keyOf(row) : null, losses: new Map() };
}

/** Who worked in another rundown reads what was opened, and has a way back. */
function lossBy({ file, titles, earlier }: OpenRundown): ReadonlyMap<string, Notice> {
  const text = `${file ? `“${titleOf(file, titles)}”` : 'A new rundown'} was opened elsewhere`;
  const left = earlier[worked.turn ?? ''];
  if (!left) return new Map([['rundown', { text }]]);
  if (left === file) return new Map();
  const run = () => openRundown('The rundown was not opened', { file: left });
  return new Map([
    ['rundown', { text, problem: true, action: { label: `Open “${titleOf(left, titles)}” again`, run } }],
  ]);
}
