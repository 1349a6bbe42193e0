import { setTimeout as pause } from 'node:timers/promises';
import type {
  NativeAudioFrame,
  NativeVideoFrame,
  NdiFinder,
  NdiReceiver,
  NdiSender,
  ReceiveOptions,
} from '../../app/src/ndi/binding.ts';

// An NDI binding that tells the parent process what native code would have got, and fails on command: by the
// colour of a picture's first pixel, so that a test steers it through the sender process's own messages. What a source
// gives is its name: one word for each capture, the last one from then on.

/** Such a picture is on its way until the process is told to stop. */
export const LASTING_BLUE = 1;
export const FAILING_BLUE = 2;
export const CRASHING_BLUE = 3;

export const initialize = (): boolean => process.env.FAKE_NDI !== 'broken';
export const version = (): string => 'fake 1.0';

export const find = async (): Promise<NdiFinder> => ({ sources: () => [], wait: pause });

export async function send({ name }: { name: string }): Promise<NdiSender> {
  const tell = (kind: string, frame: NativeVideoFrame | NativeAudioFrame) =>
    process.send?.({
      type: 'native',
      kind,
      name,
      ...frame,
      timecode: String(frame.timecode),
      data: [...frame.data.subarray(0, 8)],
    });
  const stopped = new Promise<void>((stop) => {
    process.on('message', ({ type }: { type: string }) => type === 'stop' && stop());
  });
  return {
    sourcename: () => `COMPUTER (${name})`,
    connections: () => 2,
    audio: async (frame) => void tell('audio', frame),
    video: async (frame) => {
      const [blue] = frame.data;
      if (blue === CRASHING_BLUE) process.exit(7);
      if (blue === LASTING_BLUE) await stopped;
      if (blue === FAILING_BLUE) throw Object.assign(new Error('The adapter is gone'), { code: 'ADAPTER_GONE' });
      tell('video', frame);
    },
  };
}

export const REFUSED_KEY = 13;
/** From then on the source can't be controlled. */
export const LAST_KEY = 27;
export const COLOR_FORMAT_RGBX_RGBA = 2;
export const BANDWIDTH_LOWEST = 2;

const FAILURES: Record<string, string> = {
  nothing: 'No frame came within the requested time interval',
  text: 'Received non-video data',
  lost: 'The connection was lost',
};

export async function receive({ source, colorFormat, bandwidth }: ReceiveOptions): Promise<NdiReceiver> {
  const words = source.name.split(' ');
  let isSupported = true;
  const sent = (...event: unknown[]) => {
    process.send?.({ type: 'native', event: event.join(' ') });
    if (event[1] === LAST_KEY) words.unshift('text');
    return event[1] !== REFUSED_KEY;
  };
  const video: NdiReceiver['video'] = async () => {
    await pause(5);
    const word = words.length > 1 ? words.shift()! : words[0]!;
    if (word === 'text') isSupported = false;
    if (FAILURES[word]) throw new Error(FAILURES[word]);
    const layout = { xres: 2, yres: 2, lineStrideBytes: 16, fourCC: 0, pictureAspectRatio: 1, frameFormatType: 1 };
    const times = { timecode: 17999999999999999n, timestamp: 1n, frameRateN: 200, frameRateD: 1 };
    return { type: 'video', ...layout, ...times, data: Buffer.alloc(32, 200) };
  };
  return {
    colorFormat: colorFormat!,
    bandwidth: bandwidth!,
    kvm: {
      isAvailable: () => true,
      isSupported: () => isSupported,
      pointer: (x, y) => sent('pointer', x, y),
      button: (button, pressed) => sent('button', button, pressed),
      wheel: (axis, delta) => sent('wheel', axis, delta),
      key: (keysym, pressed) => sent('key', keysym, pressed),
    },
    data: video,
    video,
  };
}
