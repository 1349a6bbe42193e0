import type { Air } from './air.ts';
import type { Look } from './command.ts';
import { keyOf, type Line, linesOf, type Row } from './rundown.ts';
import { nameOf, type Template, wordsOn } from './templates.ts';
import type { Run } from './timeline.ts';

/** Everything the operator's next action depends on. */
export interface Scene {
  rows: Row[];
  templates: ReadonlyMap<string, Template>;
  air: Air;
  look: Look;
  /** Running timelines by group id. */
  runs: Readonly<Record<string, Run>>;
  /** A row, a group, or a graphic on air that has no row any more. */
  selected: string | null;
  /** The operator selected it by hand, after the last graphic was played: it is prepared. */
  picked: boolean;
  /** The graphic that was put on air last. */
  current: string | null;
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

/** What an operator calls a graphic: the name it was given, else what it says, else its kind. */
export function titleIn({ rows, templates, air }: Pick<Scene, 'rows' | 'templates' | 'air'>, key: string): string {
  const values = air.get(key)?.command;
  const row = rowIn({ rows }, key) ?? ({ template: values?.template ?? '', fields: '' } as Row);
  const template = templates.get(row.template);
  if (typeof row.rowName === 'string' && row.rowName) return row.rowName;
  return wordsOn(row, template, values)[0] || nameOf(row, template);
}
