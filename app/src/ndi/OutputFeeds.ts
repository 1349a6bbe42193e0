/*
 * Hands an output's finished frames and sound to subscribers inside the program. Previews are kept
 * by output id and carry a running number; streams exist for the render outputs alone and may take
 * video, audio or both. Subscribing returns the function that ends the subscription, and the
 * notify methods call the subscribers one after another, logging one that throws so that the rest
 * still get their frame.
 */
import { FOURCC_BGRA } from './frames.ts';
import { isRenderOutput } from './outputIds.ts';
import type { NdiOutput } from './outputs.ts';
import type { NdiLogger } from './settings.ts';

export interface NdiPreviewFrame {
  outputId: string;
  sequence: number;
  width: number;
  height: number;
  fourCC: number;
  lineStrideBytes: number;
  /** The output's own frame: read it, never write into it. */
  frame: Buffer;
}

export interface NdiProgramVideoFrame {
  outputId: string;
  width: number;
  height: number;
  frameRateN: number;
  frameRateD: number;
  pixelFormat: 'bgra';
  timecode: string;
  /** The output's own frame, colour premultiplied by alpha. */
  frame: Buffer;
}

export interface NdiProgramAudioBlock {
  outputId: string;
  sampleRate: 48000;
  channels: 2;
  samples: number;
  sampleFormat: 'f32le';
  timecode: string;
  data: Buffer;
}

export interface StreamHandlers {
  video?: (frame: NdiProgramVideoFrame) => void;
  audio?: (block: NdiProgramAudioBlock) => void;
}
type TakePreview = (frame: NdiPreviewFrame) => void;

/** Who else gets an output's frames: small previews, and streams that broadcast the programme. */
export class OutputFeeds {
  /**
   * An entry lives as long as it has takers. When the last one leaves, the counter goes too, so
   * the next subscriber starts again at sequence 1.
   */
  private readonly previews = new Map<string, { sequence: number; takers: Set<TakePreview> }>();
  private readonly streams = new Map<string, Set<StreamHandlers>>();

  constructor(private readonly logger: NdiLogger) {}

  subscribePreview(outputId: unknown, take: unknown): () => void {
    const id = String(outputId ?? '');
    // A missing id or a taker that is not a function gives an unsubscribe that does nothing, where
    // subscribeStream would throw.
    if (!id || typeof take !== 'function') return () => {};
    const feed = this.previews.get(id) ?? { sequence: 0, takers: new Set() };
    this.previews.set(id, feed);
    // Being a Set, it holds the same function once however often it subscribes, and the first
    // unsubscribe removes it.
    feed.takers.add(take as TakePreview);
    return () => {
      feed.takers.delete(take as TakePreview);
      // The identity check matters when an old unsubscribe is called again: by then a newer feed
      // may stand under the same id and must stay.
      if (feed.takers.size === 0 && this.previews.get(id) === feed) this.previews.delete(id);
    };
  }

  notifyPreview(output: NdiOutput): void {
    const feed = this.previews.get(output.id);
    if (!feed) return;
    feed.sequence += 1;
    const { id: outputId, width, height, picture } = output;
    // Loops over a copy, so a taker added during delivery waits for the next frame.
    for (const take of [...feed.takers]) {
      try {
        take({
          outputId,
          sequence: feed.sequence,
          width,
          height,
          fourCC: FOURCC_BGRA,
          lineStrideBytes: width * 4,
          frame: picture.frame,
        });
      } catch (error) {
        this.logger.error?.(`[NDI] Output preview subscriber failed for ${outputId}:`, error);
      }
    }
  }

  subscribeStream(outputId: unknown, handlers: StreamHandlers): () => void {
    const id = String(outputId ?? '').trim();
    if (!isRenderOutput(id)) throw new TypeError('RTMP source must be render1 or render2');
    if (typeof handlers?.video !== 'function' && typeof handlers?.audio !== 'function') {
      throw new TypeError('At least one output stream callback is required');
    }
    // A copy makes each subscription its own entry: the same handlers object subscribed twice is
    // called twice, and each unsubscribe removes just its own.
    const subscription = { ...handlers };
    const stream = this.streams.get(id) ?? new Set();
    this.streams.set(id, stream.add(subscription));
    return () => void stream.delete(subscription);
  }

  isStreamed(outputId: string): boolean {
    // An emptied set stays in the map after the last unsubscribe, so the size decides and not the
    // presence of the key.
    return (this.streams.get(outputId)?.size ?? 0) > 0;
  }

  notifyStream<Kind extends keyof StreamHandlers>(
    outputId: string,
    kind: Kind,
    payload: Parameters<NonNullable<StreamHandlers[Kind]>>[0],
  ): void {
    for (const handlers of [...(this.streams.get(outputId) ?? [])]) {
      try {
        // A subscriber without a handler for this kind is passed over, so a video-only stream
        // never sees the audio.
        (handlers[kind] as ((payload: unknown) => void) | undefined)?.(payload);
      } catch (error) {
        this.logger.error?.(`[NDI] Output stream ${kind} subscriber failed for ${outputId}:`, error);
      }
    }
  }
}
