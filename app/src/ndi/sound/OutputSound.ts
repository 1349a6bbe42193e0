import type { Unread } from '../../../shared/looseValues.ts';
import type { OutputAudioControls } from '../../../shared/outputs.ts';
import type { NdiMediaAudioSource } from '../media.ts';
import type { Timeline } from '../Timeline.ts';
import { Timing } from '../Timing.ts';
import {
  BLOCK_BYTES,
  BLOCK_SAMPLES,
  CHANNELS,
  glide,
  lastSamplesOf,
  mixInterleavedFloat32,
  rampFromLastSamples,
  samplesOf,
  shareOf,
} from './audioBlocks.ts';
import { gainOf } from './Microphone.ts';
import { Microphones } from './microphones.ts';
import { fadeOutTestTone, STOP_FADE_SAMPLES, testTone } from './testTone.ts';

interface TestPattern {
  /** By the computer's clock, as the command named it. */
  startAtMs: number;
  startSample: bigint;
}

interface Played {
  blocks: Buffer[];
  /** How many are heard; one that fades counts in part. */
  sources: number;
}

/** All that is heard on one output: clips, music and microphones at the mixer's level, or the test tone in their place. */
export class OutputSound {
  masterGain = 1;
  masterMuted = false;
  /** The loudest sample of the last block. */
  peak = 0;
  underruns = 0;
  /** How late its loop wakes up. */
  readonly lag = new Timing();
  readonly microphones: Microphones;
  /** A line-up signal: one pip a second here, and a picture that the page draws. */
  test: TestPattern | null = null;
  /** The one before, until the programme is back. */
  private endingTest: (TestPattern & { endSample: bigint }) | null = null;
  private readonly playing = new Map<string, NdiMediaAudioSource>();
  /** The factors of the last block: of the master, and of each source in the mix. */
  private heardMaster?: number;
  private heardShare?: number;
  /** The last samples of sounds that were taken away: the next block leads them down to silence. */
  private brokenOff: number[][] = [];
  /** Of the programme: a test tone that takes its place leads it down to silence. */
  private lastSamples: number[] = [];

  constructor(
    outputId: string,
    private readonly timeline: Readonly<Timeline>,
  ) {
    this.microphones = new Microphones(outputId, (lastSamples) => this.breakOff(lastSamples));
  }

  /** Clips, sounds and music by their ids. */
  get sources(): ReadonlyMap<string, NdiMediaAudioSource> {
    return this.playing;
  }

  stop(): void {
    this.microphones.stop();
    this.test = null;
    this.endingTest = null;
    for (const source of [...this.playing.values()]) source.stop();
    this.brokenOff = [];
    this.lastSamples = [];
  }

  /** One that had its id makes way at once. */
  add(source: NdiMediaAudioSource): void {
    this.playing.get(source.id)?.stop();
    this.playing.set(source.id, source);
  }

  remove({ id }: NdiMediaAudioSource): void {
    this.playing.delete(id);
  }

  breakOff(lastSamples: number[]): void {
    this.brokenOff.push(lastSamples);
  }

  /** A source had nothing for a block. */
  countUnderrun(): void {
    this.underruns += 1;
  }

  setMaster({ gain, muted }: Unread<OutputAudioControls>): void {
    if (gain !== undefined && gain !== null) this.masterGain = gainOf(gain);
    if (muted !== undefined && muted !== null) this.masterMuted = muted === true;
  }

  startTest(startAtMs: number, moment: number): void {
    this.test = { startAtMs, startSample: this.timeline.soundAt(moment) };
    this.endingTest = null;
  }

  endTest(): void {
    if (this.test) this.endingTest = { ...this.test, endSample: this.timeline.sound + BigInt(STOP_FADE_SAMPLES) };
    this.test = null;
  }

  /** The programme at the master's level, or the test tone, which is heard whatever the master says. */
  nextBlock(microphoneBufferMs: number): Buffer {
    for (const source of [...this.playing.values()]) if (source.finished && source.playbackReady) source.finish();
    const master = this.masterMuted ? 0 : this.masterGain;
    const lastMaster = this.heardMaster ?? master;
    this.heardMaster = master;
    const played = this.play();
    if (this.test) {
      const end = rampFromLastSamples(this.lastSamples.splice(0), CHANNELS, BLOCK_SAMPLES);
      return this.measured(mixInterleavedFloat32([this.tone(this.test), end], CHANNELS, BLOCK_SAMPLES, 1));
    }
    const programme = this.mix(played, microphoneBufferMs) ?? Buffer.alloc(BLOCK_BYTES);
    const { endingTest } = this;
    this.endingTest = null;
    const left = endingTest ? Number(endingTest.endSample - this.timeline.sound) : 0;
    if (endingTest && left > 0) return this.measured(fadeOutTestTone(this.tone(endingTest), programme, master, left));
    glide(samplesOf(programme), lastMaster, master);
    this.lastSamples = lastSamplesOf(programme, BLOCK_SAMPLES);
    return this.measured(programme);
  }

  private tone({ startSample }: TestPattern): Buffer {
    return testTone(Number(this.timeline.sound - startSample), BLOCK_SAMPLES);
  }

  private measured(block: Buffer): Buffer {
    this.peak = samplesOf(block).reduce((peak, value) => Math.max(peak, Math.abs(value)), 0);
    return block;
  }

  /** A block of all that plays. Muted, or under a test tone, it is played all the same: it keeps its place in time. */
  private play(): Played {
    const blocks = this.brokenOff.splice(0).map((last) => rampFromLastSamples(last, CHANNELS, BLOCK_SAMPLES));
    let sources = 0;
    for (const source of this.sourcesInTime()) {
      if (this.playing.get(source.id) !== source) continue;
      if (source.ended && source.buffer.length === 0) {
        source.finish();
        continue;
      }
      const before = source.presence;
      const block = source.take(BLOCK_SAMPLES);
      if (before > 0 || source.presence > 0) blocks.push(block);
      sources += source.presence ** 2;
    }
    return { blocks, sources };
  }

  private mix({ blocks, sources }: Played, microphoneBufferMs: number): Buffer | null {
    for (const microphone of this.microphones.all) {
      const block = microphone.take(microphoneBufferMs, this.timeline.nextBlockAt);
      if (block) blocks.push(block);
      if (microphone.level > 0) sources += 1;
    }
    const share = shareOf(sources);
    const lastShare = this.heardShare ?? share;
    this.heardShare = blocks.length > 0 ? share : undefined;
    return blocks.length > 0 ? mixInterleavedFloat32(blocks, CHANNELS, BLOCK_SAMPLES, share, lastShare) : null;
  }

  /** Those that begin come first: what they take the place of fades in the same block. */
  private sourcesInTime(): NdiMediaAudioSource[] {
    return [...this.playing.values()]
      .filter(({ bufferReady, playbackReady, startSample }) => {
        return bufferReady && playbackReady && startSample <= this.timeline.sound;
      })
      .sort((a, b) => Number(a.hasBegun) - Number(b.hasBegun));
  }
}
