/*
 * Connects to a source on the loopback address and turns its bytes into frames that a caller
 * fetches one by one. The socket writes straight into the memory of a frame reader; each finished
 * frame is converted to the wanted picture or sound shape and put into an inbox, where the
 * caller's promises wait. A connection that closes is opened anew after a short pause, while the
 * inbox and its waiting callers stay the same.
 */
import { EventEmitter, once } from 'node:events';
import { connect, type Socket } from 'node:net';
import type { NdiSource } from '../../../shared/outputs.ts';
import type { NdiReceiver, ReceivedFrame, ReceivedVideo, ReceiveOptions } from '../binding.ts';
import { clockNow } from '../clock.ts';
import { AUDIO_FORMAT_FLOAT_32_SEPARATE, BANDWIDTH_HIGHEST, COLOR_FORMAT_BGRX_BGRA, pictureAs } from './formats.ts';
import { sources } from './registry.ts';
import { type Deliver, type Description, FrameReader, type MemoryFor } from './wire.ts';

const RECONNECT_MS = 250;
/** What a caller that doesn't fetch its frames may fall behind: a few pictures, some seconds of sound. */
const LIMITS = { video: 4, audio: 32 };

export async function receive(options: ReceiveOptions): Promise<NdiReceiver> {
  const { colorFormat = COLOR_FORMAT_BGRX_BGRA, bandwidth = BANDWIDTH_HIGHEST } = options;
  const inbox = new Inbox();
  listen(options.source, bandwidth, (description, content) => inbox.put(received(description, content, colorFormat)));
  return {
    colorFormat,
    bandwidth,
    data: (milliseconds) => inbox.next(milliseconds),
    video: (milliseconds) => inbox.next(milliseconds, 'video') as Promise<ReceivedVideo>,
  };
}

/** Stays with the source: when its process comes back, on whatever port, the frames go on. */
export function listen(source: NdiSource, bandwidth: number, deliver: Deliver, memoryFor?: MemoryFor): void {
  // A restarted source has a new port, so the registry is asked by name on each attempt; the
  // address from the caller is only the fallback.
  const address = sources().find(({ name }) => name === source.name)?.urlAddress ?? source.urlAddress;
  const again = () => void setTimeout(() => listen(source, bandwidth, deliver, memoryFor), RECONNECT_MS);
  const port = Number(address?.split(':').at(-1));
  if (!port) {
    again();
    return;
  }
  const reader = new FrameReader(deliver, memoryFor);
  const socket: Socket = connect({
    host: '127.0.0.1',
    port,
    onread: {
      // Node asks for this memory before each read, after `took` has moved the reader on, so bytes
      // land where they belong without another copy.
      buffer: () => reader.room(),
      callback: (bytes) => {
        try {
          reader.took(bytes);
          return true;
        } catch {
          // Bytes that make no frame can't be brought back into step, so the connection is given
          // up; its close leads to the next attempt.
          socket.destroy();
          return false;
        }
      },
    },
  });
  // An error without a listener would end the process. The close that follows it does the
  // reconnecting, so there is one retry and not two.
  socket.on('error', () => {}).on('close', again);
  // The sender holds pictures back until it has this byte. Node keeps it until the connection
  // stands.
  socket.write(Uint8Array.of(bandwidth));
}

function received(description: Description, content: Buffer, colorFormat: number): ReceivedFrame {
  const timecode = BigInt(description.timecode);
  // Rounded first, because BigInt throws on a fraction.
  const timestamp = BigInt(Math.round(clockNow() * 10_000));
  if (description.type === 'video') {
    // The order counts: the bigint timecode has to replace the text one that the description
    // brings along.
    return { ...description, ...pictureAs(colorFormat, content, description.xres), timecode, timestamp };
  }
  const { type, sampleRate, channels, samples, stride } = description;
  return {
    type,
    audioFormat: AUDIO_FORMAT_FLOAT_32_SEPARATE,
    sampleRate,
    channels,
    samples,
    channelStrideInBytes: stride,
    timecode,
    timestamp,
    data: content,
  };
}

class Inbox extends EventEmitter {
  private readonly frames: ReceivedFrame[] = [];

  put(frame: ReceivedFrame): void {
    const sameKind = ({ type }: ReceivedFrame) => type === frame.type;
    this.frames.push(frame);
    // Counted per kind, so that sound never pushes out pictures. A fifth picture drops the oldest
    // of the five.
    if (this.frames.filter(sameKind).length > LIMITS[frame.type])
      this.frames.splice(this.frames.findIndex(sameKind), 1);
    this.emit('frame');
  }

  /** The oldest frame of a kind, or of any; without a time limit it waits for as long as it takes. */
  async next(limit = Number.POSITIVE_INFINITY, kind?: ReceivedFrame['type']): Promise<ReceivedFrame> {
    // A fixed end, since frames of another kind also wake the waiting caller and must not prolong
    // its time.
    const until = performance.now() + limit;
    for (;;) {
      const index = this.frames.findIndex(({ type }) => !kind || type === kind);
      const [frame] = index < 0 ? [] : this.frames.splice(index, 1);
      if (frame) return frame;
      // Looks again after each arrival: the frame may be of the other kind, or another caller may
      // have taken it.
      await this.arrival(until - performance.now());
    }
  }

  private async arrival(limit: number): Promise<void> {
    // A timeout has to be a whole number and not negative. With a limit of 0, a frame that is
    // already there is still given, because the inbox is searched first.
    const signal = Number.isFinite(limit) ? AbortSignal.timeout(Math.max(0, Math.ceil(limit))) : undefined;
    try {
      await once(this, 'frame', { signal });
    } catch {
      throw new Error('No frame came within the requested time interval');
    }
  }
}
