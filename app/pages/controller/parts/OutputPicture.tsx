import { type RefObject, useEffect, useRef } from 'react';
import { type Air, goingOut, type Output } from '../../../shared/air.ts';
import type { PreviewFrame } from '../../../shared/outputs.ts';
import { desktop } from '../../shared/desktop.ts';
import { RenderFrame, type RenderPage } from '../../shared/parts/RenderFrame.tsx';
import { steady } from '../../shared/steady.ts';
import { desk } from '../state/desk.ts';

/** What an output shows now: the engine's own pictures in the desktop, the render page itself elsewhere. */
export const OutputPicture = ({ output }: { output: Output }) => (
  <div className="mon">{desktop ? <Frames output={output} /> : <Page output={output} />}</div>
);

function Frames({ output }: { output: Output }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const id = `render${output}`;
    const stop = desktop!.onRenderPreviewFrame((frame) => {
      if (frame.outputId === id && canvas.current) paint(canvas.current, frame);
    });
    void desktop!.startRenderPreview(id);
    return () => {
      stop();
      void desktop!.stopRenderPreview(id);
    };
  }, [output]);
  return <canvas ref={canvas} width={480} height={270} />;
}

/** A canvas takes red first. */
function paint(canvas: HTMLCanvasElement, { width, height, frame }: PreviewFrame): void {
  const image = new ImageData(width, height);
  const { data } = image;
  for (let at = 0; at < data.length; at += 4) {
    data[at] = frame[at + 2]!;
    data[at + 1] = frame[at + 1]!;
    data[at + 2] = frame[at]!;
    data[at + 3] = frame[at + 3]!;
  }
  canvas.getContext('2d')?.putImageData(image, 0, 0);
}

function Page({ output }: { output: Output }) {
  const frame = useRef<HTMLIFrameElement>(null);
  useSameAir(output, frame);
  return <RenderFrame frame={frame} title={`Picture of output ${output}`} src={`/${output}?preview=1`} />;
}

/** The page hears the same events as the output itself; what it missed before it was there, it is told here. */
function useSameAir(output: Output, frame: RefObject<HTMLIFrameElement | null>) {
  const air = desk.use((state) => state.air);
  const before = useRef<Air>(new Map());
  useEffect(() => {
    const iframe = frame.current!;
    const tell = () => {
      const page = iframe.contentWindow as RenderPage | null;
      for (const [itemId, { command }] of before.current) {
        if (!air.has(itemId)) page?.__torvaHandleUpdate?.(goingOut(command));
      }
      for (const { command, outputs, since } of air.values()) {
        if (!outputs.includes(output)) continue;
        page?.__torvaHandleUpdate?.({ ...command, animation: 'animate-in', airedFor: steady() - since });
      }
      before.current = air;
    };
    tell();
    iframe.addEventListener('load', tell);
    return () => iframe.removeEventListener('load', tell);
  }, [air, output, frame]);
}
