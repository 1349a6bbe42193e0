import { join } from 'node:path';
import type { Page, Route } from 'playwright-core';
import { inOrder } from '../../app/pages/shared/inOrder.ts';
import { type OpenRundown, type PlaylistItem, TURN_HEADER, titleOf } from '../../app/shared/rundown.ts';

/** What pages call a rundown that has no name yet. */
const UNNAMED = 'New rundown';

type Words = Readonly<Record<string, unknown>>;
type Rows = Map<unknown, Words>;

const wordsOf = ({ f0, f1 }: Words): Words => ({ ...(f0 !== undefined && { f0 }), ...(f1 !== undefined && { f1 }) });
const rowsOf = (rows: readonly Words[]): Rows => new Map(rows.map((row) => [row.id, wordsOf(row)]));

/** A whole word, and the name of the rundown that its typist saw. */
interface Typed {
  title: string;
  row: number;
  field: 'f0' | 'f1';
  word: string;
  /** How many changes his page had sent by then. */
  after: number;
}

/** A change of a row that a page sent, and the turn of the rundown that it meant. */
interface Sent {
  turn: number;
  row: number;
  words: Words;
}

export interface SavedRundown {
  file: string;
  title: string;
  rows: Words[];
}

/**
 * Watches what people type at their pages, and knows what their rundowns must hold for it. One change after another passes
 * to the server, so that their order is certain.
 */
export class Diary {
  private readonly pages: { typed: Typed[]; sent: Sent[] }[] = [];
  private readonly road = inOrder();
  private readonly desk = new Desk();
  private readonly refused: string[] = [];

  async follow(page: Page): Promise<void> {
    const [typed, sent]: [Typed[], Sent[]] = [[], []];
    this.pages.push({ typed, sent });
    await page.exposeFunction('record', (word: Typed) => typed.push({ ...word, after: sent.length }));
    await page.addInitScript({ path: join(import.meta.dirname, 'diaryPage.js') });
    await page.route('**/api/playlist/*', (route) =>
      route.request().method() === 'POST' ? this.road(() => this.pass(route, sent)) : route.continue(),
    );
  }

  private async pass(route: Route, sent: Sent[]): Promise<void> {
    const request = route.request();
    const change = request.url().split('/').at(-1)!;
    const body = request.postDataJSON();
    const turn = Number((await request.headerValue(TURN_HEADER)) ?? this.desk.now.turn);
    if (change === 'update') sent.push({ turn, row: body.id, words: wordsOf(body) });
    const response = await route.fetch();
    const answer = await response.json();
    const rows = this.desk.rowsOfTurn(turn);
    if (!response.ok()) {
      if (change === 'update' && rows?.has(body.id)) this.refused.push(JSON.stringify({ body, answer }));
    } else if (change === 'open') this.desk.open(answer, answer.playlist);
    else if (change === 'save-as') this.desk.name(answer);
    else if (change === 'update') rows?.set(body.id, { ...rows.get(body.id), ...wordsOf(body) });
    else if (change === 'delete') rows?.delete(body.id);
    else if (change === 'add') rows?.set(answer.item.id, wordsOf(answer.item));
    await route.fulfill({ response });
  }

  /** What isn't where it was typed last. */
  missingFrom(saved: readonly SavedRundown[], onDesk: Words[]): string[] {
    const strayed = this.pages.flatMap(({ typed, sent }) => typed.flatMap((word) => this.strayed(word, sent)));
    return [...this.refused, ...strayed, ...this.desk.missingFrom([...saved, { file: UNNAMED, rows: onDesk }])];
  }

  /** Tells of a word that its page never sent, or not for the rundown that its typist saw. */
  private strayed({ title, row, field, word, after }: Typed, sent: Sent[]): string[] {
    const isMeant = ({ turn }: { turn: number }) => this.desk.wasCalled(turn, title);
    const changes = sent.filter((change) => change.row === row && field in change.words);
    const own = changes.filter(({ words }) => words[field] === word);
    if (own.some(isMeant)) return [];
    // What is typed over, taken back or deleted at once is never sent.
    const isGone = sent.slice(after).some((change) => changes.includes(change) && isMeant(change));
    if (!own.length && (isGone || this.desk.lacks(row, title))) return [];
    return [`${word} of “${title}”, row ${row}, was sent in turns [${own.map(({ turn }) => turn)}]`];
  }
}

/** The rundowns as the server must have them. */
class Desk {
  now: OpenRundown = { file: null, titles: {}, turn: 0, earlier: {}, by: '' };
  /** What the rundown of each turn was called. */
  private readonly titles = new Map([[0, new Set([UNNAMED])]]);
  /** By their files; while the one on the desk has none, it stands under what pages call it. */
  private readonly rundowns = new Map<string, Rows>([[UNNAMED, new Map()]]);

  rowsOfTurn(turn: number): Rows | undefined {
    const file = turn === this.now.turn ? (this.now.file ?? UNNAMED) : this.now.earlier[turn];
    return this.rundowns.get(file ?? '');
  }

  wasCalled = (turn: number, title: string) => this.titles.get(turn)!.has(title);

  /** Whether one of that title has no such row. */
  lacks(row: number, title: string): boolean {
    return [...this.titles.keys()].some((turn) => this.wasCalled(turn, title) && !this.rowsOfTurn(turn)?.has(row));
  }

  open(now: OpenRundown, rows: readonly PlaylistItem[]): void {
    const { turn } = this.now;
    if (now.turn === turn) return;
    const before = this.rowsOfTurn(turn)!;
    this.put(now);
    // What had no name got a file when it made room, unless it was empty.
    if (before.size) this.rundowns.set(now.earlier[turn] ?? `turn ${turn}`, before);
    const file = now.file ?? UNNAMED;
    if (!this.rundowns.has(file)) this.rundowns.set(file, rowsOf(rows));
  }

  name(now: OpenRundown): void {
    const rows = this.rowsOfTurn(now.turn);
    this.put(now);
    this.rundowns.set(now.file!, new Map(rows));
  }

  private put(now: OpenRundown): void {
    this.now = now;
    this.rundowns.delete(UNNAMED);
    const title = now.file ? titleOf(now.file, now.titles) : UNNAMED;
    this.titles.set(now.turn, new Set(this.titles.get(now.turn)).add(title));
  }

  /** Every row that isn't as it must be. */
  missingFrom(saved: readonly Pick<SavedRundown, 'file' | 'rows'>[]): string[] {
    const places = new Map(saved.map(({ file, rows }) => [file, rowsOf(rows)]));
    return [...this.rundowns].flatMap(([file, rows]) =>
      [...rows].flatMap(([id, words]) => {
        const found = places.get(file)?.get(id);
        if (found && Object.entries(words).every(([field, word]) => (found[field] ?? '') === (word ?? ''))) return [];
        return `${file}, row ${id}: ${JSON.stringify(words)}; found ${JSON.stringify(found)}`;
      }),
    );
  }
}
