import type { Unread } from '../../../shared/looseValues.ts';
import type { MicrophoneConfig, MicrophoneControls, MicrophonePacket } from '../../../shared/outputs.ts';
import { ServiceError } from '../../utils/errors.ts';
import { asText, limited } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import { isRenderOutput, type OutputId } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import {
  BLOCK_SAMPLES,
  bytesOf,
  CHANNELS,
  fadeInterleavedEdge,
  glide,
  rampFromLastSamples,
  rememberLastSamples,
  SAMPLE_RATE,
  samplesOf,
} from './audioBlocks.ts';
import { MicrophoneSound } from './MicrophoneSound.ts';

const MIN_IN_HAND = 2 * BLOCK_SAMPLES;
const MAX_PACKET_FRAMES = 24_000;
const MAX_INPUT_ID = 120;
const MAX_NAME = 160;

export interface NdiMicrophoneInput {
  readonly id: string;
  active: boolean;
  name: string;
  gain: number;
  muted: boolean;
  /** The factor that it was last heard with. */
  level: number;
  readonly sound: MicrophoneSound;
  playbackStarted: boolean;
  receivedBlocks: number;
  droppedBlocks: number;
  underflows: number;
  underflowed: boolean;
  lastSamples: number[];
  peak: number;
  lastPacketAt: string | null;
}

export type NdiMicrophoneInputStatus = ReturnType<typeof inputStatus>;

const microphoneInputId = (inputId: unknown): string =>
  (asText(inputId) || 'default').trim().slice(0, MAX_INPUT_ID) || 'default';
/** 0 to 2; what is no number is silent. */
export const gainOf = (value: unknown): number => limited(value, 0, 2, 0);

export function microphoneOutput(outputs: Record<OutputId, NdiOutput>, outputId: unknown): NdiOutput {
  if (isRenderOutput(outputId)) return outputs[outputId];
  throw new ServiceError('Microphone output must be Render 1 or Render 2.', { code: 'NDI_MICROPHONE_OUTPUT_INVALID' });
}

/** Opens an input, or starts an open one afresh. A new one is muted until told otherwise. */
export function configureMicrophone(output: NdiOutput, config: Unread<MicrophoneConfig>): NdiMicrophoneInputStatus {
  const id = microphoneInputId(config.inputId);
  const before = output.microphones.get(id);
  const input: NdiMicrophoneInput = {
    id,
    active: true,
    name: asText(config.name).trim().slice(0, MAX_NAME) || 'Microphone',
    gain: before?.gain ?? 1,
    muted: before?.muted ?? true,
    level: 0,
    sound: new MicrophoneSound(),
    playbackStarted: false,
    receivedBlocks: 0,
    droppedBlocks: 0,
    underflows: 0,
    underflowed: true, // it begins as it comes back: from silence
    lastSamples: [0, 0],
    peak: 0,
    lastPacketAt: null,
  };
  applyControls(input, config);
  if (before) output.brokenOff.push(before.lastSamples);
  output.microphones.set(id, input);
  return inputStatus(output, input);
}

export function setMicrophoneControls(
  output: NdiOutput,
  controls: Unread<MicrophoneControls>,
): NdiMicrophoneInputStatus | null {
  const input = output.microphones.get(microphoneInputId(controls.inputId));
  if (!input) return null;
  applyControls(input, controls);
  return inputStatus(output, input);
}

function applyControls(input: NdiMicrophoneInput, { gain, muted }: Unread<MicrophoneControls>): void {
  if (gain !== undefined && gain !== null) input.gain = gainOf(gain);
  if (muted !== undefined && muted !== null) input.muted = muted === true;
}

/** Takes one packet of a page's live sound; false when it fits no open input or isn't what it says. */
export function pushMicrophoneAudio(
  outputs: Record<OutputId, NdiOutput>,
  packet: Unread<MicrophonePacket>,
  now = clockNow(),
): boolean {
  if (!isRenderOutput(packet.outputId)) return false;
  const input = outputs[packet.outputId].microphones.get(microphoneInputId(packet.inputId));
  const channels = Number(packet.channels);
  if (!input?.active || Number(packet.sampleRate) !== SAMPLE_RATE || (channels !== 1 && channels !== 2)) return false;
  const bytes = rawBytes(packet.data);
  if (!bytes?.length || bytes.length % (channels * 4) !== 0) return false;
  if (bytes.length / (channels * 4) > MAX_PACKET_FRAMES) return false;

  const { stereo, peak } = toStereo(samplesOf(bytes), channels);
  input.droppedBlocks += input.sound.add(stereo, now);
  input.receivedBlocks += 1;
  input.peak = peak;
  input.lastPacketAt = new Date().toISOString();
  return true;
}

function rawBytes(data: unknown): Buffer | null {
  if (data instanceof ArrayBuffer) return Buffer.from(data);
  return ArrayBuffer.isView(data) ? Buffer.from(data.buffer, data.byteOffset, data.byteLength) : null;
}

function toStereo(samples: Float32Array, channels: number): { stereo: Float32Array; peak: number } {
  const stereo = new Float32Array((samples.length / channels) * 2);
  let peak = 0;
  for (let index = 0; index < stereo.length; index += 1) {
    const value = samples[channels === 1 ? index >> 1 : index]!;
    const sound = Number.isFinite(value) ? value : 0;
    peak = Math.max(peak, Math.abs(sound));
    stereo[index] = Math.min(1, Math.max(-1, sound));
  }
  return { stereo, peak };
}

/**
 * One block for the bus, or nothing while the input fills up for the first time or is silent. After a gap it fills up
 * again and goes on from its newest sound.
 */
export function takeMicrophoneAudio(input: NdiMicrophoneInput, targetMs: number, due = clockNow()): Buffer | null {
  if (!input.active) return null;
  const { sound } = input;
  const inHand = Math.max(MIN_IN_HAND, Math.ceil((targetMs * SAMPLE_RATE) / 1000));
  if (input.underflowed ? sound.frames < inHand : !sound.hasBlock())
    return input.playbackStarted ? missed(input, inHand, due) : null;
  if (!input.playbackStarted) input.level = input.muted ? 0 : input.gain;
  input.playbackStarted = true;
  if (input.underflowed) sound.goOn(inHand, due);
  const block = bytesOf(sound.take(inHand, due));
  if (input.underflowed) fadeInterleavedEdge(block, CHANNELS, BLOCK_SAMPLES, 'in');
  input.underflowed = false;
  const { level } = input;
  input.level = input.muted ? 0 : input.gain;
  glide(samplesOf(block), level, input.level);
  rememberLastSamples(input, block, CHANNELS, BLOCK_SAMPLES);
  return level === 0 && input.level === 0 ? null : block;
}

function missed(input: NdiMicrophoneInput, inHand: number, due: number): Buffer {
  input.sound.forgetOld(inHand, due);
  input.underflows += 1;
  input.underflowed = true;
  const ramp = rampFromLastSamples(input.lastSamples, CHANNELS, BLOCK_SAMPLES);
  input.lastSamples = [0, 0];
  return ramp;
}

/** Closes one input or, without an input id, all of them. False when the named one isn't open. */
export function stopMicrophone(output: NdiOutput, inputId: unknown): boolean {
  const ids = inputId ? [microphoneInputId(inputId)] : [...output.microphones.keys()];
  for (const id of ids) output.brokenOff.push(output.microphones.get(id)?.lastSamples ?? []);
  return ids.map((id) => output.microphones.delete(id)).every(Boolean);
}

export const hasOpenMicrophone = (output: NdiOutput): boolean =>
  [...output.microphones.values()].some(({ active }) => active);

export function microphoneInputStatus(output: NdiOutput, inputId: string): NdiMicrophoneInputStatus | null {
  const input = output.microphones.get(inputId);
  return input ? inputStatus(output, input) : null;
}

function inputStatus(output: NdiOutput, input: NdiMicrophoneInput) {
  return {
    outputId: output.id,
    inputId: input.id,
    active: input.active,
    name: input.name,
    gain: input.gain,
    muted: input.muted,
    bufferMs: Math.round(input.sound.frames / (SAMPLE_RATE / 1000)),
    receivedBlocks: input.receivedBlocks,
    droppedBlocks: input.droppedBlocks,
    underflows: input.underflows,
    peak: input.peak,
    lastPacketAt: input.lastPacketAt,
  };
}

/** All inputs of an output in one line. */
export function microphoneStatus(output: NdiOutput) {
  const inputs = [...output.microphones.values()].map((input) => inputStatus(output, input));
  const open = inputs.filter(({ active }) => active);
  const [only] = open.length === 1 ? open : [];
  const sum = (count: (input: NdiMicrophoneInputStatus) => number) =>
    open.reduce((total, input) => total + count(input), 0);
  const times = open.flatMap(({ lastPacketAt }) => lastPacketAt ?? []).sort();
  return {
    outputId: output.id,
    active: open.length > 0,
    name: only?.name ?? (open.length > 1 ? `${open.length} microphone inputs` : null),
    gain: only?.gain ?? 1,
    muted: open.length > 0 && open.every(({ muted }) => muted),
    bufferMs: Math.max(0, ...open.map(({ bufferMs }) => bufferMs)),
    receivedBlocks: sum(({ receivedBlocks }) => receivedBlocks),
    droppedBlocks: sum(({ droppedBlocks }) => droppedBlocks),
    underflows: sum(({ underflows }) => underflows),
    peak: Math.max(0, ...open.map(({ peak }) => peak)),
    lastPacketAt: times.at(-1) ?? null,
    inputs,
  };
}
