/*
 * Draws a layer's course over time inside its row. An ordinary layer becomes a curve of its
 * presence, with a Key at each distinct keyframe time; pressing one goes to that time and leaves
 * the drag to dragKey, which calls back with the new times. A film becomes a strip as long as its
 * trimmed footage. The components are memoised, which only helps while callers pass the same scale
 * object.
 */
import { memo } from 'react';
import { withChanged } from '../../../../shared/designer/arrange.ts';
import { type DesignerDurations, type DesignerLayer, totalOf } from '../../../../shared/designer/document.ts';
import { withKeysMoved } from '../../../../shared/designer/tracks.ts';
import { useStill } from '../shelf/useStill.ts';
import { change, goTo } from '../state/board.ts';
import { keyTimesOf, pathOf, presenceOf } from './curves.ts';
import { dragKey, Key } from './Key.tsx';
import type { TimeScale } from './scale.ts';

interface Props {
  layer: DesignerLayer;
  durations: DesignerDurations;
  scale: TimeScale;
  height: number;
}

/** How much of a layer is there over time, with its keyframes on the curve. */
export const Lane = memo(function Lane({ layer, durations, scale, height }: Props) {
  const presence = presenceOf(layer, durations);
  // SVG y grows downwards, so full presence lies at the smaller number. At a height of 26,
  // presence 1 is drawn at 6, presence 0 at 21 and a half at 13.5.
  const [low, high] = [height - 5, 6];
  const yOf = (time: number) => low - (low - high) * presence(time);
  const total = totalOf(durations);
  const line = pathOf(scale, 0, total, yOf);
  const move = (from: number) => (event: React.PointerEvent) => {
    goTo(from);
    dragKey(event, scale, from, (time) => {
      change(
        (document) =>
          withChanged(document, [layer.id], (each) => withKeysMoved(each, { time: from }, time, document.durations)),
        `${layer.id} keyframe`,
      );
      goTo(time);
    });
  };
  return (
    <>
      <path className="filled" d={`${line}V${low}H${scale.xOf(0)}z`} />
      <path className="line" d={line} />
      {keyTimesOf(layer).map((time) => (
        <Key key={time} x={scale.xOf(time)} y={yOf(time)} take={move(time)} />
      ))}
    </>
  );
});

/** When a film is there, as a strip of its pictures. */
export const FilmLane = memo(function FilmLane({ layer, scale, height }: Props) {
  const { connectionId, path, start, trimStart, trimEnd, sourceDuration } = layer.referenceVideo!;
  const picture = useStill(Number(connectionId), path);
  // The strip ends where the trimmed footage does: a start of 1000, a source of 5000 and trims of
  // 500 and 1500 give an end at 4000.
  const [from, to] = [scale.xOf(start), scale.xOf(start + sourceDuration - trimStart - trimEnd)];
  return (
    <foreignObject x={from} y="3" width={Math.max(1, to - from)} height={height - 6}>
      <div className="strip" style={picture ? { backgroundImage: `url(${picture})` } : {}} />
    </foreignObject>
  );
});

/** All layers of a group, one over the other. */
export const GroupLane = memo(function GroupLane({
  layers,
  ...rest
}: Omit<Props, 'layer'> & { layers: DesignerLayer[] }) {
  return layers.map((layer) => (
    <g key={layer.id} className="one-of-many">
      <Lane layer={layer} {...rest} />
    </g>
  ));
});
