// Blocks of sound: 32-bit floats at 48 kHz. Inside the engine they are interleaved (left, right, left, …).

export const SAMPLE_RATE = 48_000;
export const CHANNELS = 2;
export const BLOCK_SAMPLES = 9600;
export const BLOCK_MS = 200;
export const FRAME_BYTES = CHANNELS * 4;
export const SECOND_BYTES = SAMPLE_RATE * FRAME_BYTES;
export const BLOCK_BYTES = BLOCK_SAMPLES * FRAME_BYTES;
/** 20 ms: how a sound begins, and how the others make room for it. */
export const START_FADE_SAMPLES = 960;
/** 5 ms: long enough that an edge doesn't click. */
export const AUDIO_EDGE_FADE_SAMPLES = 240;

/** The floats of a block, over its own memory. */
export function samplesOf(block: Buffer): Float32Array {
  if (block.byteOffset % 4 === 0) return new Float32Array(block.buffer, block.byteOffset, block.length >>> 2);
  const aligned = new Float32Array(block.length >>> 2);
  Buffer.from(aligned.buffer).set(block.subarray(0, aligned.byteLength));
  return aligned;
}

export const bytesOf = (samples: Float32Array): Buffer =>
  Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength);

export const clampSample = (value: number): number => Math.min(1, Math.max(-1, value));

export function interleavedFloat32ToPlanar(block: Buffer, channels: number, samples: number): Buffer {
  const input = samplesOf(block);
  const planar = new Float32Array(input.length);
  for (let channel = 0; channel < channels; channel += 1) {
    for (let sample = 0; sample < samples; sample += 1) {
      planar[channel * samples + sample] = input[sample * channels + channel]!;
    }
  }
  return bytesOf(planar);
}

/** What each of several sources has of the mix, so that more of them don't get louder. */
export const shareOf = (sources: number): number => 1 / Math.sqrt(Math.max(1, sources));

/** Sums blocks at 1/√n each, and never beyond full scale. The share that was heard last glides to the new one. */
export function mixInterleavedFloat32(
  blocks: Buffer[],
  channels: number,
  samples: number,
  share = shareOf(blocks.length),
  lastShare = share,
): Buffer {
  const mix = new Float32Array(samples * channels);
  for (const block of blocks) {
    const input = samplesOf(block);
    const count = Math.min(mix.length, input.length);
    for (let index = 0; index < count; index += 1) mix[index]! += input[index]!;
  }
  glide(mix, lastShare, share, START_FADE_SAMPLES);
  return bytesOf(mix);
}

/**
 * Multiplies a block by a factor that goes from its last value to a new one, within so many frames or all of them, since
 * a jump between two blocks clicks.
 */
export function glide(values: Float32Array, from: number, to: number, frames = values.length / CHANNELS): void {
  for (let index = 0; index < values.length; index += 1) {
    const frame = Math.floor(index / CHANNELS) + 1;
    values[index] = clampSample(values[index]! * (frame < frames ? from + ((to - from) * frame) / frames : to));
  }
}

/** Fades the beginning or the end of a block, in place. */
export function fadeInterleavedEdge(
  block: Buffer,
  channels: number,
  samples: number,
  edge: 'in' | 'out',
  length = AUDIO_EDGE_FADE_SAMPLES,
): Buffer {
  const values = new Float32Array(block.buffer, block.byteOffset, block.length >>> 2);
  const count = Math.min(samples, Math.max(0, length));
  const first = edge === 'in' ? 0 : samples - count;
  for (let frame = 0; frame < count; frame += 1) {
    const gain = (edge === 'in' ? frame + 1 : count - frame - 1) / count;
    for (let channel = 0; channel < channels; channel += 1) values[(first + frame) * channels + channel]! *= gain;
  }
  return block;
}

/** From the last values heard down to silence: what fills a gap without a click. */
export function rampFromLastSamples(last: number[], channels: number, samples: number): Buffer {
  const ramp = new Float32Array(samples * channels);
  const count = Math.min(samples, AUDIO_EDGE_FADE_SAMPLES);
  for (let frame = 0; frame < count; frame += 1) {
    const gain = (count - frame - 1) / count;
    for (let channel = 0; channel < channels; channel += 1) {
      ramp[frame * channels + channel] = (last[channel] ?? 0) * gain;
    }
  }
  return bytesOf(ramp);
}

/** Of each channel: from where a way down to silence begins. */
export function lastSamplesOf(block: Buffer, samples: number): number[] {
  const values = samplesOf(block);
  const last = (samples - 1) * CHANNELS;
  return Array.from({ length: CHANNELS }, (_, channel) => values[last + channel] ?? 0);
}
