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

  Object.assign(element.style, {
    left: side === 'left' || wide ? `${across}px` : side === 'centre' ? `calc(50% + ${across}px)` : '',
    right: side === 'right' || wide ? `${across}px` : '',
    top: edge === 'top' ? `${down}px` : edge === 'centre' ? `calc(50% + ${down}px)` : '',
    bottom: edge === 'bottom' ? `${down}px` : '',
    transform: `translate(${side === 'centre' && !wide ? -50 : 0}%, ${edge === 'centre' ? -50 : 0}%)`,
  });
}
