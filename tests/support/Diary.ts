import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { type OpenRundown, titleOf } from '../../app/shared/rundown.ts';

/** What somebody did at a controller, and the rundown that it showed when he did it. */
interface Deed {
  at: number;
  title: string;
  rows: number[];
  typed?: { row: number; field: string; value: string };
  deleted?: number;
  savedAs?: string;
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
    await page.exposeFunction('record', (deed: Deed) => {
      if (deed.savedAs) naming = deed;
      else this.deeds.push(deed);
    });
    page.on('response', async (response) => {
      if (!response.url().endsWith('/save-as') || !response.ok() || !naming) return;
      const deed = naming;
      const { file, titles } = (await response.json()) as OpenRundown;
      this.deeds.push({ ...deed, savedAs: titleOf(file!, titles) });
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
    const rundowns = new Map<string, Rows>();
    const deleted = new Set<string>();
    const rowsOf = (title: string) => {
      if (!rundowns.has(title)) rundowns.set(title, new Map());
      return rundowns.get(title)!;
    };
    for (const deed of this.deeds.sort((a, b) => a.at - b.at)) {
      const { title, typed, savedAs } = deed;
      const heirs = this.namesAround(deed);
      if (typed) {
        for (const name of [title, ...heirs]) {
          if (deleted.has(`${name} ${typed.row}`)) continue;
          const words: Words = rowsOf(name).get(typed.row) ?? new Map();
          const before = heirs.length ? (words.get(typed.field) ?? [ANYTHING]) : [];
          rowsOf(name).set(typed.row, words.set(typed.field, [...before, typed.value]));
        }
        if (title !== UNNAMED) rowsOf(UNNAMED).delete(typed.row);
      }
      for (const name of deed.deleted ? [title, ...heirs] : []) {
        rowsOf(name).delete(deed.deleted!);
        deleted.add(`${name} ${deed.deleted}`);
      }
      if (!savedAs || savedAs === title) continue;
      const copied = [...rowsOf(title)].filter(([id]) => deed.rows.includes(id));
      rundowns.set(savedAs, new Map(copied.map(([id, words]) => [id, new Map(words)])));
      for (const [id] of title === UNNAMED ? copied : []) rowsOf(UNNAMED).delete(id);
    }
    return rundowns;
  }

  /** The other names that the rundown of a deed had at about that time. */
  private namesAround({ at, title }: Deed): string[] {
    const names = new Set([title]);
    for (const deed of this.deeds) {
      if (deed.savedAs && names.has(deed.title) && Math.abs(deed.at - at) < NEAR_MS) names.add(deed.savedAs);
    }
    return [...names].slice(1);
  }
}

const holds = (row: Record<string, unknown>, words: Words) =>
  [...words].every(([field, values]) => values.includes(ANYTHING) || values.includes(row[FIELDS[field]!]));
