import type { DesignerLayerState } from './layerState.ts';

const PICTURE_MS = 1000 / 60;

/** Half of the time, in milliseconds, over which a movement is blurred. */
export const shutterOf = (total: number) => Math.min(12, Math.max(2, total / 500));

/** Pixels of blur for what moves from one state to another in this time. */
export function blurBetween(before: DesignerLayerState, after: DesignerLayerState, milliseconds: number): number {
  const perPicture = PICTURE_MS / Math.max(1, milliseconds);
  const travel = Math.hypot(after.x - before.x, after.y - before.y);
  const growth = Math.hypot(after.width - before.width, after.height - before.height);
  const radius = Math.max(before.width, after.width, before.height, after.height, 1) / 2;
  const turn = (Math.abs(after.rotation - before.rotation) * Math.PI) / 180;
  const movement = (travel + growth * 0.34 + turn * radius * 0.35) * perPicture;
  return Math.min(22, movement * 0.24);
}
