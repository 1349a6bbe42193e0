import { useEffect, useRef } from 'react';
import { trial } from '../state/trial.ts';

/** The graphic as the outputs get it, in place of the drawing. */
export function TriedGraphic() {
  const place = useRef<HTMLDivElement>(null);
  const graphic = trial.use((state) => state.graphic);
  useEffect(() => {
    if (graphic) place.current!.replaceChildren(graphic);
  }, [graphic]);
  return <div ref={place} />;
}
