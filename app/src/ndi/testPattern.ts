import type { Unread } from '../../shared/looseValues.ts';
import type { TestPatternCommand } from '../../shared/outputs.ts';
import { limited } from '../utils/looseValues.ts';
import { clockNow } from './clock.ts';
import { resolveNdiOutputTargets } from './outputIds.ts';
import type { NdiOutput } from './outputs.ts';
import { bytesOf, CHANNELS, clampSample, SAMPLE_RATE, samplesOf } from './sound/audioBlocks.ts';

const BEEP_SAMPLES = 3840;
const BEEP_FADE_SAMPLES = 240;
const STOP_FADE_SAMPLES = 2400;
const TONE_HZ = 1000;
const TONE_LEVEL = 0.25;
const START_DELAY_MS = 800;

/** A line-up signal: one pip a second in the sound, and a picture that the page draws. */
export interface NdiTestPatternState {
  enabled: boolean;
  /** By the computer's clock, as the command named it. */
  startAtMs: number;
  startSample: bigint;
  /** Where the tone has given way to the programme, once the pattern was switched off. */
  fadeOutEndSample?: bigint;
}

export interface NdiTestPatternCommand extends Unread<TestPatternCommand> {
  renderTarget?: unknown;
  action?: unknown;
  startAtMs?: unknown;
}

/** Switches the pattern on the outputs that the command names, and says which. */
export function commandTestPattern(outputs: Record<string, NdiOutput>, command: NdiTestPatternCommand): NdiOutput[] {
  const starts = command.enabled === true || String(command.action).toLowerCase() === 'start';
  const now = Date.now();
  const startAtMs = limited(
    command.startAtMs ?? undefined,
    Number.NEGATIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    now + START_DELAY_MS,
  );
  const targets = resolveNdiOutputTargets(command.renderTarget ?? command.outputId).map((id) => outputs[id]!);
  for (const output of targets) {
    if (starts) {
      const startSample = output.timeline.soundAt(clockNow() + startAtMs - now);
      output.testPattern = { enabled: true, startAtMs, startSample };
    } else if (output.testPattern?.enabled) {
      output.testPattern.enabled = false;
      output.testPattern.fadeOutEndSample = output.timeline.sound + BigInt(STOP_FADE_SAMPLES);
    }
  }
  return targets;
}

/** What the page is told: to draw the pattern, or to take it away. */
export function testPatternForPage(output: NdiOutput): object {
  if (!output.testPattern?.enabled) return { enabled: false };
  const { startAtMs } = output.testPattern;
  const outputLabel = output.id === 'render2' ? 'RENDER 2' : 'RENDER 1';
  return { enabled: true, startAtMs, frameRate: output.pace.frameRate, outputLabel };
}

/** The pips of the block at the output's cursor. */
export function testTone(output: NdiOutput, pattern: NdiTestPatternState, samples: number): Buffer {
  const tone = new Float32Array(samples * CHANNELS);
  const first = Number(output.timeline.sound - pattern.startSample);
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

/** The block in which the programme comes back; the pattern is over with it. */
export function fadeOutTestTone(
  output: NdiOutput,
  pattern: NdiTestPatternState,
  programme: Buffer,
  samples: number,
  programmeGain: number,
): Buffer {
  const tone = samplesOf(testTone(output, pattern, samples));
  const sound = samplesOf(programme);
  const left = Number((pattern.fadeOutEndSample ?? 0n) - output.timeline.sound);
  for (let index = 0; index < tone.length; index += 1) {
    const weight = Math.min(1, Math.max(0, (left - Math.floor(index / CHANNELS)) / STOP_FADE_SAMPLES));
    tone[index] = clampSample(sound[index]! * programmeGain * (1 - weight) + tone[index]! * weight);
  }
  if (left <= samples) output.testPattern = undefined;
  return bytesOf(tone);
}
