/*
 * Listens on the window while something is open, and removes both listeners on closing or
 * unmounting.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react';

/** A press outside, or Escape, closes what is open. */
export function useCloseOutside(around: RefObject<HTMLElement | null>, isOpen: boolean, close: () => void): void {
  // An effect event calls the latest `close`, so a new function on each render doesn't attach the
  // listeners again.
  const leave = useEffectEvent(close);
  useEffect(() => {
    if (!isOpen) return;
    const press = ({ target }: PointerEvent) => !around.current?.contains(target as Node) && leave();
    const key = (event: KeyboardEvent) => event.key === 'Escape' && leave();
    window.addEventListener('pointerdown', press);
    window.addEventListener('keydown', key);
    return () => {
      window.removeEventListener('pointerdown', press);
      window.removeEventListener('keydown', key);
    };
  }, [around, isOpen]);
}
