import { CANVAS, type DesignerDocument, type DesignerPlacement } from '../../../../shared/designer/document.ts';
import { boxOf } from '../stage/boxes.ts';
import { sceneOf } from './scene.ts';

/** From this part of the picture on, a graphic fills it and has no corner to stand in. */
const FULL = 0.9;

/** The corner in which a drawing stands in the hold, by which operators will place it; its own, where one was set. */
export function placementOf(document: DesignerDocument): DesignerPlacement {
  const { sourcePlacement, durations, layers } = document;
  const isSet = sourcePlacement.x !== 0 || sourcePlacement.y !== 0 || sourcePlacement.origin !== 'top-left';
  const seen = layers.filter(({ visible, type }) => visible && type !== 'video');
  if (isSet || !seen.length) return sourcePlacement;
  const boxes = seen.map(({ id }) => boxOf(sceneOf(document), id, durations.start)!);
  const left = Math.max(0, Math.min(...boxes.map(({ x }) => x)));
  const top = Math.max(0, Math.min(...boxes.map(({ y }) => y)));
  const right = Math.min(CANVAS.width, Math.max(...boxes.map(({ x, width }) => x + width)));
  const bottom = Math.min(CANVAS.height, Math.max(...boxes.map(({ y, height }) => y + height)));
  if (right - left > FULL * CANVAS.width && bottom - top > FULL * CANVAS.height) return sourcePlacement;
  const isRight = left + right > CANVAS.width;
  const isLow = top + bottom > CANVAS.height;
  return {
    x: Math.round(isRight ? CANVAS.width - right : left),
    y: Math.round(isLow ? CANVAS.height - bottom : top),
    origin: `${isLow ? 'bottom' : 'top'}-${isRight ? 'right' : 'left'}`,
  };
}
