import type { PointerEvent } from 'react';
import type { TimeScale } from './scale.ts';

interface Props {
  x: number;
  y: number;
  isChosen?: boolean;
  take: (event: PointerEvent) => void;
}

/** A keyframe to be dragged to another time. */
export function Key({ x, y, isChosen = false, take }: Props) {
  return (
    <path
      className={isChosen ? 'key chosen' : 'key'}
      d={`M${x} ${y - 4.5}l4.5 4.5-4.5 4.5-4.5-4.5z`}
      onPointerDown={(event) => {
        event.stopPropagation();
        take(event);
      }}
    />
  );
}

const STEP_MS = 10;

/** Follows a keyframe from its time to another, in steps of a hundredth of a second. */
export function dragKey(event: PointerEvent, scale: TimeScale, from: number, move: (time: number) => void): void {
  // The keyframe is drawn anew at each step; its row stays.
  const row = event.currentTarget.closest<SVGElement>('svg')!;
  const start = event.clientX;
  let hasMoved = false;
  row.setPointerCapture(event.pointerId);
  row.onpointermove = ({ clientX }) => {
    hasMoved ||= Math.abs(clientX - start) > 2;
    if (hasMoved) move(Math.round(scale.timeAt(scale.xOf(from) + clientX - start) / STEP_MS) * STEP_MS);
  };
  row.onlostpointercapture = () => {
    row.onpointermove = null;
  };
}
