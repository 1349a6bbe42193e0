/*
 * Fits the picture into the stage and converts points and boxes from picture units to screen
 * pixels. The view is measured anew whenever the stage changes size, and the other helpers only
 * read it.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';
import type { Box, Point } from '../../../../shared/designer/boxes.ts';
import { CANVAS } from '../../../../shared/designer/document.ts';

/** Where the picture lies on the stage, in pixels of the screen. */
export interface View {
  scale: number;
  left: number;
  top: number;
}

/** Room beside the picture for what is still outside. */
const ASIDE = 60;

export function useView(stage: RefObject<HTMLElement | null>): View {
  const [view, setView] = useState<View>({ scale: 0.1, left: 0, top: 0 });
  useLayoutEffect(() => {
    const fit = () => {
      const { clientWidth, clientHeight } = stage.current!;
      const above = window.innerWidth > 1700 ? 20 : 14;
      // The tighter direction decides, so the whole picture fits. The lower limit keeps the scale
      // above zero in a tiny stage, as pointer distances are divided by it.
      const scale = Math.max(
        0.05,
        Math.min((clientWidth - 2 * ASIDE) / CANVAS.width, (clientHeight - 2 * above) / CANVAS.height),
      );
      const left = Math.round((clientWidth - CANVAS.width * scale) / 2);
      setView({ scale, left, top: Math.round((clientHeight - CANVAS.height * scale) / 2) });
    };
    // Observing also reports the first size, so fit needs no call of its own.
    const watch = new ResizeObserver(fit);
    watch.observe(stage.current!);
    return () => watch.disconnect();
  }, [stage]);
  return view;
}

export const onScreen = ({ scale, left, top }: View, { x, y }: Point): Point => ({
  x: left + x * scale,
  y: top + y * scale,
});

/**
 * Only place and size are returned; a rotation must be applied by the caller.
 */
export const boxOnScreen = (view: View, box: Box): Box => ({
  ...onScreen(view, box),
  width: box.width * view.scale,
  height: box.height * view.scale,
});
