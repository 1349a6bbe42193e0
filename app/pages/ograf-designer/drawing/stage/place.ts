import type { Box, Point } from '../../../../shared/designer/boxes.ts';
import { CANVAS } from '../../../../shared/designer/document.ts';
import type { LayerType } from '../../../../shared/designer/layerState.ts';
import type { Tool } from '../state/board.ts';
import { draw } from '../state/edits.ts';

const USUAL_SIZES = { text: [420, 72], rect: [420, 110], ellipse: [220, 220] } as const;

/** A click is enough for any of them. A text is as high as its box, and at one of its sides or in its middle. */
export function place(type: LayerType, from: Point, box: Box | null): void {
  const at = { x: Math.round(from.x), y: Math.round(from.y) };
  if (type !== 'text' && type !== 'rect' && type !== 'ellipse') return;
  const [width, height] = USUAL_SIZES[type];
  const look = { ...at, width, height, ...box };
  if (type === 'text') {
    const fontSize = box ? Math.min(400, Math.max(12, Math.round(box.height / 1.3))) : 54;
    draw(type, { ...look, fontSize }, { growsWithText: true });
  } else {
    draw(type, { ...look, ...(type === 'rect' && { roundness: 0 }) });
  }
}

export const isDrawn = (tool: Tool): tool is LayerType => ['text', 'rect', 'ellipse'].includes(tool);

/** For whoever draws with the keyboard. */
export const placeInMiddle = (type: LayerType) =>
  place(type, { x: CANVAS.width / 2 - 210, y: CANVAS.height / 2 - 55 }, null);
