/*
 * Turns vertical drags and keys into places on a scale of 0 to 100 and sends the gain of each
 * place to setLevel. The level itself isn't held here: it comes back as the gain prop, from which
 * the place is worked out again at each render.
 */
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from 'react';
import { gainAt, inDecibels, placeOf } from '../model/scale.ts';
import type { Strip } from '../model/strips.ts';
import { setLevel } from '../state/levels.ts';

const STEP = 2;
const STEPS: Record<string, number> = { ArrowUp: STEP, ArrowDown: -STEP, PageUp: 5 * STEP, PageDown: -5 * STEP };

/** It moves by as much as the hand does, wherever it is taken: a click beside it changes nothing on air. */
export function Fader({ about, name, gain }: { about: Strip; name: string; gain: number }) {
  const taken = useRef<{ y: number; place: number } | null>(null);
  const place = placeOf(gain);
  const moveTo = (next: number) => setLevel(about, { gain: gainAt(next) });
  const take = (event: PointerEvent) => {
    // With the pointer captured, moves and the release still arrive here when the hand leaves the
    // slot.
    event.currentTarget.setPointerCapture(event.pointerId);
    taken.current = { y: event.clientY, place };
  };
  const move = ({ clientY, currentTarget }: PointerEvent) => {
    if (!taken.current) return;
    const { y, place: from } = taken.current;
    // Measured from where the drag began, not from the last move. Taken at place 60 in a slot 200
    // px high, 20 px upwards gives 60 + 20 / 200 * 100 = 70.
    if (clientY !== y) moveTo(from + ((y - clientY) / currentTarget.clientHeight) * 100);
  };
  const press = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    // Other keys, Tab among them, keep what the browser does with them.
    if (!step) return;
    event.preventDefault();
    moveTo(place + step);
  };
  const letGo = () => {
    taken.current = null;
  };
  return (
    <div
      className="slot"
      role="slider"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={`Level of ${name}`}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(place)}
      aria-valuetext={inDecibels(gain)}
      title="A double click sets it to 0 dB"
      onPointerDown={take}
      onPointerMove={move}
      onPointerUp={letGo}
      onPointerCancel={letGo}
      onDoubleClick={() => setLevel(about, { gain: 1 })}
      onKeyDown={press}
    >
      <i className="cap" style={{ '--at': `${place.toFixed(1)}%` } as CSSProperties} />
    </div>
  );
}
