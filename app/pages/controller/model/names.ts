import { plainName } from '../../../shared/templateNames.ts';
import { clipIn, clipKind } from './clip.ts';
import { type Cut, cutIn, sourcesIn } from './cut.ts';
import type { FieldSchema } from './field.ts';
import { layerOf, shortAddress } from './page.ts';
import { isMovedAsWhole, isPlaced, readPlacement, spotOf } from './placement.ts';
import { type Row, typeOf } from './rundown.ts';
import { fieldsOf, type Template } from './templates.ts';
import { textOf, valueIn } from './values.ts';

/** The two lines that tell an operator what a row puts on the screen. */
export function wordsOn(row: Row, template: Template | undefined, values: Record<string, unknown> = row): string[] {
  const type = typeOf(row);
  if (type === 'note') return [String(row.f0 ?? '')];
  if (type === 'clip') return [clipIn(row).name];
  if (type === 'page') return [shortAddress(values), row.rowName ? layerOf(row) : ''];
  if (type === 'cut') return wordsOfCut(cutIn(row));
  const texts = fieldsOf(template, row)
    .filter(({ kind, hidden }) => ['text', 'lines', 'list'].includes(kind) && !hidden)
    .flatMap((field) => textOf(field, valueIn(values, field), isShown).split('\n'))
    .map((text) => text.trim())
    .filter(Boolean);
  return [texts[0] ?? '', texts.slice(1).join(' · ')];
}

const isShown = ({ hidden }: FieldSchema) => !hidden;

const wordsOfCut = (cut: Cut) => [cut.choice.name, [sourcesIn(cut), cut.switcher.name].filter(Boolean).join(' · ')];

const givenName = ({ rowName }: Row) => (typeof rowName === 'string' ? rowName : '');

/** What an operator calls it: the name it was given, else what it says, else its kind. */
export const titleOf = (row: Row, template: Template | undefined, values?: Record<string, unknown>): string =>
  givenName(row) || wordsOn(row, template, values)[0] || nameOf(row, template);

/** The same beside the words themselves. */
export const nameOf = (row: Row, template: Template | undefined): string =>
  givenName(row) || (typeName(row) ?? template?.name ?? plainName(row.template));

/** What a row is called that has no template. */
function typeName(row: Row): string | undefined {
  const type = typeOf(row);
  if (type === 'clip') return clipKind(row);
  return { note: 'Note', page: 'Web page', cut: 'Switcher', graphic: undefined }[type];
}

/** What a row is and where it stands, beside the name that the operator gave it: "Lower third, bottom left". */
export function kindOf(row: Row, template: Template | undefined): string {
  const type = typeOf(row);
  if (type === 'page') return row.rowName ? 'Web page' : layerOf(row);
  if (type === 'cut') return row.rowName ? 'Switcher' : '';
  const kind = type === 'clip' ? clipKind(row) : template?.name;
  if (!kind) return '';
  const words =
    nameOf(row, template) === kind ? placeOf(row, template) : [kind, placeOf(row, template)].filter(Boolean).join(', ');
  return words.slice(0, 1).toUpperCase() + words.slice(1);
}

function placeOf(row: Row, template: Template | undefined): string {
  if (typeOf(row) === 'clip') return clipIn(row).transparent ? 'transparent' : '';
  if (!isPlaced(template)) return 'full frame';
  return isMovedAsWhole(template) ? movementOf(row.placement) : placeName(row.placement);
}

function movementOf(placement: string): string {
  const { x, y } = readPlacement(placement);
  return x || y ? 'moved' : 'as drawn';
}

function placeName(placement: string): string {
  const { x, y } = spotOf(placement);
  const third = (part: number, names: [string, string, string]) => names[Math.min(2, Math.floor(3 * part))];
  return `${third(y, ['top', 'middle', 'bottom'])} ${third(x, ['left', 'centre', 'right'])}`;
}
