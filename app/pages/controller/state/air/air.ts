import { type Air, endOf } from '../../../../shared/air.ts';
import type { AirTrouble, PictureReport } from '../../../../shared/protocol.ts';
import { type Memory, onClock, type Show, WENT_BY_ITSELF } from '../../../../shared/show.ts';
import { get, request } from '../../../shared/api.ts';
import { type Claim, say, unsay, unsayUntrue } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { titleIn } from '../../model/scene.ts';
import { type Desk, desk } from '../desk.ts';
import { tellTrouble } from '../diagnostics.ts';
import { askForPictures, isFresh, socket } from '../events.ts';
import { selectFirst } from '../rundown/selection.ts';

/** Which telling of the server this desk holds. */
let held: Pick<Show, 'life' | 'changes'> = { life: '', changes: 0 };

/** How far this page's clock is ahead of the server's. Each telling was under way for a while, so the least counts. */
let ahead = Number.POSITIVE_INFINITY;

/** A time of this page, as the server reads it; nothing before that has told its own. */
export const onServerClock = (at: number) => (Number.isFinite(ahead) ? at - ahead : undefined);

/** The server knows the show; a controller holds what it was told last, with all times on its own clock. */
export function followShow(): void {
  socket.on('connect', () => {
    join();
    askForPictures();
  });
  socket.on('show', (told: Show) => {
    if (told.isWhole || (told.life === held.life && told.changes === held.changes + 1)) take(told);
    else if (told.life === held.life && told.changes > held.changes) join();
  });
}

const join = () => socket.emit('show:join', (told: Show) => void meet(told));

/** For a page whose event channel is away. False: the next look asks again. */
export async function readShow(): Promise<boolean> {
  const told = await get<Show>('/api/show').catch(() => null);
  if (told) await meet(told);
  return told !== null;
}

/** A server that began anew learns from here what was on air, unless that could be an old story. */
async function meet(told: Show): Promise<void> {
  const isNewServer = held.life !== '' && told.life !== held.life;
  if (!isNewServer || !isFresh()) return take(told);
  const joined = await request<Show>('/api/show', { body: memory() }).catch(() => told);
  take(joined);
}

function memory(): Memory {
  const { air, played, latest, runs } = desk.get();
  return { now: steady(), items: [...air], played: Object.entries(played), latest, runs };
}

export function take(news: Show): void {
  const isSameServer = news.life === held.life;
  ahead = Math.min(steady() - news.now, isSameServer ? ahead : Number.POSITIVE_INFINITY);
  if (news.isWhole && isSameServer && news.changes <= held.changes) return;
  held = { life: news.life, changes: news.changes };
  const told = onClock(news, steady());
  const before = desk.get();
  const items = new Map(told.isWhole ? told.items : [...before.air, ...told.items]);
  const air = new Map(told.order.flatMap((key) => (items.has(key) ? [[key, items.get(key)!]] : [])));
  const played = { ...(told.isWhole ? {} : before.played), ...Object.fromEntries(told.played) };
  const { runs, silent, muted, latest, desktop = told.isWhole ? null : before.desktop } = told;
  const sent = before.sent.filter(({ id }) => id !== told.by);
  const ended = { ...before.ended, ...endsOf(before, air) };
  const show = { air, silent, muted, played, ended, runs, latest, sent, desktop };
  desk.set({ ...show, isAware: true });
  unsayUntrue(air);
  tellTrouble(told.trouble);
  if (!before.isAware) selectFirst();
  sayWhatFailed(before, told.brokeOff);
}

function sayWhatFailed(before: Desk, brokeOff?: string): void {
  const sayOf = (row: string, says: string, isTrue: Claim) =>
    say({ text: `${titleIn(before, row)} ${says}`, problem: true, isTrue });
  if (brokeOff) sayOf(brokeOff, WENT_BY_ITSELF, (air) => !air.has(brokeOff));
  if (!before.isAware) return; // those are old stories
  const wordsOf = (row: string, { desktop } = desk.get()) => desktop?.outcomes[row]?.says;
  for (const row of Object.keys(desk.get().desktop?.outcomes ?? {})) {
    const says = wordsOf(row);
    if (says && says !== wordsOf(row, before)) sayOf(row, says, () => wordsOf(row) === says);
  }
}

/** Its end was this near when it went: nobody has taken it out. */
const NEARLY_MS = 500;

function endsOf(before: Desk, air: Air): Desk['ended'] {
  const gone = [...before.air].filter(([key]) => !air.has(key));
  const ends = gone.map(([key, item]) => {
    const isOver = steady() > (endOf(item) ?? Number.POSITIVE_INFINITY) - NEARLY_MS;
    return [key, { title: titleIn(before, key), since: item.since, isOver }];
  });
  return Object.fromEntries(ends);
}

export function onTrouble({ row, trouble, isOver }: AirTrouble): void {
  const text = `${titleIn(desk.get(), row)} ${trouble}`;
  if (isOver) unsay(text);
  else say({ text, problem: true });
}

export function onPicture(picture: PictureReport): void {
  const { pictures } = desk.get();
  const { output, isPainted } = picture;
  if (isPainted || !pictures[output]?.isPainted) desk.set({ pictures: { ...pictures, [output]: picture } });
}
