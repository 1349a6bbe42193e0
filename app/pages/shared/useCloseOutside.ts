import { useEffect, useEffectEvent } from 'react';

/** A press outside, or Escape, closes what is open. The key that opened it counts as inside: it closes it by itself. */
export function useCloseOutside(isOpen: boolean, close: () => void, inside = '.sheet, [aria-expanded=true]'): void {
  const press = useEffectEvent(({ target }: PointerEvent) => {
    if (!(target instanceof Element && target.closest(inside))) close();
  });
  const key = useEffectEvent((event: KeyboardEvent) => event.key === 'Escape' && close());
  useEffect(() => {
    if (!isOpen) return;
    const events = new AbortController();
    window.addEventListener('pointerdown', press, events);
    window.addEventListener('keydown', key, events);
    return () => events.abort();
  }, [isOpen]);
}
