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
    let shown = Promise.resolve();
    const stop = desktop!.onRenderPreviewFrame((preview) => {
      if (preview.outputId === id) shown = shown.then(() => show(preview, canvas.current)).catch(console.error);
    });
    void desktop!.startRenderPreview(id);
    return () => {
      stop();
      void desktop!.stopRenderPreview(id);
    };
  }, [output]);
  return <canvas ref={canvas} width={480} height={270} />;
}

/** Pictures outside of the script's own memory: the browser uses the same piece of its own for each. */
async function show({ frame }: PreviewFrame, canvas: HTMLCanvasElement | null): Promise<void> {
  const picture = await createImageBitmap(new Blob([frame as Uint8Array<ArrayBuffer>]));
  canvas?.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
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
