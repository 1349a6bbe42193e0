/*
 * Shows one graphic in two live pictures that play in and out together. The parent holds whether
 * it is shown, switched by the space bar or the button, and hands that to both. Each picture keeps
 * its own element across renders: one effect loads or updates it, a second one plays or stops it.
 */
import { useEffect, useRef, useState } from 'react';
import { SimpleElement } from '../../../graphics/authored/SimpleElement.ts';
import type { SimpleGraphic } from '../../../shared/designer/simpleGraphic.ts';
import { SIMPLE_PLACEMENT } from '../../../shared/designer/simpleGraphic.ts';
import type { Placement } from '../../../shared/graphicPage.ts';

// Must run before the first picture is made: the browser refuses to construct an element class
// that isn't registered.
customElements.define('torva-simple-graphic', SimpleElement);

/** Far enough from the corner for the shadow. */
const CLOSE_UP: Placement = { x: 28, y: 18, origin: 'top-left' };

/** The graphic while its form is filled in: in the whole picture, and its box at full size. */
export function Pictures({ graphic }: { graphic: SimpleGraphic }) {
  const [isShown, setShown] = useState(true);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // In an input the space is text, and a focused button already answers to it, so handling it
      // here as well would switch twice.
      if (event.key !== ' ' || (event.target as Element).matches('input, button')) return;
      event.preventDefault();
      setShown((before) => !before);
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, []);
  return (
    <main className="stage">
      <Picture className="whole" graphic={graphic} placement={SIMPLE_PLACEMENT} isShown={isShown} />
      <div className="caption">
        At full size
        <button type="button" onClick={() => setShown(!isShown)}>
          <kbd>Space</kbd> plays it in and out
        </button>
      </div>
      <Picture className="close-up" graphic={graphic} placement={CLOSE_UP} isShown={isShown} />
    </main>
  );
}

interface Props {
  className: string;
  graphic: SimpleGraphic;
  placement: Placement;
  isShown: boolean;
}

function Picture({ className, graphic, placement, isShown }: Props) {
  const frame = useRef<HTMLDivElement>(null);
  const element = useRef<SimpleElement>(null);
  // Has to stand before the effect that plays: effects run in order, and on mount that one needs
  // the element made here. ShortForm builds a new graphic object whenever it renders, so this runs
  // then too, while switching in and out leaves it alone.
  useEffect(() => {
    const shown = element.current ?? new SimpleElement(graphic);
    shown.graphic = graphic;
    const texts = Object.fromEntries(graphic.fields.map((field) => [field.name, field.default]));
    const data = { ...texts, placement };
    if (element.current) void shown.updateAction({ data });
    else void shown.load({ data });
    element.current = shown;
    frame.current?.append(shown);
  }, [graphic, placement]);
  useEffect(() => {
    void (isShown ? element.current?.playAction() : element.current?.stopAction());
  }, [isShown]);
  return (
    <div className={className}>
      <div ref={frame} />
    </div>
  );
}
