import { type Box, middleOf, type Point, turned } from '../../../../shared/designer/boxes.ts';
import type { TimedLayer } from '../../../../shared/designer/plates.ts';
import type { Scene } from '../../../../shared/designer/Scene.ts';

export interface TurnedBox extends Box {
  rotation: number;
}

/** What one sees and takes of a layer: a text on a plate is as large as the whole plate. */
export function boxOf(scene: Scene, id: string, time: number): TurnedBox | null {
  const layer = scene.layers.find((each) => each.id === id);
  if (!layer) return null;
  const { x, y, width, height, rotation } = scene.stateAt(layer, time);
  const plate = layer.type === 'text' ? scene.plateAt(layer, time) : undefined;
  return { ...(plate ? plate.full : { x, y, width, height }), rotation };
}

/** The foremost layer at a point; what isn't seen just now is only there while it is selected. */
export function layerAt(
  scene: Scene,
  point: Point,
  time: number,
  selected: readonly string[],
  /** Texts that are hit beside their words, too. */
  whole: readonly string[] = [],
) {
  return scene.layers.findLast((layer) => {
    const isSeen = layer.visible && scene.stateAt(layer, time).opacity > 0;
    return (isSeen || selected.includes(layer.id)) && isHit(scene, layer, point, time, whole.includes(layer.id));
  });
}

/** The room beside a text's words belongs to what lies behind it. */
function isHit(scene: Scene, layer: TimedLayer, point: Point, time: number, isWhole: boolean): boolean {
  const box = boxOf(scene, layer.id, time)!;
  const middle = middleOf(box);
  const { x, y } = turned({ x: point.x - middle.x, y: point.y - middle.y }, -box.rotation);
  if (Math.abs(y) > box.height / 2 || Math.abs(x) > box.width / 2) return false;
  if (isWhole || layer.type !== 'text' || scene.plateAt(layer, time)) return true;
  const words = scene.wordsOf(layer, time);
  return x >= words.x - middle.x && x <= words.x + words.width - middle.x;
}

/** The box with one corner moved, the opposite one staying where it is; `side` tells which, as -1 or 1 each way. */
export function resized(box: TurnedBox, side: Point, by: Point, keepsShape: boolean): Box {
  const along = turned(by, -box.rotation);
  let width = Math.max(1, box.width + side.x * along.x);
  let height = Math.max(1, box.height + side.y * along.y);
  if (keepsShape) {
    const factor = Math.max(width / box.width, height / box.height);
    [width, height] = [box.width * factor, box.height * factor];
  }
  const shift = turned(
    { x: (side.x * (width - box.width)) / 2, y: (side.y * (height - box.height)) / 2 },
    box.rotation,
  );
  const middle = middleOf(box);
  return {
    x: Math.round(middle.x + shift.x - width / 2),
    y: Math.round(middle.y + shift.y - height / 2),
    width: Math.round(width),
    height: Math.round(height),
  };
}
