import { withChanged } from '../../../../shared/designer/arrange.ts';
import type { Point } from '../../../../shared/designer/boxes.ts';
import type { DesignerLayer } from '../../../../shared/designer/document.ts';
import { withPlateSettings } from '../../../../shared/designer/plateChoice.ts';
import { type Moment, stateOf, withPathMoved, withValues } from '../../../../shared/designer/tracks.ts';
import { board, change, now } from '../state/board.ts';
import { copySelected, movedBy } from '../state/edits.ts';
import { resized, type TurnedBox } from './boxes.ts';
import type { View } from './view.ts';

/** Follows the pointer until it lets go, and tells how far it has gone in the picture. */
export function follow(
  event: { pointerId: number; clientX: number; clientY: number; currentTarget: EventTarget },
  { scale }: View,
  move: (by: Point, event: PointerEvent) => void,
  end: () => void = () => {},
): void {
  const surface = event.currentTarget as HTMLElement;
  const { clientX, clientY } = event;
  let hasMoved = false;
  surface.setPointerCapture(event.pointerId);
  surface.onpointermove = (at) => {
    const [x, y] = [at.clientX - clientX, at.clientY - clientY];
    // A click that trembles moves nothing.
    hasMoved ||= Math.hypot(x, y) > 3;
    if (hasMoved) move({ x: x / scale, y: y / scale }, at);
  };
  surface.onlostpointercapture = () => {
    surface.onpointermove = null;
    surface.onlostpointercapture = null;
    end();
  };
}

/** Straight across or down, whichever is further. */
const straight = ({ x, y }: Point): Point => (Math.abs(x) > Math.abs(y) ? { x, y: 0 } : { x: 0, y });

/** Moves the selected layers where the timeline stands; with Alt, copies of them, with all their ways. */
export function moveSelected(event: React.PointerEvent, view: View, click: () => void = () => {}): void {
  const isCopying = event.altKey;
  let hasMoved = false;
  const move = (by: Point, { shiftKey }: PointerEvent) => {
    if (isCopying && !hasMoved) copySelected();
    hasMoved = true;
    const distance = shiftKey ? straight(by) : by;
    const moment = now();
    change((document) => {
      const ids = movedBy(document, board.get().selected).map(({ id }) => id);
      return withChanged(document, ids, (layer) =>
        isCopying ? withPathMoved(layer, distance, moment.durations) : withPlaceMoved(layer, distance, moment),
      );
    }, 'moved');
  };
  follow(event, view, move, () => hasMoved || click());
}

function withPlaceMoved(layer: DesignerLayer, by: Point, moment: Moment): DesignerLayer {
  const { x, y } = stateOf(layer, moment);
  return withValues(layer, { x: Math.round(x + by.x), y: Math.round(y + by.y) }, moment);
}

/** Shapes keep theirs with Shift, pictures without. */
export function resizeLayer(
  event: React.PointerEvent,
  view: View,
  { id, type }: DesignerLayer,
  box: TurnedBox,
  side: Point,
): void {
  const moment = now();
  follow(event, view, (by, { shiftKey }) => {
    const size = resized(box, side, by, shiftKey !== (type === 'image'));
    change((document) => withChanged(document, [id], (layer) => withValues(layer, { ...size }, moment)), `${id} size`);
  });
}

/** Plates grow evenly around their text. */
export function dragPadding(event: React.PointerEvent, view: View, text: DesignerLayer, side: Point): void {
  const { paddingX, paddingY } = text.dynamicBackground!;
  const within = (padding: number) => Math.round(Math.min(500, Math.max(0, padding)));
  follow(event, view, ({ x, y }) => {
    const settings = { paddingX: within(paddingX + side.x * x), paddingY: within(paddingY + side.y * y) };
    change((document) => withPlateSettings(document, text.id, settings), `${text.id} padding`);
  });
}

/** The end that is taken follows the pointer: the left one where all growth is before the text, else the right one. */
export function dragWidest(event: React.PointerEvent, view: View, text: DesignerLayer, before: number): void {
  const { minWidth, maxWidth } = text.dynamicBackground!;
  follow(event, view, ({ x }) => {
    const widest = Math.round(Math.min(10_000, Math.max(minWidth, maxWidth + (before === 1 ? -x : x / (1 - before)))));
    change((document) => withPlateSettings(document, text.id, { maxWidth: widest }), `${text.id} widest`);
  });
}

/** The whole way of a layer goes along, from before it comes in until it is gone. */
export function dragWay(event: React.PointerEvent, view: View, id: string): void {
  follow(event, view, (by, { shiftKey }) => {
    const distance = shiftKey ? straight(by) : by;
    change(
      (document) => withChanged(document, [id], (layer) => withPathMoved(layer, distance, document.durations)),
      `${id} way`,
    );
  });
}
