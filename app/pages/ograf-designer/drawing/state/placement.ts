import type { Box } from '../../../../shared/designer/boxes.ts';
import { CANVAS, type DesignerDocument, type DesignerPlacement } from '../../../../shared/designer/document.ts';
import { placementAt } from '../../../../shared/designer/placement.ts';
import { sceneOf } from './scene.ts';

/** From this part of the picture on, a graphic fills it and stands in no corner, but in the middle. */
const FULL = 0.9;

type Corner = DesignerPlacement['origin'];

/** Where a drawing stands in the hold, by which operators will place it: its own place, where one was set. */
export function placementOf(document: DesignerDocument): DesignerPlacement {
  const { sourcePlacement } = document;
  const seen = isPlaced(sourcePlacement) ? null : seenInPicture(document);
  if (!seen) return sourcePlacement;
  const found = placementAt(nearestCorner(seen), seen);
  return isPlaced(found) ? found : { ...found, x: 1 };
}

/** 0, 0, top left is what a drawing has that never got a place. */
const isPlaced = ({ x, y, origin }: DesignerPlacement) => x !== 0 || y !== 0 || origin !== 'top-left';

/** The same place, measured from another corner. */
export function placementFrom(corner: Corner, document: DesignerDocument): DesignerPlacement {
  const seen = seenInPicture(document);
  return seen ? placementAt(corner, seen) : { ...document.sourcePlacement, origin: corner };
}

function seenInPicture(document: DesignerDocument): Box | null {
  const seen = sceneOf(document).seenAt(document.durations.start);
  if (!seen) return null;
  const [x, y] = [Math.max(0, seen.x), Math.max(0, seen.y)];
  const right = Math.min(CANVAS.width, seen.x + seen.width);
  const bottom = Math.min(CANVAS.height, seen.y + seen.height);
  return { x, y, width: right - x, height: bottom - y };
}

function nearestCorner({ x, y, width, height }: Box): Corner {
  if (width > FULL * CANVAS.width && height > FULL * CANVAS.height) return 'center';
  const isRight = 2 * x + width > CANVAS.width;
  const isLow = 2 * y + height > CANVAS.height;
  return `${isLow ? 'bottom' : 'top'}-${isRight ? 'right' : 'left'}`;
}
