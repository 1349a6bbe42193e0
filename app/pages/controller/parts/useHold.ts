import { type PointerEvent, useRef, useState } from 'react';

/** A slip of the mouse must not reach the air. */
export function useHold(milliseconds: number, act: () => unknown) {
  const [isHeld, setHeld] = useState(false);
  /** Somebody let go too soon, and is still there. */
  const [isBrief, setBrief] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const stop = () => {
    clearTimeout(timer.current);
    setBrief(isHeld);
    setHeld(false);
  };
  const onPointerDown = (event: PointerEvent<HTMLButtonElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    setHeld(true);
    clearTimeout(timer.current); // a second finger begins anew
    timer.current = setTimeout(() => {
      setHeld(false);
      act();
    }, milliseconds);
  };
  const onPointerLeave = () => setBrief(false);
  return { isHeld, isBrief, pointer: { onPointerDown, onPointerUp: stop, onPointerCancel: stop, onPointerLeave } };
}
