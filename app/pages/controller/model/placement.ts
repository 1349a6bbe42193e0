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

/** Where a placement is in the picture: 0 to 1 from the left and from the top. */
export function spotOf(text: string): { x: number; y: number } {
  const { x, y, origin } = readPlacement(text);
  const [down, across] = [origin.split('-')[0], origin.split('-').at(-1)];
  return {
    x: share(x / 1920, across === 'right', across === 'center'),
    y: share(y / 1080, down === 'bottom', down === 'center'),
  };
}

function share(part: number, fromEnd: boolean, fromMiddle: boolean): number {
  const place = fromMiddle ? 0.5 + part : fromEnd ? 1 - part : part;
  return Math.min(1, Math.max(0, place));
}

export function readPlacement(text: string): Placement {
  const [x, y, origin] = text.split(',');
  return { x: Number(x) || 0, y: Number(y) || 0, origin: origin?.trim() || 'bottom-left' };
}
