import { type Air, OUTPUTS, type Output } from '../../../shared/air.ts';
import { asText } from '../../../shared/looseValues.ts';
import { type GraphicCommand, type PictureReport, TEST_PICTURE } from '../../../shared/protocol.ts';
import { INFO_TEMPLATE } from '../../../shared/rundown.ts';
import type { DesktopRows, Run } from '../../../shared/show.ts';
import { fileName } from '../../shared/media/files.ts';
import type { Look } from './command.ts';
import { titleOf } from './names.ts';
import { keyOf, type Line, linesOf, type Row } from './rundown.ts';
import type { Template } from './templates.ts';

/**
 * What the keys of this window are aimed at, beside "In", which plays the selected row. It changes only when somebody
 * does something here: whatever else happens, no key comes to mean another graphic while a finger is on its way.
 */
export interface Aim {
  /** The graphic that goes out. */
  out: string | null;
  /** The row that is played next. */
  next: string | null;
  /** The row whose changes are sent. */
  send: string | null;
  /** Since when; what was played later wasn't waited for. */
  at: number;
}

interface Ended {
  /** What it was called there. */
  title: string;
  /** Since when it had been on air. */
  since: number;
  /** Its time was over. */
  isOver: boolean;
}

/** Everything the operator's next action depends on. */
export interface Scene {
  rows: Row[];
  templates: ReadonlyMap<string, Template>;
  /** Why files of clips can't be played, by `fileKey`. */
  faults: ReadonlyMap<string, string>;
  air: Air;
  look: Look;
  /** Running timelines by group id. */
  runs: Readonly<Record<string, Run>>;
  /** The server answers. Without it no key can do what it says. */
  contact: boolean;
  /** What each output shows, as far as its pages have told. */
  pictures: { readonly [output in Output]?: PictureReport };
  /** The music that is heard on each, by its name. */
  music: { readonly [output in Output]?: string };
  /** A row, a group, or a graphic on air that has no row any more. */
  selected: string | null;
  /** The operator selected it by hand, after the last graphic was played: it is prepared. */
  picked: boolean;
  /** The row that was just added, until it stands in the rundown or somebody has chosen another one. */
  fresh: string | null;
  /** The row that a key of this window played last. */
  current: string | null;
  /** The group whose timeline a key of this window has started since. */
  started: string | null;
  aim: Aim;
  /** When rows last went out, as the server told it: what this window is taking out isn't among them yet. */
  played: Readonly<Record<string, number>>;
  /** Null until they have been read. */
  switchers: readonly { id: number; name: string }[] | null;
  /** What the desktop does for rows; null where there is none. */
  desktop: DesktopRows | null;
  /** What went out while this window was there. */
  ended: Readonly<Record<string, Ended>>;
}

let shown: { rows: Row[]; lines: Line[] } = { rows: [], lines: [] };

/** The lines of a rundown, laid out once for each state of its rows. */
export function linesIn(rows: Row[]): Line[] {
  if (shown.rows !== rows) shown = { rows, lines: linesOf(rows) };
  return shown.lines;
}

/** Rows as they are shown, those of folded groups included. */
export const rowsInOrder = (rows: Row[]): Row[] =>
  linesIn(rows).flatMap((line) => (line.kind === 'row' ? line.row : line.group.collapsed ? line.group.rows : []));

export const rowIn = ({ rows }: Pick<Scene, 'rows'>, key: string | null) => rows.find((row) => keyOf(row) === key);

/** Outputs that send the test picture. */
export const testPicturesIn = ({ pictures }: Pick<Scene, 'pictures'>): Output[] =>
  OUTPUTS.filter((output) => pictures[output]?.besides.includes(TEST_PICTURE));

/** The number of a row; what is on air and has no row any more goes by its title. */
export function numberIn(scene: Pick<Scene, 'rows' | 'templates' | 'air'>, key: string): string {
  const at = rowsInOrder(scene.rows).findIndex((row) => keyOf(row) === key);
  return at < 0 ? titleIn(scene, key) : String(at + 1);
}

/** Rows with the same words are told apart by their numbers. */
export function namedIn(scene: Pick<Scene, 'rows' | 'templates' | 'air'>, key: string): string {
  return rowIn(scene, key) ? `${numberIn(scene, key)} ${titleIn(scene, key)}` : titleIn(scene, key);
}

type Named = Pick<Scene, 'rows' | 'templates' | 'air'> & Partial<Pick<Scene, 'ended'>>;

/** What a row is called, also one that is or was on air and not in the rundown. */
export function titleIn({ rows, templates, air, ended }: Named, key: string): string {
  const values = air.get(key)?.command;
  const row = rowIn({ rows }, key);
  if (!row && !values && ended?.[key]) return ended[key].title;
  if (!row && values?.ndiVideo) return asText(values.ndiVideo.name) || fileName(asText(values.ndiVideo.path)) || 'Clip';
  const named = row ?? standInFor(values);
  return titleOf(named, templates.get(named.template), values);
}

/** For what is on air and has no row here any more. */
function standInFor({ template = '', action }: Partial<GraphicCommand> = {}): Row {
  const row: Partial<Row> = { template: template || (action ? INFO_TEMPLATE : ''), action, fields: '' };
  return row as Row;
}
