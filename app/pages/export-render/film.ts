import { type ExportRequest, longestHold } from '../../shared/exports.ts';
import { isNewsGraphic, type NewsSuitePalette } from '../../shared/newsSuitePalette.ts';
import type { GraphicCommand } from '../../shared/protocol.ts';
import { commandFor } from '../controller/model/command.ts';
import { faultOf } from '../controller/model/hindrance.ts';
import { nameOf, wordsOn } from '../controller/model/names.ts';
import { keyOf, lengthOf, type Row, typeOf } from '../controller/model/rundown.ts';
import { rowsInOrder, type Scene } from '../controller/model/scene.ts';
import type { Template } from '../controller/model/templates.ts';
import { clock } from '../shared/time.ts';

/** A row that can become a film, as the operator knows it. */
export interface Graphic {
  key: string;
  row: Row;
  /** Its place in the rundown. */
  number: number;
  template: Template | undefined;
  name: string;
  words: string;
}

export function graphicsIn(scene: Pick<Scene, 'rows' | 'templates' | 'faults'>): Graphic[] {
  return rowsInOrder(scene.rows).flatMap((row, at) => {
    if (typeOf(row) !== 'graphic' || faultOf(row, scene)) return [];
    const template = scene.templates.get(row.template);
    const [words = ''] = wordsOn(row, template);
    return { key: keyOf(row), row, number: at + 1, template, name: nameOf(row, template), words };
  });
}

/** What "In" would show now. The server adds the colours of the news graphics to a take, and to a film nobody does. */
export function commandOf({ row, template }: Graphic, { look }: Scene, palette: NewsSuitePalette): GraphicCommand {
  const command = commandFor(row, template, look);
  return isNewsGraphic(row.template) ? { ...command, newsSuitePalette: palette } : command;
}

/** What the operator chose for the next film, beside the graphic. */
export interface Wishes {
  /** Seconds; null: as long as the row is on air. */
  hold: number | null;
  fps: number;
  /** Null: what the graphic is called. */
  name: string | null;
  /** Null: the exports folder. */
  folder: string | null;
}

const USUAL_HOLD = 5;

export const holdOf = ({ row }: Graphic, { hold, fps }: Wishes): number =>
  Math.min(longestHold(fps), hold ?? (lengthOf(row) || USUAL_HOLD));

export const fileNameOf = ({ name, words }: Graphic, wishes: Wishes): string =>
  wishes.name ?? [name, words].filter(Boolean).join(' ');

export function requestFor(graphic: Graphic, command: GraphicCommand, wishes: Wishes): ExportRequest {
  const { itemId, template, placement, templateDescriptor, instanceTransform, hold, sentTo, ...fields } = command;
  return {
    template,
    fields,
    ...(placement && { placement }),
    duration: holdOf(graphic, wishes) * 1000,
    fps: wishes.fps,
    baseName: fileNameOf(graphic, wishes),
    ...(wishes.folder && { outputDir: wishes.folder }),
  };
}

export const secondsText = (seconds: number): string => (seconds < 60 ? `${seconds} s` : clock(seconds));

/** A path as people read it. */
export const folderText = (path: string): string => path.split(/[\\/]/).filter(Boolean).join(' / ');

/** An encoder's last words say why; what it said before is in the details. */
export function shortReason(reason: string): string {
  const lines = reason.trim().split('\n');
  return lines.length > 1 ? `${lines[0]!.split(': ')[0]}: … ${lines.at(-1)!.trim()}` : reason;
}
