import { formatDateKeyFromDate } from '../../shared/calendarDays.ts';
import type { Show } from '../../shared/show.ts';
import { wordsOf } from '../shared/api.ts';
import { keepLooking } from '../shared/keepLooking.ts';
import { openSocket } from '../shared/socket.ts';
import { createStore } from '../shared/store.ts';
import { readCalendar } from './calendar.ts';
import type { Calendar, Scope } from './model.ts';

export const DAYS = 7;
/** No event of a service elsewhere reaches this page. */
const LOOK_AGAIN_MS = 5000;

/** What the page shows, and why that may be old. Whatever is done on the page is done in this calendar. */
export const schedule = createStore<{ calendar: Calendar | null; problem: string }>({ calendar: null, problem: '' });

let question = { scope: 'team' as Scope, first: formatDateKeyFromDate(new Date()), days: DAYS };
/** What is being looked up, and whether somebody asked for it again meanwhile. */
let underWay: typeof question | null = null;
let isOutdated = false;
/** What is being changed here, or was last. */
let change: Promise<unknown> = Promise.resolve();

export function show(scope: Scope, first: string): void {
  question = { scope, first, days: DAYS };
  void look();
}

/** Looks up each question once at a time. The answer to an earlier one may come last, and is ignored. */
export async function look(): Promise<void> {
  isOutdated = true;
  if (underWay === question) return;
  const about = question;
  underWay = about;
  while (isOutdated && about === question) {
    isOutdated = false;
    await change;
    const last = change;
    const news = await readCalendar(about, schedule.get().calendar).then(
      (calendar) => ({ calendar, problem: '' }),
      (error) => ({ problem: wordsOf(error) }),
    );
    // From before a change, it would pass for a colleague's.
    if (last !== change) isOutdated = true;
    else if (about === question) schedule.set(news);
  }
  if (underWay === about) underWay = null;
}

/** Changes the calendar, and shows what it has then. */
export async function changeCalendar(run: () => Promise<unknown>): Promise<void> {
  const done = run();
  change = done.catch(() => {});
  await done;
  await look();
}

let told: Pick<Show, 'order' | 'runs'> = { order: [], runs: {} };
/** Between two rows of a timeline nothing may be on air. */
export const isUnderWay = () => told.order.length > 0 || Object.keys(told.runs).length > 0;

/** Nobody tells a page of what was booked before it is connected. */
export function stayUpToDate(): void {
  const socket = openSocket();
  const hearShow = (show: Show) => {
    told = show;
  };
  socket.on('connect', () => socket.emit('show:join', hearShow));
  socket.on('show', hearShow);
  for (const event of ['connect', 'playlist-scheduler:update'] as const) socket.on(event, look);
  window.addEventListener('focus', look);
  keepLooking(look, LOOK_AGAIN_MS);
}
