import type { Box, Point } from '../../../../shared/designer/boxes.ts';
import { CANVAS } from '../../../../shared/designer/document.ts';
import type { LayerType } from '../../../../shared/designer/layerState.ts';
import type { Tool } from '../state/board.ts';
import { draw } from '../state/edits.ts';

const SAFE_EDGE = 96;
const USUAL_SIZES = { rect: [420, 110], ellipse: [220, 220] } as const;

/** A text is as high as it was drawn, and a click is enough for any of them. */
export function place(type: LayerType, from: Point, box: Box | null): void {
  const at = { x: Math.round(from.x), y: Math.round(from.y) };
  if (type === 'text') {
    const fontSize = box ? Math.min(400, Math.max(12, Math.round(box.height / 1.3))) : 54;
    const width = Math.max(box?.width ?? 0, CANVAS.width - SAFE_EDGE - (box?.x ?? at.x), 200);
    draw(type, { ...at, ...box, width, height: box?.height ?? 72, fontSize });
  } else if (type === 'rect' || type === 'ellipse') {
    const [width, height] = USUAL_SIZES[type];
    draw(type, { ...at, width, height, ...box, ...(type === 'rect' && { roundness: 0 }) });
  }
}

export const isDrawn = (tool: Tool): tool is LayerType => ['text', 'rect', 'ellipse'].includes(tool);

/** For whoever draws with the keyboard. */
export const placeInMiddle = (type: LayerType) =>
  place(type, { x: CANVAS.width / 2 - 210, y: CANVAS.height / 2 - 55 }, null);
