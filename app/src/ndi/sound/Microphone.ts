/*
 * Buffers one microphone's live sound and hands it to the mix block by block. Packets are checked,
 * made stereo and stored by `hear`; `take` draws blocks from that store and glides from the last
 * gain to the current one. When the store runs out, `miss` ramps down from the last samples and
 * marks the microphone dry, so `take` waits for a full buffer again and fades the sound in.
 */
import type { Unread } from '../../../shared/looseValues.ts';
import type { MicrophoneConfig, MicrophoneControls, MicrophonePacket } from '../../../shared/outputs.ts';
import { asText, limited } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import {
  BLOCK_SAMPLES,
  bytesOf,
  CHANNELS,
  fadeInterleavedEdge,
  glide,
  lastSamplesOf,
  rampFromLastSamples,
  SAMPLE_RATE,
  samplesOf,
} from './audioBlocks.ts';
import { MicrophoneSound } from './MicrophoneSound.ts';

/**
 * Lower limit of the fill-up: even a target of 0 ms waits for two blocks.
 */
const MIN_IN_HAND = 2 * BLOCK_SAMPLES;
/**
 * Counts frames, not values: a mono packet may have 96,000 bytes, a stereo one 192,000.
 */
const MAX_PACKET_FRAMES = 24_000;
const MAX_NAME = 160;

/** 0 to 2; what is no number is silent. */
export const gainOf = (value: unknown): number => limited(value, 0, 2, 0);

/** One microphone on an output. A new one is muted until told otherwise. */
export class Microphone {
  /** The factor that it was last heard with. */
  level = 0;
  /**
   * Left and right as they were last given out, after gain; a gap ramps down from here.
   */
  lastSamples = [0, 0];
  private readonly name: string;
  private gain: number;
  private muted: boolean;
  private readonly sound = new MicrophoneSound();
  private hasBegun = false;
  private isDry = true; // it begins as it comes back: from silence
  private receivedBlocks = 0;
  private droppedBlocks = 0;
  private underflows = 0;
  private peak = 0;
  private lastPacketAt: string | null = null;

  /**
   * With a `before`, its gain and mute carry over unless the config sets them, which is why
   * `control` runs last. Buffered sound, counters and level start afresh.
   */
  constructor(
    private readonly id: string,
    config: Unread<MicrophoneConfig>,
    before?: Microphone,
  ) {
    this.name = asText(config.name).trim().slice(0, MAX_NAME) || 'Microphone';
    this.gain = before?.gain ?? 1;
    this.muted = before?.muted ?? true;
    this.control(config);
  }

  /**
   * A missing value leaves its setting alone. For `muted`, anything given other than true unmutes.
   */
  control({ gain, muted }: Unread<MicrophoneControls>): void {
    if (gain !== undefined && gain !== null) this.gain = gainOf(gain);
    if (muted !== undefined && muted !== null) this.muted = muted === true;
  }

  /** Takes one packet of a page's live sound; false when it isn't what it says. */
  hear(packet: Unread<MicrophonePacket>, now = clockNow()): boolean {
    const channels = Number(packet.channels);
    if (Number(packet.sampleRate) !== SAMPLE_RATE || (channels !== 1 && channels !== 2)) return false;
    const bytes = rawBytes(packet.data);
    // A sample takes 4 bytes and packets must end on a whole frame: 12 bytes are three mono
    // frames, but one and a half stereo frames and so refused.
    if (!bytes?.length || bytes.length % (channels * 4) !== 0) return false;
    if (bytes.length / (channels * 4) > MAX_PACKET_FRAMES) return false;
    const { stereo, peak } = toStereo(samplesOf(bytes), channels);
    this.droppedBlocks += this.sound.add(stereo, now);
    this.receivedBlocks += 1;
    this.peak = peak;
    this.lastPacketAt = new Date().toISOString();
    return true;
  }

  /**
   * One block for the mix, or nothing while it fills up for the first time or is silent. After a gap it fills up again
   * and goes on from its newest sound.
   */
  take(targetMs: number, due = clockNow()): Buffer | null {
    const { sound, level } = this;
    const inHand = Math.max(MIN_IN_HAND, Math.ceil((targetMs * SAMPLE_RATE) / 1000));
    // A dry microphone needs the whole reserve, a running one just the next block; otherwise it
    // would restart on one block and run dry again. Before its first block a shortage isn't
    // counted as an underflow.
    if (this.isDry ? sound.frames < inHand : !sound.hasBlock()) return this.hasBegun ? this.miss(inHand, due) : null;
    const next = this.muted ? 0 : this.gain;
    // The very first block has no earlier level to glide from, so it starts at its own gain.
    const from = this.hasBegun ? level : next;
    this.hasBegun = true;
    if (this.isDry) sound.goOn(inHand, due);
    const block = bytesOf(sound.take(inHand, due));
    if (this.isDry) fadeInterleavedEdge(block, CHANNELS, BLOCK_SAMPLES, 'in');
    this.isDry = false;
    this.level = next;
    glide(samplesOf(block), from, next);
    this.lastSamples = lastSamplesOf(block, BLOCK_SAMPLES);
    // A muted microphone still uses up its sound, so it doesn't pile up. The block in which it is
    // muted glides from 1 to 0 and still goes out; the next one gives null.
    return from === 0 && next === 0 ? null : block;
  }

  /**
   * Runs for each block that is missing, also during the refill, so `underflows` counts blocks and
   * not gaps.
   */
  private miss(inHand: number, due: number): Buffer {
    this.sound.forgetOld(inHand, due);
    this.underflows += 1;
    this.isDry = true;
    const ramp = rampFromLastSamples(this.lastSamples, CHANNELS, BLOCK_SAMPLES);
    // Reset only after the ramp is made from them; the next missing block then starts from zero.
    this.lastSamples = [0, 0];
    return ramp;
  }

  status(outputId: string) {
    const { id: inputId, name, gain, muted, receivedBlocks, droppedBlocks, underflows, peak, lastPacketAt } = this;
    const bufferMs = Math.round(this.sound.frames / (SAMPLE_RATE / 1000));
    return {
      outputId,
      inputId,
      active: true,
      name,
      gain,
      muted,
      bufferMs,
      receivedBlocks,
      droppedBlocks,
      underflows,
      peak,
      lastPacketAt,
    };
  }
}

/**
 * A view may cover just part of its memory, so offset and length go along. Anything else gives
 * null, and `hear` refuses it.
 */
function rawBytes(data: unknown): Buffer | null {
  if (data instanceof ArrayBuffer) return Buffer.from(data);
  return ArrayBuffer.isView(data) ? Buffer.from(data.buffer, data.byteOffset, data.byteLength) : null;
}

function toStereo(samples: Float32Array, channels: number): { stereo: Float32Array; peak: number } {
  const stereo = new Float32Array((samples.length / channels) * 2);
  let peak = 0;
  for (let index = 0; index < stereo.length; index += 1) {
    // Mono is doubled: places 0 and 1 both read sample 0, places 2 and 3 sample 1.
    const value = samples[channels === 1 ? index >> 1 : index]!;
    const sound = Number.isFinite(value) ? value : 0;
    // Measured before the clamp, so the status can show overload: 1.5 is stored as 1 but gives a
    // peak of 1.5.
    peak = Math.max(peak, Math.abs(sound));
    stereo[index] = Math.min(1, Math.max(-1, sound));
  }
  return { stereo, peak };
}
