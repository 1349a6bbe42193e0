import { type OnAir, type Output, outputsOf, targetOf } from '../../../shared/air.ts';
import { keyOfField } from '../../../shared/commandData.ts';
import type { GraphicColours } from '../../../shared/graphicColours.ts';
import type { Placement } from '../../../shared/graphicPage.ts';
import { recordOf } from '../../../shared/looseValues.ts';
import { isStill, type NdiVideoCommand } from '../../../shared/media.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import { getSchemaDefaults } from '../../../shared/schemaDefaults.ts';
import { decibels } from '../../shared/decibels.ts';
import { clock } from '../../shared/time.ts';
import { clipIn } from './clip.ts';
import { pageChanges, pageCommand } from './page.ts';
import { isPlaced, readPlacement } from './placement.ts';
import { keyOf, lengthOf, type Row, typeOf } from './rundown.ts';
import { fieldsOf, type Template } from './templates.ts';
import { joined, textOf, valueFor, valueIn } from './values.ts';

/** Settings of the account that every graphic is played with. */
export interface Look {
  colors: GraphicColours | null;
  standardLogoWhiteUrl: string | null;
  standardLogoRgbUrl: string | null;
  /** How far graphics at the lower edge move up to leave the subtitles free; 0 without subtitles. */
  lift: number;
}

/** What the render pages are told to show a row as it stands in the rundown. */
export function commandFor(row: Row, template: Template | undefined, look: Look): GraphicCommand {
  if (typeOf(row) === 'page') return pageCommand(row);
  if (typeOf(row) === 'cut') return { itemId: keyOf(row), template: '', action: 'switcher' };
  const { lift: _, ...worn } = look;
  const placement = placementOf(row, template, look);
  const descriptor = template?.templateDescriptor;
  const placed = descriptor?.position?.property ?? 'placement';
  return {
    ...worn,
    ...valuesOf(row, template),
    itemId: keyOf(row),
    template: row.template,
    placement,
    ...(placed === 'placement' ? {} : { [keyOfField(placed)]: placement }),
    ...(descriptor?.format === 'ograf-v1' ? { templateDescriptor: descriptor } : {}),
    ...(descriptor?.position?.mode === 'instance-transform' ? { instanceTransform: placement } : {}),
    hold: lengthOf(row),
    sentTo: row.renderTarget,
  };
}

/** Where a change goes: to what its row names since, else to where the graphic still stands. */
export function outputsFor(row: Row, { command, outputs }: OnAir): readonly Output[] {
  const isMoved = row.renderTarget !== (command.sentTo ?? targetOf(outputs));
  return isMoved ? outputsOf(row.renderTarget) : outputs;
}

export function placementOf(row: Row, template: Template | undefined, { lift }: Look): Placement {
  const placement = readPlacement(row.placement);
  const low = isPlaced(template) && placement.origin.startsWith('bottom');
  return low ? { ...placement, y: placement.y + lift } : placement;
}

function valuesOf(row: Row, template: Template | undefined): Record<string, unknown> {
  const parts = fieldsOf(template, row).map((field): [string[], unknown] => [
    field.path,
    valueFor(field, valueIn(row, field) ?? field.initial),
  ]);
  const values = joined(parts, recordOf(getSchemaDefaults(template?.templateDescriptor?.schema)));
  // Pages keep what a command doesn't name: a field without a value says so.
  return Object.fromEntries(values.map(([name, value]) => [keyOfField(name), value ?? null]));
}

/** One thing that differs between the row and what is on the screen. */
export interface Change {
  name: string;
  label: string;
  was: string;
}

export function changesOf(row: Row, template: Template | undefined, onAir: OnAir | undefined, look: Look): Change[] {
  if (!onAir) return [];
  if (onAir.command.ndiVideo) return clipChanges(row, onAir.command.ndiVideo);
  const { command, outputs } = onAir;
  const changes = typeOf(row) === 'page' ? pageChanges(row, onAir) : fieldChanges(row, template, command);
  if (outputsFor(row, onAir).join() !== outputs.join())
    changes.push({ name: 'renderTarget', label: 'Output', was: outputs.join(' and ') });
  if (lengthOf(row) !== (command.hold ?? 0)) {
    changes.push({ name: 'duration', label: 'Length', was: command.hold ? clock(command.hold) : 'until out' });
  }
  const { x, y, origin } = placementOf(row, template, look);
  const was = command.placement;
  if (was && (was.x !== x || was.y !== y || was.origin !== origin)) {
    changes.push({ name: 'placement', label: 'Position', was: `${was.x}, ${was.y}` });
  }
  return changes;
}

/** The values of a command that differ from what is on the screen. */
export const namesChanged = (command: GraphicCommand, { command: onAir }: OnAir): string[] =>
  Object.keys(command).filter((name) => JSON.stringify(command[name]) !== JSON.stringify(onAir[name]));

function fieldChanges(row: Row, template: Template | undefined, command: GraphicCommand): Change[] {
  const values = valuesOf(row, template);
  return fieldsOf(template, row)
    .map((field) => ({ ...field, was: textOf(field, valueIn(command, field)) }))
    .filter((field) => textOf(field, valueIn(values, field)) !== field.was)
    .map(({ name, label, was }) => ({ name, label, was }));
}

/** All but the sound of a clip counts from its next start. */
function clipChanges(row: Row, clip: NdiVideoCommand): Change[] {
  if (isStill(clip)) return [];
  const { muted = false, gain = 1 } = clip;
  const now = clipIn(row);
  const changes: Change[] = [];
  if (now.muted !== muted) changes.push({ name: 'muted', label: 'Sound', was: muted ? 'without sound' : 'with sound' });
  if (now.gain !== gain) changes.push({ name: 'gain', label: 'Level', was: decibels(gain) });
  return changes;
}
