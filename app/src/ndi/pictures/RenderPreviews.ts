import { asText } from '../../utils/looseValues.ts';
import type { NdiPreviewFrame } from '../OutputFeeds.ts';
import { hold, letGo } from './heldPictures.ts';
import { scaleBgra, unpremultiplyBgra } from './pixels.ts';

const WIDTH = 480;
const HEIGHT = 270;
const SPACING_MS = Math.round(1000 / 6);
const RESIZE_QUIET_MS = 200;

export interface RenderPreviewFrame extends NdiPreviewFrame {
  xres: number;
  yres: number;
}

interface Preview {
  lastSend: number;
  /** What the page has; a page that is loaded again needs it, since a graphic that stands still isn't painted again. */
  sent?: RenderPreviewFrame;
  /** The newest frame that came too soon after the one before. */
  held: NdiPreviewFrame | null;
  timer?: NodeJS.Timeout;
  unsubscribe: () => void;
}

interface Road {
  subscribe(outputId: string, take: (frame: NdiPreviewFrame) => void): () => void;
  send(frame: RenderPreviewFrame): void;
}

/** Small live pictures of the outputs for the controller, six a second at most, made from what is captured anyway. */
export class RenderPreviews {
  private readonly previews = new Map<string, Preview>();
  private resizeTimer?: NodeJS.Timeout;
  private warned = false;

  constructor(private readonly road: Road) {}

  async start(requested: unknown, startEngine: () => Promise<unknown>) {
    const outputId = asText(requested).trim();
    if (!outputId) return { started: false, error: 'Missing output id' };
    const running = this.previews.get(outputId);
    if (running) {
      if (running.sent) this.road.send(running.sent);
      return { started: true, outputId };
    }
    const preview: Preview = { lastSend: Number.NEGATIVE_INFINITY, held: null, unsubscribe: () => {} };
    this.previews.set(outputId, preview);
    await startEngine();
    if (this.previews.get(outputId) === preview) {
      preview.unsubscribe = this.road.subscribe(outputId, (frame) => this.take(preview, frame));
    }
    return { started: true, outputId };
  }

  stop(requested: unknown) {
    const outputId = asText(requested).trim();
    const preview = this.previews.get(outputId);
    clearTimeout(preview?.timer);
    preview?.unsubscribe();
    if (preview) keep(preview, null);
    this.previews.delete(outputId);
    return { stopped: true, outputId };
  }

  stopAll(): void {
    for (const outputId of [...this.previews.keys()]) this.stop(outputId);
  }

  /** Called while the controller window changes its size: the main loop then belongs to the outputs. */
  markResizeActive(): void {
    clearTimeout(this.resizeTimer);
    this.resizeTimer = setTimeout(() => this.clearResize(), RESIZE_QUIET_MS).unref();
  }

  clearResize(): void {
    clearTimeout(this.resizeTimer);
    this.resizeTimer = undefined;
  }

  /** The last frame of a burst arrives late rather than never: it may be the one where a graphic is gone. */
  private take(preview: Preview, frame: NdiPreviewFrame): void {
    if (this.resizeTimer) return;
    const wait = preview.lastSend + SPACING_MS - performance.now();
    if (wait > 0) {
      keep(preview, frame);
      preview.timer ??= setTimeout(() => this.release(preview), wait).unref();
      return;
    }
    clearTimeout(preview.timer);
    preview.timer = undefined;
    keep(preview, null);
    this.forward(preview, frame);
  }

  private release(preview: Preview): void {
    const frame = preview.held;
    preview.timer = undefined;
    if (frame && !this.resizeTimer) this.forward(preview, frame);
    keep(preview, null);
  }

  private forward(preview: Preview, payload: NdiPreviewFrame): void {
    const { width, height } = payload;
    if (!width || !height) return;
    try {
      const frame = unpremultiplyBgra(scaleBgra(payload.frame, { width, height }, { width: WIDTH, height: HEIGHT }));
      const size = { width: WIDTH, height: HEIGHT, xres: WIDTH, yres: HEIGHT, lineStrideBytes: WIDTH * 4 };
      preview.lastSend = performance.now();
      this.warned = false;
      preview.sent = { ...payload, ...size, frame };
      this.road.send(preview.sent);
    } catch (error) {
      if (!this.warned) console.warn('[NDI Preview] Could not create downscaled frame:', (error as Error).message);
      this.warned = true;
    }
  }
}

function keep(preview: Preview, frame: NdiPreviewFrame | null): void {
  if (frame) hold(frame.frame);
  if (preview.held) letGo(preview.held.frame);
  preview.held = frame;
}
