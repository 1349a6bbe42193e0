/*
 * Rearranges received sound from one run of samples per channel into 32-bit floats that alternate
 * between the channels.
 */
import type { ReceivedAudio } from '../../ndi/binding.ts';
import { samplesOf } from '../../ndi/sound/audioBlocks.ts';

/** Planar sound as frame after frame. Samples that are missing or no numbers are silent. */
export function interleaved({ channels, samples, channelStrideInBytes, data }: ReceivedAudio): Buffer {
  const channelCount = Math.max(1, Number(channels) || 1);
  const sampleCount = Math.max(0, Number(samples) || 0);
  // The stride comes in bytes and a float takes four, so 4096 bytes are 1024 samples. A missing or
  // too small stride falls back to the sample count, as if the channels lay back to back.
  const stride = Math.max(sampleCount, Math.floor(channelStrideInBytes / 4) || 0);
  const planar = samplesOf(data);
  const frames = new Float32Array(sampleCount * channelCount);
  for (let channel = 0; channel < channelCount; channel += 1) {
    for (let sample = 0; sample < sampleCount; sample += 1) {
      frames[sample * channelCount + channel] = planar[channel * stride + sample] || 0;
    }
  }
  return Buffer.from(frames.buffer);
}
