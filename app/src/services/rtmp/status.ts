import type { RtmpStatus } from '../../../shared/outputs.ts';
import type { BridgeStatistics } from './bridgeMessages.ts';

export interface RtmpBroadcastStatus extends RtmpStatus, BridgeStatistics {
  streamName: string;
  server: string;
  hasStreamKey: boolean;
  startedAt: string | null;
  encoder: 'VideoToolbox' | 'x264';
  error: { code: string; message: string } | null;
}

const NO_COUNTS: BridgeStatistics = {
  frames: 0,
  audioBlocks: 0,
  receivedFrames: 0,
  receivedAudioBlocks: 0,
  videoQueueDepth: 0,
  audioQueueDepth: 0,
  droppedFrames: 0,
  droppedAudioBlocks: 0,
};

export const firstStatus = (platform: NodeJS.Platform): RtmpBroadcastStatus => ({
  state: 'disconnected',
  streamName: '',
  server: '',
  outputId: 'render1',
  hasStreamKey: false,
  startedAt: null,
  ...NO_COUNTS,
  encodedFps: 0,
  encoder: platform === 'darwin' ? 'VideoToolbox' : 'x264',
  message: 'Not connected',
  error: null,
});

/** The rate at which the server takes the stream, from how far ffmpeg's media time moves against the clock. */
export class DeliveredRate {
  private last: { media: number; at: number } | null = null;

  /** Frames a second at the stream's 50, or null when this figure gives none. */
  take(media: number, now: number): number | null {
    if (media <= (this.last?.media ?? 0)) return null;
    const before = this.last;
    this.last = { media, at: now };
    if (!before || now - before.at < 100) return null;
    const share = (media - before.media) / ((now - before.at) * 1000);
    return Math.min(99.9, Math.max(0, share * 50));
  }
}
