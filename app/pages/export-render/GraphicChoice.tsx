/*
 * Shows the graphic to be filmed as a button that opens a sheet with all of them. Choosing one
 * sets the desk's selection, from which ExportRender works out the graphic anew and passes it back
 * down.
 */
import { useState } from 'react';
import { desk } from '../controller/state/desk.ts';
import { useCloseOutside } from '../shared/useCloseOutside.ts';
import type { Graphic } from './film.ts';

interface Props {
  graphic: Graphic;
  graphics: Graphic[];
}

/**
 * The sheet is closed explicitly on a choice: picking the graphic that is already shown mounts
 * nothing anew, and it would stay open.
 */
export function GraphicChoice({ graphic, graphics }: Props) {
  const [isOpen, setOpen] = useState(false);
  useCloseOutside(isOpen, () => setOpen(false));
  return (
    <div className="graphic-choice">
      <button type="button" className="name" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <em>{graphic.number}</em>
        <b dir="auto">{graphic.name}</b>
        <small dir="auto">{graphic.words}</small>
      </button>
      {isOpen && (
        <div className="sheet">
          {graphics.map(({ key, number, name, words }) => (
            <button
              type="button"
              key={key}
              aria-current={key === graphic.key || undefined}
              onClick={() => [setOpen(false), desk.set({ selected: key })]}
            >
              <em>{number}</em>
              <b dir="auto">{name}</b>
              <small dir="auto">{words}</small>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
