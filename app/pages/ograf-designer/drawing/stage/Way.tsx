/*
 * Draws the path of a layer's middle through one part of the timeline, with a ghost of its box at
 * each keyframe. Keyframe times of x and y set the stretch, the scene is asked for the box at
 * steps in between, and the view turns the results into screen pixels. Dragging the drawn path
 * moves the layer's whole way.
 */
import { middleOf, type Point } from '../../../../shared/designer/boxes.ts';
import {
  type DesignerDocument,
  type DesignerLayer,
  type Segment,
  totalOf,
} from '../../../../shared/designer/document.ts';
import type { Scene } from '../../../../shared/designer/Scene.ts';
import { tracksOf } from '../../../../shared/designer/tracks.ts';
import { partAt } from '../state/board.ts';
import { boxOf, type TurnedBox } from './boxes.ts';
import { dragWay } from './hands.ts';
import { boxOnScreen, onScreen, type View } from './view.ts';

const PICTURE_MS = 40;
/**
 * Caps the work for long ways: up to 4000 ms the dots are 40 ms apart, while a way of 10000 ms
 * gets a step of 100 ms.
 */
const MOST_DOTS = 100;
const VISIBLE_WAY = 2;

interface Props {
  view: View;
  scene: Scene;
  layer: DesignerLayer;
  time: number;
}

/** Where a layer goes in the part in which the timeline stands: one dot a picture. */
export function Way({ view, scene, layer, time }: Props) {
  const keys = keyTimesWithin(scene.document, layer, partAt(time, scene.document.durations));
  const placeAt = (at: number) => onScreen(view, middleOf(boxOf(scene, layer.id, at)!));
  // Without keyframes both ends are 0, which gives a single dot, and so nothing is drawn.
  const dots = timesBetween(keys[0] ?? 0, keys.at(-1) ?? 0).map(placeAt);
  if (!isMoving(dots)) return null;
  const line = `M${dots.map(({ x, y }) => `${x} ${y}`).join('L')}`;
  return (
    <g
      className="way"
      onPointerDown={(event) => {
        // Keeps the press from bubbling to handlers further out, which could begin a drag of their
        // own.
        event.stopPropagation();
        dragWay(event, view, layer.id);
      }}
    >
      <path className="wide" d={line} />
      <path d={line} />
      {dots.map(({ x, y }, i) => (
        <circle key={i} cx={x} cy={y} r="2.5" />
      ))}
      {keys.map((at) => (
        <Ghost key={at} view={view} box={boxOf(scene, layer.id, at)!} isRound={layer.type === 'ellipse'} />
      ))}
    </g>
  );
}

/** When a layer's place has keyframes in a part of the timeline. */
function keyTimesWithin({ durations }: DesignerDocument, layer: DesignerLayer, part: Segment): number[] {
  const out = durations.start + durations.hold;
  // Both ends count, so neighbouring parts share a border: with a start of 500 ms, a keyframe at
  // 500 belongs to the start and to the hold.
  const bounds = { start: [0, durations.start], hold: [durations.start, out], end: [out, totalOf(durations)] } as const;
  const [from, to] = bounds[part];
  const tracks = tracksOf(layer, durations);
  const times = (['x', 'y'] as const).flatMap((name) => (tracks.get(name) ?? []).map(({ time }) => time));
  const within = times.filter((time) => time >= from && time <= to);
  // x and y often have keyframes at the same time; one ghost is enough, and its time serves as
  // React key.
  return [...new Set(within)].sort((one, other) => one - other);
}

/**
 * The last time may be missed: from 0 to 100 in steps of 40 gives 0, 40 and 80. With first equal
 * to last there is one time.
 */
function timesBetween(first: number, last: number): number[] {
  const step = Math.max(PICTURE_MS, (last - first) / MOST_DOTS);
  return Array.from({ length: Math.floor((last - first) / step) + 1 }, (_, i) => first + i * step);
}

/**
 * Any dot may be the far one, so a way that returns to its beginning still counts.
 */
const isMoving = (dots: readonly Point[]) =>
  dots.some(({ x, y }) => Math.hypot(x - dots[0]!.x, y - dots[0]!.y) > VISIBLE_WAY);

/** Where the layer stands at a keyframe. */
function Ghost({ view, box, isRound }: { view: View; box: TurnedBox; isRound: boolean }) {
  const shown = boxOnScreen(view, box);
  const { x, y } = middleOf(shown);
  return (
    <rect
      className="ghost"
      {...shown}
      rx={isRound ? shown.width / 2 : 0}
      transform={`rotate(${box.rotation} ${x} ${y})`}
    />
  );
}
