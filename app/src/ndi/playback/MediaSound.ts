import { secondsOf } from '../../../shared/clipCommands.ts';
import type { SoundEnd } from '../../../shared/music.ts';
import { asText } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { Commanded, NdiMediaAudioSource } from '../media.ts';
import { musicOn } from '../music/musicOn.ts';
import type { NdiOutput } from '../outputs.ts';
import {
  BLOCK_SAMPLES,
  CHANNELS,
  FRAME_BYTES,
  fadeInterleavedEdge,
  lastSamplesOf,
  rampFromLastSamples,
  SAMPLE_RATE,
  SECOND_BYTES,
  START_FADE_SAMPLES,
} from '../sound/audioBlocks.ts';
import { audioPrebufferBytes } from '../sound/audioBus.ts';
import { Loudness } from '../sound/Loudness.ts';
import { DecodedSound } from './DecodedSound.ts';
import type { SoundEnding, SoundSource } from './SoundStream.ts';

/** 80 ms between having enough sound and being allowed to play it. */
const CUSHION_SAMPLES = 3840n;
const UNDERRUN_INTERVAL_MS = 10_000;
const LONGEST_NAME = 256;

interface Options {
  /** Goes on inside a clip that is on air: its sound enters at that sample, so many seconds into the file. */
  resumes?: { atSample: bigint; seconds: number };
  /** There is enough sound to begin, or there will never be any. */
  onReady(sound: MediaSound): void;
  /** It has left its output, and so it ended. */
  onEnded(sound: MediaSound, end: SoundEnd): void;
  /**
   * For what has no picture to keep pace with: when its decoder fails, another one goes on where the decoded sound ends.
   * Told each time, and whether there is anything more to come.
   */
  onBrokeOff?(goesOn: boolean): void;
}

/** The sound of one clip on one output: handed out block by block, each in its place on the output's timeline. */
export class MediaSound implements NdiMediaAudioSource {
  readonly name: string;
  readonly decoded: DecodedSound;
  bufferReady = false;
  playbackReady = false;
  finished = false;
  hasBegun = false;
  startSample: bigint;
  /** Where in the file it began, and how much of it is over, heard or not. */
  readonly firstSecond: number;
  mediaSamplesConsumed = 0;
  private readonly loudness: Loudness;
  private underflowed = false;
  /** Samples whose time went by before they were there: they are left out, so that picture and sound stay together. */
  private missed = 0;
  /** Before they got their loudness. */
  private lastSamples = [0, 0];
  private lastUnderrunAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly core: EngineCore,
    private readonly output: NdiOutput,
    public id: string,
    readonly entry: Commanded,
    private readonly options: Options,
  ) {
    const { command } = entry;
    const file = String(command.path ?? '')
      .split(/[\\/]/)
      .at(-1);
    this.name = (asText(command.name) || file || id).slice(0, LONGEST_NAME);
    this.loudness = new Loudness(secondsOf(command.crossfadeSeconds));
    this.setLevel(command);
    this.firstSecond = options.resumes?.seconds ?? secondsOf(command.trimStart);
    this.startSample = options.resumes?.atSample ?? output.timeline.sound;
    this.decoded = new DecodedSound(this.firstSecond, (second) => this.sourceFrom(second), {
      onMore: () => this.buffer.length >= audioPrebufferBytes(output) && this.markReady(),
      onEnd: (ending) => this.allDecoded(ending),
      onBrokeOff: options.onBrokeOff,
    });
  }

  setLevel(level: Commanded['command']): void {
    this.loudness.set(level);
  }

  get buffer(): Buffer {
    return this.decoded.buffer;
  }

  get ended(): boolean {
    return this.decoded.ended;
  }

  get presence(): number {
    return this.loudness.presence;
  }

  get position(): number {
    return this.firstSecond + Math.max(0, this.mediaSamplesConsumed) / SAMPLE_RATE;
  }

  get isLeaving(): boolean {
    return this.loudness.isLeaving;
  }

  get breaksOff(): boolean {
    const { ended, failed, lastCameAt } = this.decoded;
    return ended && failed && lastCameAt > 0;
  }

  get isCurrent(): boolean {
    return this.output.sound.sources.get(this.id) === this;
  }

  /** Enters the output's sources and begins to decode. */
  start(): void {
    const { id: output, sound } = this.output;
    sound.add(this);
    this.decoded.begin();
    this.core.logger.info?.('[NDI] Media audio started', { output, source: this.name, sources: sound.sources.size });
  }

  private sourceFrom(second: number): SoundSource {
    const { connectionId, path, sourceOnly, playbackDuration, trimStart } = this.entry.command;
    const query = new URLSearchParams({ path: String(path), audio: '1', decoded: '1' });
    if (sourceOnly === true) query.set('sourceOnly', '1');
    if (second > 0) query.set('start', String(second));
    const length = secondsOf(playbackDuration);
    const rest = length > 0 ? length - (second - secondsOf(trimStart)) : Number.POSITIVE_INFINITY;
    return {
      address: `${this.core.session!.serverBaseUrl}/api/tricaster-connections/${connectionId}/stream?${query}`,
      bytes: Math.max(1, Math.round(rest * SAMPLE_RATE)) * FRAME_BYTES,
    };
  }

  private allDecoded({ failure }: SoundEnding): void {
    if (failure) this.core.recordOutputError(this.output, failure, 'NDI_AUDIO_DECODE_FAILED');
    this.markReady();
    this.core.emitStatus();
  }

  /** There is enough of it to begin, or its picture waits no longer: then it may still join that. */
  markReady(): void {
    if (this.bufferReady) return;
    this.bufferReady = true;
    if (this.options.resumes) this.enter(this.options.resumes.atSample);
    else this.startSample = this.output.timeline.sound + CUSHION_SAMPLES;
    this.options.onReady(this);
  }

  /**
   * Its first sound belongs to that sample, wherever in a block that lies. Where a later block is the next one, that
   * begins with what belongs there.
   */
  enter(firstSample: bigint): void {
    const { sound: next } = this.output.timeline;
    const ahead = Number(firstSample - next);
    const silence = Math.max(0, ahead) % BLOCK_SAMPLES;
    this.startSample = ahead > 0 ? firstSample - BigInt(silence) : next;
    this.missed = Math.max(0, -ahead);
    if (silence > 0) {
      this.decoded.delay(silence);
      this.mediaSamplesConsumed -= silence;
    }
    this.playbackReady = true;
  }

  take(samples: number): Buffer {
    this.leaveOutMissed();
    if (!this.hasBegun && !this.canBegin(samples)) {
      this.miss(samples);
      return Buffer.alloc(samples * FRAME_BYTES);
    }
    const block = this.nextBlock(samples);
    this.lastSamples = lastSamplesOf(block, samples);
    const isHeard = this.loudness.shape(block, samples);
    if (!isHeard) this.decoded.clear();
    if (!isHeard || (this.ended && this.buffer.length === 0)) this.finished = true;
    return block;
  }

  private leaveOutMissed(): void {
    const late = Math.min(this.missed, Math.floor(this.buffer.length / FRAME_BYTES));
    this.decoded.take(late * FRAME_BYTES);
    this.missed -= late;
    this.mediaSamplesConsumed += late;
  }

  private canBegin(samples: number): boolean {
    const { length } = this.buffer;
    const needed = Math.max(samples * FRAME_BYTES, audioPrebufferBytes(this.output));
    return this.ended ? length > 0 : length >= needed;
  }

  /** A picture goes on meanwhile; music without one only comes later. */
  private miss(samples: number): void {
    if (this.entry.startedAtSample !== undefined) this.missed += samples;
  }

  /** Decoded sound, its padded end, or a way down to silence when the decoder is late. */
  private nextBlock(samples: number): Buffer {
    const bytes = samples * FRAME_BYTES;
    if (this.buffer.length < bytes && !this.ended) {
      this.miss(samples);
      this.underflowed = true;
      this.reportUnderrun();
      return rampFromLastSamples(this.lastSamples, CHANNELS, samples);
    }
    let block = this.decoded.take(bytes);
    if (block.length < bytes) block = Buffer.concat([block], bytes);
    this.mediaSamplesConsumed += samples;
    if (!this.hasBegun) this.begin(block, samples);
    else if (this.underflowed) fadeInterleavedEdge(block, CHANNELS, samples, 'in');
    if (this.ended && this.buffer.length === 0) fadeInterleavedEdge(block, CHANNELS, samples, 'out');
    this.underflowed = false;
    return block;
  }

  /** Music makes way for a sound that takes its time to come in, unless it is a track that was told of later. */
  private begin(block: Buffer, samples: number): void {
    this.hasBegun = true;
    this.loudness.begin();
    const { samplesIn } = this.loudness;
    if (samplesIn === 0) fadeInterleavedEdge(block, CHANNELS, samples, 'in', START_FADE_SAMPLES);
    const tracks = samplesIn > 0 ? musicOn(this.output) : [];
    const older = tracks.includes(this) ? tracks.slice(0, tracks.indexOf(this)) : tracks;
    for (const track of older) track.fadeOut(samplesIn / SAMPLE_RATE);
    this.core.emitStatus();
  }

  private reportUnderrun(): void {
    const { output, core, name, decoded } = this;
    output.sound.countUnderrun();
    const now = clockNow();
    if (now - this.lastUnderrunAt < UNDERRUN_INTERVAL_MS) return;
    this.lastUnderrunAt = now;
    core.diagnose({
      level: 'warning',
      area: 'NDI audio',
      code: 'NDI_AUDIO_BUFFER_UNDERRUN',
      title: 'NDI media audio buffer ran empty',
      message: `${name} on ${output.id} had no decoded audio available for an output block.`,
      suggestion:
        'Compare decoder activity and audio-loop timing with NDI sender-drop diagnostics to identify whether the decoder or sender is falling behind.',
      details: {
        output: output.id,
        source: name,
        underruns: output.sound.underruns,
        bufferedMs: Math.round((decoded.buffer.length / SECOND_BYTES) * 1000),
        decoderAlive: decoded.isDecoding,
        lastPcmAgeMs: decoded.lastCameAt ? Math.round(now - decoded.lastCameAt) : null,
        stdoutPaused: decoded.isResting,
        audioLoopLagMs: output.sound.lag.newest,
        senderQueueDepth: output.sending.queue.queueDepth,
        senderQueuePeak: output.sending.queue.queuePeak,
        droppedAudioPackets: output.sending.droppedBlocks,
        ...core.processIds(output),
      },
    });
  }

  fadeOut(seconds = 1): void {
    const isHeard = this.playbackReady && this.hasBegun && !this.loudness.muted;
    if (isHeard) this.loudness.fadeOut(seconds);
    else this.stop();
  }

  finish(): void {
    this.finished = true;
    if (this.isLeaving) this.stop();
    else if (this.decoded.lastCameAt === 0) this.stop('noSound');
    else this.stop(this.breaksOff ? 'brokeOff' : 'played');
  }

  /** Leaves its place to another sound. */
  moveTo(id: string): void {
    const { sound } = this.output;
    if (this.isCurrent) sound.remove(this);
    this.id = id;
    sound.add(this);
  }

  stop(end: SoundEnd = 'takenOut'): void {
    const { isCurrent } = this;
    const { factor } = this.loudness;
    if (isCurrent) {
      this.output.sound.remove(this);
      if (factor > 0) this.output.sound.breakOff(this.lastSamples.map((value) => value * factor));
    }
    this.decoded.stop();
    if (isCurrent) this.options.onEnded(this, end);
  }
}
