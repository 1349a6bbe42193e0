/*
 * Offers a page two subscriptions built by one helper, which unpacks what a channel brings, hands
 * the pictures to the listener in order of arrival and answers with their sequence numbers. Live
 * input is decoded through a canvas kept between frames, while previews pass as they come.
 */
import type { BridgeLink, DesktopEvents } from '../../../shared/desktop.ts';
import type { LiveInputFrame } from '../../../shared/outputs.ts';

/** The page has these; the server's compiler doesn't know them. */
interface Surface {
  canvas: { width: number; height: number };
  drawImage(picture: object, x: number, y: number): void;
  getImageData(x: number, y: number, width: number, height: number): { data: Uint8ClampedArray<ArrayBuffer> };
}
declare const createImageBitmap: (content: Blob) => Promise<{ close(): void }>;
declare const OffscreenCanvas: new (
  width: number,
  height: number,
) => { getContext(kind: '2d', options: { willReadFrequently: boolean }): Surface };

/** How operator pages see the outputs and the live input. It runs inside the page, so it holds everything it uses. */
export function pictureMembers(link: BridgeLink) {
  /** Each is shown after the one before, and acknowledged however that ended. */
  const pictures =
    <Channel extends 'ndi:frame' | 'ndi:render-preview-frame', Picture>(
      channel: Channel,
      ack: 'ndi:ack-frame' | 'ndi:render-preview-ack',
      unpack: (packed: DesktopEvents[Channel][0]) => Promise<Picture>,
    ) =>
    (listener: (picture: Picture) => void) => {
      // The caller still gets a function to end with, though nothing was subscribed.
      if (typeof listener !== 'function') return () => {};
      let listening = true;
      let shown = Promise.resolve();
      const end = link.on(channel, (packed) => {
        // Unpacking starts on arrival, so several pictures can be unpacked at once; only showing
        // them waits its turn.
        const unpacking = unpack(packed);
        // Without the `catch`, one picture that failed to unpack, or a listener that threw, would
        // keep all later ones from being shown.
        shown = shown
          .catch(() => {})
          .then(async () => {
            try {
              const picture = await unpacking;
              if (listening) listener(picture);
            } finally {
              // Also sent for pictures that arrived before the end of listening and are no longer
              // shown.
              if (Number.isInteger(packed.sequence)) link.send(ack, packed.sequence);
            }
          });
      });
      return () => {
        listening = false;
        end();
      };
    };
  let surface: Surface | null = null;
  const decoded = async (live: LiveInputFrame) => {
    const { xres, yres, data } = live;
    // An empty blob can't be decoded and would reject.
    if (data.length === 0) return { ...live, data: new Uint8ClampedArray() };
    const picture = await createImageBitmap(new Blob([data as Uint8Array<ArrayBuffer>]));
    if (surface?.canvas.width !== xres || surface.canvas.height !== yres) {
      surface = new OffscreenCanvas(xres, yres).getContext('2d', { willReadFrequently: true });
    }
    // No `await` may come between drawing and reading: decodings overlap and share this surface,
    // so another picture could be drawn in between.
    surface.drawImage(picture, 0, 0);
    picture.close();
    return { ...live, data: surface.getImageData(0, 0, xres, yres).data };
  };
  return {
    onNdiFrame: pictures('ndi:frame', 'ndi:ack-frame', decoded),
    onRenderPreviewFrame: pictures('ndi:render-preview-frame', 'ndi:render-preview-ack', async (preview) => preview),
  };
}
