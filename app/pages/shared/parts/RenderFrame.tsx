/*
 * Embeds a page in an iframe and keeps its scale in step with the width of the parent element.
 */
import { type RefObject, useEffect } from 'react';
import type { GraphicCommand } from '../../../shared/protocol.ts';

export interface RenderPage extends Window {
  __torvaHandleUpdate?: (command: GraphicCommand) => void;
}

interface Props {
  frame: RefObject<HTMLIFrameElement | null>;
  title: string;
  src: string;
}

/** A render page, as large as the element that it stands in. */
export function RenderFrame({ frame, title, src }: Props) {
  useEffect(() => {
    const holder = frame.current!.parentElement!;
    const watch = new ResizeObserver(() => {
      // A holder 960 pixels wide gives 0.5; its height plays no part.
      frame.current!.style.scale = String(holder.clientWidth / 1920);
    });
    // Observing reports once at the start too, which sets the first scale without any resize.
    watch.observe(holder);
    return () => watch.disconnect();
  }, [frame]);
  return <iframe ref={frame} title={title} src={src} tabIndex={-1} />;
}
