import { withoutPictures } from '../../shared/socket.ts';
import { steady } from '../../shared/steady.ts';
import type { OnAir } from '../model/air.ts';
import { type Desk, desk } from './desk.ts';
import { socket } from './events.ts';

/** Where the show stands: the tab keeps it for its next load, and the server for controllers that come later. */
interface Show extends Pick<Desk, 'runs' | 'played' | 'current' | 'selected'> {
  air: [string, OnAir][];
  /** The clock by which its times are told, as it was kept. */
  now: number;
  /** Of what the tab and the server remember, the later one is right. */
  changedAt: number;
}

const SHARED = ['air', 'runs', 'played', 'current', 'inHand'] as const;
const KEPT = 'torva-show';
let changedAt = 0;

export function rememberShow(): void {
  const kept = sessionStorage.getItem(KEPT);
  if (kept) {
    const { show, at } = JSON.parse(kept) as { show: Show; at: number };
    take(show, Date.now() - at);
  }
  let before = desk.get();
  desk.subscribe(() => {
    const now = desk.get();
    const isNews = SHARED.some((part) => now[part] !== before[part]);
    const isSelection = now.selected !== before.selected;
    before = now;
    if (isNews) keepForAll();
    else if (isSelection) keep();
  });
}

function keep(): Show {
  const { air, runs, played, current, selected } = desk.get();
  const show: Show = withoutPictures({ air: [...air], runs, played, current, selected, now: steady(), changedAt });
  sessionStorage.setItem(KEPT, JSON.stringify({ show, at: Date.now() }));
  return show;
}

function keepForAll(): void {
  const { inHand } = desk.get();
  if (inHand) changedAt = Math.max(steady(), changedAt + 1);
  const show = keep();
  if (inHand && socket.connected) socket.emit('show:keep', show);
}

function take(show: Show, age: number): void {
  changedAt = show.changedAt;
  const lead = steady() - show.now - age;
  const shift = <Item>(times: Readonly<Record<string, Item>>, by: (item: Item) => Item) =>
    Object.fromEntries(Object.entries(times).map(([key, item]) => [key, by(item)]));
  desk.set({
    air: new Map(show.air.map(([key, item]) => [key, { ...item, since: item.since + lead }])),
    runs: shift(show.runs, (run) => ({ ...run, startedAt: run.startedAt + lead })),
    played: shift(show.played, (at) => at + lead),
    current: show.current,
    selected: desk.get().selected ?? show.selected,
  });
}

/** The server tells it before each change: what was kept until then is old. */
socket.on('show:changes', (heard: () => void) => heard());

/** In so short a time nobody else has changed the show, unless the server knows of it. */
const BRIEF_MS = 30_000;
let lostAt = 0;
socket.on('disconnect', () => {
  lostAt = Date.now();
});

/**
 * Goes on where the show stands by now, however late a busy server tells it: whoever gave up would put an empty show in
 * its place. Tells whether that is certain, and by how much its times may be too late.
 */
export function recallShow(then: (isCertain: boolean, doubt: number) => void): void {
  const askedAt = steady();
  socket.emit('show:recall', (kept: { show: Show; age: number } | null) => {
    const isKnown = Boolean(kept && kept.show.changedAt >= changedAt);
    if (isKnown) take(kept!.show, kept!.age);
    else keepForAll();
    then(isKnown || Date.now() - lostAt < BRIEF_MS, steady() - askedAt);
  });
}
