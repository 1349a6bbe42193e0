import type { Placement } from '../shared/graphicPage.ts';

/**
 * Puts an element x and y pixels from the corner, edge or centre of the picture that the origin names. A `.wide` one
 * keeps the same distance on its other side.
 */
export function place(element: HTMLElement, placement: Placement | null | undefined) {
  const { x = 0, y = 0, origin = 'bottom-left' } = placement ?? {};
  const [across, down] = [Number(x) || 0, Number(y) || 0];
  const side = origin.endsWith('left') ? 'left' : origin.endsWith('right') ? 'right' : 'centre';
  const edge = origin.startsWith('top') ? 'top' : origin.startsWith('bottom') ? 'bottom' : 'centre';
  const wide = element.classList.contains('wide');

  // What keeps to both sides with room left over stands in the middle.
  Object.assign(element.style, {
    left: wide || side !== 'right' ? `${across}px` : '',
    right: wide || side === 'right' ? `${across}px` : side === 'centre' ? `${-across}px` : '',
    top: edge !== 'bottom' ? `${down}px` : '',
    bottom: edge === 'bottom' ? `${down}px` : edge === 'centre' ? `${-down}px` : '',
    width: wide ? '' : 'max-content',
    height: 'max-content',
    margin: 'auto',
  });
}
