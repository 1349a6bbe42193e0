/**
 * Geometry of rectangles given by their top left corner and size, with angles in degrees. A turned
 * box is described by the upright box around it: its middle is carried about the pivot, and its
 * size is worked out apart from that. Several boxes can then be joined into one, which is null for
 * an empty list.
 */
export interface Point {
  x: number;
  y: number;
}

export interface Box extends Point {
  width: number;
  height: number;
}

export const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });

/**
 * Turns about the origin, so callers subtract their pivot first and add it again afterwards. 90
 * degrees take (1, 0) to (0, 1).
 */
export function turned({ x, y }: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180;
  return { x: x * Math.cos(angle) - y * Math.sin(angle), y: x * Math.sin(angle) + y * Math.cos(angle) };
}

/** What a box takes up of the picture once it is turned about a point. */
export function turnedBox(box: Box, degrees: number, about: Point): Box {
  const middle = middleOf(box);
  const by = turned({ x: middle.x - about.x, y: middle.y - about.y }, degrees);
  const angle = (degrees * Math.PI) / 180;
  // Absolute values, since a size can't be negative: at 90 degrees, 200 x 100 takes up 100 x 200.
  const [along, across] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))];
  const width = along * box.width + across * box.height;
  const height = across * box.width + along * box.height;
  return { x: about.x + by.x - width / 2, y: about.y + by.y - height / 2, width, height };
}

/** The smallest box with all of these in it. */
export function boxAround(boxes: readonly Box[]): Box | null {
  // Without boxes, `Math.min` would give Infinity.
  if (!boxes.length) return null;
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))];
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}
