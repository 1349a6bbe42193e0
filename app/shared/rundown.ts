import type { RenderTarget } from './protocol.ts';
import type { Destination } from './switchers.ts';

/** One row of a rundown, with the keys of its data laid over. Pages name a row by `id`. */
export interface PlaylistItem {
  /** The row's key in the database. */
  itemId: number;
  template: string;
  /** "x,y,origin" */
  placement: string;
  renderTarget: RenderTarget;
  /** Seconds on air; 0 holds the row until it is taken out. */
  duration: number | null;
  /** The template's field keys, separated by commas. */
  fields: string;
  poolId: number | null;
  /** The timeline group of the row. */
  bucketId: string | null;
  /** The stored JSON text of the keys that are laid over. */
  data: string | null;
  id: number;
  position: number | null;
  [field: string]: unknown;
}

/** A row without a graphic: information for the operator, or an action. */
export const INFO_TEMPLATE = '__info__';
/** The keys by which a row without a graphic says what the desktop does; without `action` it is a note. */
export type ActionRow = WebPageRow | SwitcherRow;

export interface WebPageRow {
  action: 'web';
  url: string;
  /** Below zero behind the graphics, else over them. */
  priority: number;
}

export interface SwitcherRow {
  action: 'switcher';
  /** Ids are those of one account: elsewhere the name says which one is meant. */
  switcher: { id: number; name: string };
  destination: Destination;
  /** An input, one of Torva's layouts, or a composition that was saved on the switcher. */
  choice: { kind: 'input' | 'layout' | 'state'; id: string; name: string };
  /** What stands in the layout, by its slots. */
  sources: Readonly<Record<string, { id: string; label: string }>>;
  /** Where the layout is built; empty for any that is free. */
  output: string;
}

/** More rows than a day of broadcasting has. All are written in one go, which holds up the outputs. */
export const MOST_ROWS = 2000;

/** How long a row stays on air for which neither it nor its template tells a length. */
export const DEFAULT_SECONDS = 5;

/** A media clip that a switcher plays. */
export const CLIP_TEMPLATE = '__tricaster__';

/** What an account has on its desk: the working rundown, and the saved one that it is. */
export interface OpenRundown {
  /** The saved rundown that follows every change; null while the working one has no name. */
  file: string | null;
  titles: Titles;
  /** Counts the rundowns that were opened. */
  turn: number;
  /** Where those of earlier turns are saved; null for one that had no rows. */
  earlier: Readonly<Record<string, string | null>>;
  /** The window that opened this one, as it calls itself; empty for anybody else. */
  by: string;
}

/** What people call their saved rundowns: the server keeps file names in plain letters. */
export type Titles = Readonly<Record<string, string>>;

export const titleOf = (file: string, titles: Titles) => titles[file] ?? file.replace(/\.json$/i, '');

/** Texts of a row that somebody typed over without having seen them. */
export interface TypedOver {
  id: number;
  texts: Readonly<Record<string, string>>;
}

/** Carries the turn in which a change was made: one that comes late still reaches the rundown it was made in. */
export const TURN_HEADER = 'X-Torva-Rundown-Turn';
