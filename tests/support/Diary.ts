import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { type OpenRundown, titleOf } from '../../app/shared/rundown.ts';

interface Typed {
  row: number;
  field: string;
  value: string;
}

/** What somebody did at a controller, and the rundown that it showed when he did it. */
interface Deed {
  at: number;
  /** When he pressed a key for it: a busy page is late. */
  from: number;
  /** When the server had answered it. */
  until?: number;
  title: string;
  rows: number[];
  typed?: Typed;
  deleted?: number;
  savedAs?: string;
  takesBack?: boolean;
}

export interface SavedRundown {
  title: string;
  rows: Record<string, unknown>[];
}

type Words = Map<string, unknown[]>;
type Rows = Map<number, Words>;

/** What a controller shows while its rundown has no name. */
const UNNAMED = 'New rundown';
const FIELDS: Record<string, string> = { Name: 'f0', Title: 'f1' };
/** A word typed while a colleague renames the rundown may reach the old name, the new one, or both. */
const NEAR_MS = 1500;
const ANYTHING = Symbol('anything');

/** Writes down what people do at controllers, and tells what their rundowns must hold for it. */
export class Diary {
  private readonly deeds: Deed[] = [];

  async follow(page: Page): Promise<void> {
    let naming: Deed | undefined;
    let takingBack: Deed | undefined;
    const ownDeeds: Deed[] = [];
    const note = (deed: Deed) => {
      for (const deeds of [ownDeeds, this.deeds]) deeds.push(deed);
    };
    await page.exposeFunction('record', (deed: Deed) => {
      if (deed.title !== takingBack?.title) takingBack = undefined;
      if (deed.savedAs) naming = deed;
      else if (deed.takesBack) takingBack = deed;
      else note(deed);
    });
    // Nobody types a word that comes back; it is stored as if somebody had. So is half a word on a busy page, but whole
    // ones end with a full stop.
    page.on('request', (request) => {
      if (!takingBack || !request.url().endsWith('/playlist/update')) return;
      const { id, ...words } = request.postDataJSON() as Record<string, unknown>;
      for (const [field, key] of Object.entries(FIELDS)) {
        const isSame = (typed?: Typed) => typed?.row === id && typed?.field === field;
        const last = ownDeeds.findLast(({ typed }) => isSame(typed))?.typed;
        const isWhole = key in words && (words[key] === null || /^$|\.$/.test(String(words[key])));
        if (last && isWhole && words[key] !== last.value)
          note({ ...takingBack, typed: { ...last, value: words[key] as string } });
      }
    });
    page.on('response', async (response) => {
      const now = Date.now();
      if (/(update|delete)$/.test(response.url())) {
        const { startTime } = response.request().timing();
        for (const deed of ownDeeds) if (deed.at < startTime) deed.until ??= now;
      }
      if (!response.url().endsWith('/save-as') || !response.ok() || !naming) return;
      const deed = naming;
      const { file, titles } = (await response.json()) as OpenRundown;
      this.deeds.push({ ...deed, savedAs: titleOf(file!, titles), until: now });
    });
    await page.addInitScript({ path: join(import.meta.dirname, 'diaryPage.js') });
  }

  /** Every word that isn't where it was typed last. */
  missingFrom(saved: SavedRundown[]): string[] {
    return [...this.expected()].flatMap(([title, rows]) => {
      const places = title === UNNAMED ? saved : saved.filter((rundown) => rundown.title === title);
      return [...rows].flatMap(([id, words]) => {
        const found = places.flatMap((place) => place.rows).filter((row) => row.id === id);
        if (found.some((row) => holds(row, words))) return [];
        const wanted = [...words].map(([field, values]) => `${field}: ${values.map(String).join(' or ')}`);
        return `${title}, row ${id}, ${wanted}; found ${JSON.stringify(found.map(({ f0, f1 }) => [f0, f1]))}`;
      });
    });
  }

  private expected(): Map<string, Rows> {
    const ledger = new Ledger();
    for (const deed of this.deeds.sort((a, b) => a.at - b.at)) ledger.enter(deed, this.namesAround(deed));
    return ledger.rundowns;
  }

  /** The other names that the rundown of a deed had at about that time. */
  private namesAround({ at, from, until = at, title, rows }: Deed): string[] {
    const names = new Set([title]);
    for (const deed of this.deeds) {
      const isMeanwhile = deed.from < until + NEAR_MS && from < (deed.until ?? deed.at) + NEAR_MS;
      const isNear = names.has(deed.title) && isMeanwhile;
      // Many are unnamed at first: their rows tell them apart.
      const isSame = deed.title !== UNNAMED || deed.rows.some((row) => rows.includes(row));
      if (deed.savedAs && isNear && isSame) names.add(deed.savedAs);
    }
    return [...names].slice(1);
  }
}

/** What each rundown must hold, by its name and row. */
class Ledger {
  readonly rundowns = new Map<string, Rows>();
  /** A colleague may still have typed into these rows. */
  private readonly deleted = new Map<string, Set<number>>();

  /** `others`: what the rundown was also called at about that time. */
  enter({ title, rows, typed, deleted, savedAs }: Deed, others: string[]): void {
    if (title !== UNNAMED || others.length) this.rows(UNNAMED).delete(typed?.row ?? deleted ?? 0);
    // Without a name there was no file: what belongs there went where the name was given.
    for (const name of title === UNNAMED && others.length ? others : [title, ...others]) {
      if (typed) this.type(name, typed, others.length > 0);
      if (deleted) this.delete(name, deleted);
    }
    if (savedAs && savedAs !== title) this.copy(title, savedAs, rows);
  }

  private rows(name: string): Rows {
    if (!this.rundowns.has(name)) this.rundowns.set(name, new Map());
    return this.rundowns.get(name)!;
  }

  private type(name: string, { row, field, value }: Typed, isUncertain: boolean): void {
    if (this.deleted.get(name)?.has(row)) return;
    const words: Words = this.rows(name).get(row) ?? new Map();
    const before = isUncertain ? (words.get(field) ?? [ANYTHING]) : [];
    this.rows(name).set(row, words.set(field, [...before, value]));
  }

  private delete(name: string, row: number): void {
    this.rows(name).delete(row);
    this.deleted.set(name, new Set(this.deleted.get(name)).add(row));
  }

  private copy(from: string, to: string, shown: number[]): void {
    const copied = [...this.rows(from)].filter(([row]) => shown.includes(row));
    this.rundowns.set(to, new Map(copied.map(([row, words]) => [row, new Map(words)])));
    this.deleted.set(to, new Set(this.deleted.get(from)));
    for (const [row] of from === UNNAMED ? copied : []) this.rows(UNNAMED).delete(row);
  }
}

const holds = (row: Record<string, unknown>, words: Words) =>
  [...words].every(([field, values]) => values.includes(ANYTHING) || values.includes(row[FIELDS[field]!] ?? null));
