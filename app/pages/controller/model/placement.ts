import type { Placement } from '../../../shared/graphicPage.ts';
import type { Template } from './templates.ts';

/** A graphic that fills the picture, or places itself, stands where it stands. */
export function isPlaced(template: Template | undefined): boolean {
  const position = template?.templateDescriptor?.position;
  return !template?.isLivinghold && !(position?.mode === 'graphic-data' && !position.property);
}

/** Graphics of others stand where they were drawn, and nobody knows where that is in their frame. */
export const isMovedAsWhole = (template: Template | undefined) =>
  template?.templateDescriptor?.position?.mode === 'instance-transform';

const FRAME = { width: 1920, height: 1080 };

export interface Size {
  width: number;
  height: number;
}

/** Where a placement is in the picture: 0 to 1 from the left and from the top. */
export function spotOf(text: string): { x: number; y: number } {
  const { x, y } = beginOf(readPlacement(text), { width: 0, height: 0 });
  const share = (part: number) => Math.min(1, Math.max(0, part));
  return { x: share(x / FRAME.width), y: share(y / FRAME.height) };
}

/** The upper left corner of what is placed, in pixels. */
export function beginOf({ x, y, origin }: Placement, { width, height }: Size): { x: number; y: number } {
  const [down, across] = [origin.split('-')[0], origin.split('-').at(-1)];
  return {
    x: begin(x, FRAME.width - width, across === 'right', across === 'center'),
    y: begin(y, FRAME.height - height, down === 'bottom', down === 'center'),
  };
}

function begin(distance: number, free: number, fromEnd: boolean, fromMiddle: boolean): number {
  if (fromMiddle) return free / 2 + distance;
  return fromEnd ? free - distance : distance;
}

export function readPlacement(text: string): Placement {
  const [x, y, origin] = text.split(',');
  return { x: Number(x) || 0, y: Number(y) || 0, origin: origin?.trim() || 'bottom-left' };
}
