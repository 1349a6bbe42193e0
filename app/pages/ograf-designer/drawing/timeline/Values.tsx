/*
 * Shows the single values of an opened layer, one row per track, with the value at the current
 * time beside its name. Numbers are drawn as a curve, other values as bands of colour, and the
 * keyframes of both can be dragged. Pressing a curve or a keyframe stores a stretch on the board,
 * named by layer, property and the time of its first keyframe. Curve looks that stretch up among
 * its keys and gives it grips, which rewrite the easing kept on the first keyframe.
 */
import type { PointerEvent } from 'react';
import { withChanged } from '../../../../shared/designer/arrange.ts';
import type { DesignerDurations, DesignerLayer, Easing } from '../../../../shared/designer/document.ts';
import type { StateProperty } from '../../../../shared/designer/layerState.ts';
import { type Value, valueAt } from '../../../../shared/designer/timeline.ts';
import {
  isSameTime,
  type Key as PropertyKey,
  tracksOf,
  withEasing,
  withKeysMoved,
} from '../../../../shared/designer/tracks.ts';
import { board, change, goTo } from '../state/board.ts';
import { pathOf } from './curves.ts';
import { dragKey, Key } from './Key.tsx';
import type { TimeScale } from './scale.ts';

const PROPERTY_NAMES: Partial<Record<StateProperty, string>> = {
  x: 'X',
  y: 'Y',
  width: 'Width',
  height: 'Height',
  rotation: 'Turn',
  opacity: 'Opacity',
  textProgress: 'Shown',
  fill: 'Fill',
  stroke: 'Border colour',
  strokeWidth: 'Border',
  roundness: 'Corners',
  fontSize: 'Text size',
  fontWeight: 'Weight',
  plateWidthScale: 'Open across',
  plateHeightScale: 'Open down',
  fadeAmount: 'Soft edge',
};

/**
 * Properties without a name above get one from their identifier: lineHeight would read "Line
 * height".
 */
const nameOf = (name: StateProperty) =>
  PROPERTY_NAMES[name] ??
  name
    .replace(/([A-Z])/g, ' $1')
    .toLowerCase()
    .replace(/^./, (first) => first.toUpperCase());

/**
 * Numbers are rounded to two decimals, so 0.333 reads 0.33; other values appear as they are.
 */
const shown = (value: Value) => (typeof value === 'number' ? `${Math.round(value * 100) / 100}` : `${value}`);

interface Props {
  layer: DesignerLayer;
  durations: DesignerDurations;
  scale: TimeScale;
  height: number;
}

/** Below a layer, one line for each of its values that moves. */
export function Values({ layer, durations, scale, height }: Props) {
  const { time, stretch } = board.use((state) => state);
  // The first keyframe decides between curve and colours, so a track needs at least one keyframe
  // and values of a single kind.
  return [...tracksOf(layer, durations)].map(([name, keys]) => (
    <li key={name} className="lane value">
      <div className="who">
        <span>{nameOf(name)}</span>
        <em>{shown(valueAt(name, keys, time))}</em>
      </div>
      <svg aria-hidden="true">
        {typeof keys[0]!.value === 'number' ? (
          <Curve
            layer={layer}
            durations={durations}
            scale={scale}
            height={height}
            name={name}
            keys={keys}
            chosen={stretch?.layer === layer.id && stretch.name === name ? stretch.time : null}
          />
        ) : (
          <Colours layer={layer} durations={durations} scale={scale} height={height} name={name} keys={keys} />
        )}
      </svg>
    </li>
  ));
}

interface TrackProps extends Props {
  name: StateProperty;
  keys: readonly PropertyKey[];
}

/**
 * Starts the drag of one property's keyframe. The change names the property, so it is narrower
 * than the one in Lane, which gives only a time. The stretch is known by its time and has to be
 * set again at each step, or it would stay behind at the old time.
 */
function taking({ layer, scale, name }: TrackProps, from: number) {
  return (event: PointerEvent) => {
    goTo(from);
    board.set({ selected: [layer.id], stretch: { layer: layer.id, name, time: from } });
    dragKey(event, scale, from, (time) => {
      change(
        (document) =>
          withChanged(document, [layer.id], (each) =>
            withKeysMoved(each, { time: from, name }, time, document.durations),
          ),
        `${layer.id} ${name} keyframe`,
      );
      goTo(time);
      board.set({ stretch: { layer: layer.id, name, time } });
    });
  };
}

function Curve(props: TrackProps & { chosen: number | null }) {
  const { layer, scale, height, name, keys, chosen } = props;
  const numbers = keys.map(({ value }) => Number(value));
  // The curve fills the row between the track's own extremes, so heights can't be compared from
  // one row to another.
  const [least, most] = [Math.min(...numbers), Math.max(...numbers)];
  const yOf = (value: Value) => {
    // If all keyframes are equal the range is 0, and dividing by 1 instead gives a flat line
    // rather than NaN. At a height of 40, the least value lies at 31 and the greatest at 9.
    const part = (Number(value) - least) / (most - least || 1);
    // What lies lower in the picture lies lower here.
    return height - 9 - (height - 18) * (name === 'y' ? 1 - part : part);
  };
  // Samples the value itself instead of joining the keyframes, so the easing shows in the line.
  const curve = (from: number, to: number) => pathOf(scale, from, to, (time) => yOf(valueAt(name, keys, time)));
  const index = chosen === null ? -1 : keys.findIndex((key) => isSameTime(key.time, chosen));
  const [from, to] = [keys[index], keys[index + 1]];
  const choose = ({ clientX, currentTarget }: PointerEvent) => {
    const corner = currentTarget.closest('svg')!.getBoundingClientRect();
    const time = scale.timeAt(clientX - corner.left);
    // The stretch belongs to the last keyframe at or before the pressed time. With keyframes at 0,
    // 400 and 900, a press at 600 chooses the stretch that begins at 400.
    const before = keys.findLast((key) => key.time <= time);
    if (before) board.set({ selected: [layer.id], stretch: { layer: layer.id, name, time: before.time } });
  };
  return (
    <>
      <path className="line" d={curve(keys[0]!.time, keys.at(-1)!.time)} />
      <path className="wide" d={curve(keys[0]!.time, keys.at(-1)!.time)} onPointerDown={choose} />
      {from && to && from.value !== to.value && (
        <>
          <path className="line chosen" d={curve(from.time, to.time)} />
          <Grips {...props} from={from} to={to} yOf={yOf} />
        </>
      )}
      {keys.map((key, i) => (
        <g key={key.time}>
          <text
            x={scale.xOf(key.time) + (i ? -9 : 9)}
            y={Math.min(height - 5, Math.max(14, yOf(key.value) + (yOf(key.value) > height / 2 ? -7 : 15)))}
            textAnchor={i ? 'end' : 'start'}
          >
            {shown(key.value)}
          </text>
          <Key
            x={scale.xOf(key.time)}
            y={yOf(key.value)}
            isChosen={key === from || key === to}
            take={taking(props, key.time)}
          />
        </g>
      ))}
    </>
  );
}

interface GripsProps extends TrackProps {
  from: PropertyKey;
  to: PropertyKey;
  yOf: (value: Value) => number;
}

/** The two ends that bend the curve between two keyframes. */
function Grips({ layer, scale, from, to, name, yOf }: GripsProps) {
  const [left, right] = [scale.xOf(from.time), scale.xOf(to.time)];
  const [first, last] = [yOf(from.value), yOf(to.value)];
  // The easing from one keyframe to the next is kept on the earlier one, as two points in
  // fractions of the box between them.
  const [x1, y1, x2, y2] = from.easing;
  // With a box from 100 to 300 across and from 31 to 9 down, the point 0.25, 0.5 lands at 150, 20.
  // The vertical distance keeps its sign, so rising and falling curves work alike.
  const place = (x: number, y: number) => ({ x: left + (right - left) * x, y: first + (last - first) * y });
  // The number is where the grip's pair begins in the easing: 0 for the first point, 2 for the
  // second.
  const bend = (end: 0 | 2) => (event: PointerEvent<SVGElement>) => {
    event.stopPropagation();
    // The row takes the pointer rather than the circle, which moves with each change.
    const row = event.currentTarget.closest('svg')!;
    row.setPointerCapture(event.pointerId);
    row.onpointermove = ({ clientX, clientY }) => {
      const corner = row.getBoundingClientRect();
      const x = (clientX - corner.left - left) / (right - left);
      const y = (clientY - corner.top - first) / (last - first || 1);
      // Across, a point stays between the two keyframes, since an easing must not run back in
      // time. Up and down it may leave the box, which lets a value overshoot before it settles.
      const points = [Math.min(1, Math.max(0, x)), Math.min(2, Math.max(-2, y))].map(
        (at) => Math.round(at * 100) / 100,
      );
      // toSpliced copies, so the easing of the keyframe in the document is not altered in place,
      // and the other grip's pair is kept.
      const easing = from.easing.toSpliced(end, 2, ...points) as Easing;
      change(
        (document) =>
          withChanged(document, [layer.id], (each) =>
            withEasing(each, { time: from.time, name }, easing, document.durations),
          ),
        `${layer.id} ${name} curve`,
      );
    };
    row.onlostpointercapture = () => {
      row.onpointermove = null;
    };
  };
  const [one, other] = [place(x1, y1), place(x2, y2)];
  return (
    <g className="grips">
      <path d={`M${left} ${first}L${one.x} ${one.y}M${right} ${last}L${other.x} ${other.y}`} />
      <circle cx={one.x} cy={one.y} r="5" onPointerDown={bend(0)} />
      <circle cx={other.x} cy={other.y} r="5" onPointerDown={bend(2)} />
    </g>
  );
}

function Colours(props: TrackProps) {
  const { layer, scale, height, name, keys } = props;
  // Gradients are found by id across the whole page, so layer, property and position all go into
  // it.
  const idOf = (i: number) => `${layer.id}-${name}-${i}`;
  // Each band joins two keyframes. Because the first is sliced off, keys[i] is the one before key:
  // three keyframes give two bands.
  return (
    <>
      {keys.slice(1).map((key, i) => (
        <g key={key.time}>
          <linearGradient id={idOf(i)}>
            <stop stopColor={String(keys[i]!.value)} />
            <stop offset="1" stopColor={String(key.value)} />
          </linearGradient>
          <rect
            x={scale.xOf(keys[i]!.time)}
            width={Math.max(0, scale.xOf(key.time) - scale.xOf(keys[i]!.time))}
            y={height / 2 - 4}
            height="8"
            fill={`url(#${CSS.escape(idOf(i))})`}
          />
        </g>
      ))}
      {keys.map((key) => (
        <Key key={key.time} x={scale.xOf(key.time)} y={height / 2} isChosen take={taking(props, key.time)} />
      ))}
    </>
  );
}
