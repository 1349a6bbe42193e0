import { STUDIO_RATE, toStudioRate } from '../model/studioRate.ts';

/** What browsers of the Chromium family have besides; the compiler doesn't know it yet. */
declare const MediaStreamTrackProcessor: new (options: {
  track: MediaStreamTrack;
  maxBufferSize: number;
}) => {
  readable: ReadableStream<AudioData>;
};

/** Music comes through these microphones too: nothing is taken away or made even. */
const AS_IT_IS = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
const PACKET_SAMPLES = STUDIO_RATE / 20;
/** Pieces of 10 ms that wait for a page that is busy: a second. */
const PATIENCE = 100;

export interface Heard {
  samples: Float32Array;
  channels: number;
  peak: number;
}

/**
 * Listens to a microphone until it is gone or isn't wanted any more. The samples come straight from its sound card: on
 * the way through an audio context some would get lost now and then, since that has a clock of its own.
 */
export async function listen(deviceId: string, take: (heard: Heard) => void, until: AbortSignal): Promise<void> {
  const audio = { deviceId: { exact: deviceId }, channelCount: { ideal: 2 }, ...AS_IT_IS };
  const [track] = (await navigator.mediaDevices.getUserMedia({ audio })).getAudioTracks();
  const sound = new MediaStreamTrackProcessor({ track: track!, maxBufferSize: PATIENCE }).readable.getReader();
  const stop = () => {
    track!.stop();
    void sound.cancel();
  };
  until.addEventListener('abort', stop);
  if (until.aborted) stop();
  let format = '';
  let convert = toStudioRate(STUDIO_RATE, 2);
  let packet = new Float32Array();
  let filled = 0;
  for (;;) {
    const { value: piece } = await sound.read();
    if (!piece) return;
    const channels = Math.min(2, piece.numberOfChannels);
    const size = PACKET_SAMPLES * channels;
    if (format !== `${piece.sampleRate} ${channels}`) {
      format = `${piece.sampleRate} ${channels}`;
      convert = toStudioRate(piece.sampleRate, channels);
      packet = new Float32Array(size);
      filled = 0;
    }
    for (const sample of convert(interleaved(piece, channels))) {
      packet[filled++] = sample;
      if (filled < size) continue;
      take({ samples: packet, channels, peak: packet.reduce((peak, value) => Math.max(peak, Math.abs(value)), 0) });
      filled = 0;
    }
  }
}

/** Of many channels the first two. */
function interleaved(piece: AudioData, channels: number): Float32Array {
  const frames = piece.numberOfFrames;
  const sound = new Float32Array(frames * channels);
  const one = new Float32Array(frames);
  for (let channel = 0; channel < channels; channel += 1) {
    piece.copyTo(one, { planeIndex: channel, format: 'f32-planar' });
    for (let frame = 0; frame < frames; frame += 1) sound[frame * channels + channel] = one[frame]!;
  }
  piece.close();
  return sound;
}
