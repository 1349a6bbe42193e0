/*
 * Drives a native dialog element from the `isOpen` prop. A press on the backdrop or the × only
 * calls `onClose`; the owner then lowers `isOpen`, and the effect closes the element. That fires
 * the element's own close event, so `onClose` runs a second time and must bear being repeated.
 */
import { type ReactNode, useEffect, useId, useRef } from 'react';
import './dialogs.css';

export interface ModalState {
  isOpen: boolean;
  onClose(): void;
}

/** A dialog that stays in the page, and keeps what was typed, while it is closed. No key closes it. */
export function Modal({ isOpen, onClose, title, children }: ModalState & { title: string; children: ReactNode }) {
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();
  useEffect(() => {
    // On a first render with `isOpen` false this closes what was never opened, which does nothing.
    if (!isOpen) return dialog.current!.close();
    dialog.current!.showModal();
    // A dialog without a field keeps the focus that `showModal` gave it.
    dialog.current!.querySelector<HTMLElement>('input, textarea')?.focus();
  }, [isOpen]);
  return (
    <dialog ref={dialog} className="modal" closedby="none" onClose={onClose} aria-labelledby={titleId}>
      <div className="behind" onPointerDown={onClose} />
      <div className="sheet">
        <div className="bar">
          <h2 id={titleId}>{title}</h2>
          <button type="button" className="shut" aria-label="Close" onClick={onClose}>
            ×
          </button>
        </div>
        {children}
      </div>
    </dialog>
  );
}
