import { type KeyboardEvent, type MouseEvent, useRef } from 'react';

/**
 * Voices, switches and the screen reader of a tablet press by a click that no pointer came before. Enter and Space do
 * nothing: held down, they would play row after row.
 */
export function useBareClick(act: () => unknown) {
  const isPointed = useRef(false);
  const onPointerDownCapture = () => {
    isPointed.current = true;
  };
  const onClick = ({ detail }: MouseEvent) => {
    const isByPointer = isPointed.current && detail > 0;
    isPointed.current = false;
    if (!isByPointer) act();
  };
  return { onPointerDownCapture, onClick, onKeyDown: letBe, onKeyUp: letBe };
}

const letBe = (event: KeyboardEvent) => ['Enter', ' '].includes(event.key) && event.preventDefault();
