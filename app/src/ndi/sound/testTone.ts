import { bytesOf, CHANNELS, clampSample, SAMPLE_RATE, samplesOf } from './audioBlocks.ts';

const BEEP_SAMPLES = 3840;
const BEEP_FADE_SAMPLES = 240;
const TONE_HZ = 1000;
const TONE_LEVEL = 0.25;
export const STOP_FADE_SAMPLES = 2400;

/** One pip a second: a block that begins so many samples after the first pip did. */
export function testTone(first: number, samples: number): Buffer {
  const tone = new Float32Array(samples * CHANNELS);
  for (let frame = Math.max(0, -first); frame < samples; frame += 1) {
    const phase = (first + frame) % SAMPLE_RATE;
    if (phase >= BEEP_SAMPLES) continue;
    const edge = Math.min(1, phase / BEEP_FADE_SAMPLES, (BEEP_SAMPLES - phase) / BEEP_FADE_SAMPLES);
    tone.fill(
      Math.sin((2 * Math.PI * TONE_HZ * phase) / SAMPLE_RATE) * TONE_LEVEL * edge,
      frame * CHANNELS,
      (frame + 1) * CHANNELS,
    );
  }
  return bytesOf(tone);
}

/** The programme comes back over the tone, which has so many samples left. */
export function fadeOutTestTone(tone: Buffer, programme: Buffer, programmeGain: number, left: number): Buffer {
  const mix = samplesOf(tone);
  const sound = samplesOf(programme);
  for (let index = 0; index < mix.length; index += 1) {
    const weight = Math.min(1, Math.max(0, (left - Math.floor(index / CHANNELS)) / STOP_FADE_SAMPLES));
    mix[index] = clampSample(sound[index]! * programmeGain * (1 - weight) + mix[index]! * weight);
  }
  return bytesOf(mix);
}
