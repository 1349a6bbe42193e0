import { secondsOf } from '../../../shared/clipCommands.ts';
import { LONGEST_WITHOUT_SOUND_MS, type SoundEnd } from '../../../shared/music.ts';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';
import { asText, limited } from '../../utils/looseValues.ts';
import { type FfmpegEnd, type FfmpegRun, runFfmpeg } from '../../utils/runFfmpeg.ts';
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
  glide,
  lastSamplesOf,
  rampFromLastSamples,
  SAMPLE_RATE,
  START_FADE_SAMPLES,
  samplesOf,
} from '../sound/audioBlocks.ts';
import { audioPrebufferBytes } from '../sound/audioBus.ts';

const SECOND_BYTES = SAMPLE_RATE * FRAME_BYTES;
const HIGH_WATERMARK_BYTES = 1.5 * SECOND_BYTES;
const LOW_WATERMARK_BYTES = 0.5 * SECOND_BYTES;
/** 80 ms between having enough sound and being allowed to play it. */
const CUSHION_SAMPLES = 3840n;
const UNDERRUN_INTERVAL_MS = 10_000;
const LONGEST_NAME = 256;

/** A way up or down, in samples. */
interface Fade {
  total: number;
  remaining: number;
}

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
  onBrokeOff?(sound: MediaSound, goesOn: boolean): void;
}

/** The sound of one clip on one output: decoded ahead, and handed out block by block. */
export class MediaSound implements NdiMediaAudioSource {
  readonly name: string;
  buffer: Buffer = Buffer.alloc(0);
  bufferReady = false;
  playbackReady = false;
  ended = false;
  finished = false;
  muted = false;
  gain = 1;
  presence = 0;
  hasBegun = false;
  startSample: bigint;
  /** Why there is less sound than there should be. */
  decodeFailed = false;
  /** Where in the file it began, and how much of it is over, heard or not. */
  readonly firstSecond: number;
  mediaSamplesConsumed = 0;
  /** When sound last came out of the decoder; 0 before any. */
  lastBufferAt = 0;
  private decoder: FfmpegRun | null = null;
  /** Where in the file the decoder began, and how much it has given. */
  private decodedFrom: number;
  private decodedBytes = 0;
  private isPaused = false;
  private underflowed = false;
  /** Samples whose time went by before they were there: they are left out, so that picture and sound stay together. */
  private missed = 0;
  /** Before its own factors; those it was last heard with. */
  lastSamples = [0, 0];
  private level = 0;
  private heardFactor = 0;
  private lastUnderrunAt = Number.NEGATIVE_INFINITY;
  private readonly fadeIn: Fade;
  private fade: Fade | null = null;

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
    this.setLevel(command);
    this.fadeIn = fadeOf(secondsOf(command.crossfadeSeconds));
    this.firstSecond = options.resumes?.seconds ?? secondsOf(command.trimStart);
    this.decodedFrom = this.firstSecond;
    this.startSample = options.resumes?.atSample ?? output.timeline.sound;
  }

  setLevel({ muted, gain }: Commanded['command']): void {
    this.muted = muted === true;
    this.gain = limited(gain, 0, 2, 1);
  }

  get isDecoding(): boolean {
    return this.decoder !== null;
  }

  get decoderPid(): number | undefined {
    return this.decoder?.pid;
  }

  get position(): number {
    return this.firstSecond + Math.max(0, this.mediaSamplesConsumed) / SAMPLE_RATE;
  }

  get isLeaving(): boolean {
    return this.fade !== null;
  }

  get breaksOff(): boolean {
    return this.ended && this.decodeFailed && this.lastBufferAt > 0;
  }

  /** Enough is decoded for now. */
  get isWaiting(): boolean {
    return this.isPaused;
  }

  /** One that waits because enough is decoded isn't stalled. */
  isStalled(now: number, begunAt = now): boolean {
    return !this.isPaused && now - (this.lastBufferAt || begunAt) > LONGEST_WITHOUT_SOUND_MS;
  }

  get isCurrent(): boolean {
    return this.output.sound.sources.get(this.id) === this;
  }

  /** Enters the output's sources and begins to decode. */
  start(): void {
    const { id: output, sound } = this.output;
    sound.add(this);
    this.beginDecoding();
    this.core.logger.info?.('[NDI] Media audio started', { output, source: this.name, sources: sound.sources.size });
  }

  private beginDecoding(): void {
    try {
      this.decoder = this.decode();
    } catch (failure) {
      this.decoded({ code: null, stopped: false, words: '', failure: failure as Error });
    }
  }

  /** Its decoder hangs, and isn't waited for any more. */
  replaceDecoder(): void {
    const { decoder } = this;
    this.decoder = null;
    decoder?.stop();
    decoder?.output.destroy();
    this.decoded({ code: null, stopped: false, words: '' });
  }

  private decode(): FfmpegRun {
    const decoder = runFfmpeg(this.decoderArgs(), { purpose: 'media audio', yields: false, mostWords: 4096 });
    // what it made last may still lie in the pipe when the process is gone
    const emptied = new Promise((resolve) => decoder.output.once('close', resolve));
    // also of one that was replaced something may still come
    decoder.output.on('data', (bytes: Buffer) => this.decoder === decoder && this.receive(bytes));
    void Promise.all([decoder.ended, emptied]).then(([end]) => {
      if (this.decoder === decoder) this.decoded(end);
    });
    return decoder;
  }

  private decoderArgs(): string[] {
    const { connectionId, path, sourceOnly, playbackDuration, trimStart } = this.entry.command;
    // everybody on this computer can read these words: without a token the server knows the operator's own computer
    const query = new URLSearchParams({ path: String(path), audio: '1' });
    if (sourceOnly === true) query.set('sourceOnly', '1');
    if (this.decodedFrom > 0) query.set('start', String(this.decodedFrom));
    const length = secondsOf(playbackDuration);
    const rest = length - (this.decodedFrom - secondsOf(trimStart));
    return [
      ...['-hide_banner', '-loglevel', 'error', '-nostdin'],
      ...ffmpegInput(`${this.core.session!.serverBaseUrl}/api/tricaster-connections/${connectionId}/stream?${query}`),
      ...(length > 0 ? ['-t', String(Math.max(0.01, rest))] : []),
      ...['-map', '0:a:0?', '-vn', '-ac', String(CHANNELS), '-ar', String(SAMPLE_RATE)],
      ...['-c:a', 'pcm_f32le', '-f', 'f32le', 'pipe:1'],
    ];
  }

  private receive(bytes: Buffer): void {
    if (!this.isCurrent) return;
    this.lastBufferAt = clockNow();
    this.buffer = Buffer.concat([this.buffer, bytes]);
    this.decodedBytes += bytes.length;
    if (this.buffer.length >= HIGH_WATERMARK_BYTES) {
      this.isPaused = true;
      this.decoder?.output.pause();
    }
    if (this.buffer.length >= audioPrebufferBytes(this.output)) this.markReady();
  }

  private decoded({ code, stopped, words, failure }: FfmpegEnd): void {
    this.decoder = null;
    if (!this.isCurrent) return;
    this.decodeFailed = !stopped && code !== 0;
    if (this.decodeFailed && this.lastBufferAt > 0 && this.options.onBrokeOff) {
      // one that followed another has to come further
      const isFirst = this.decodedFrom === this.firstSecond;
      const goesOn = isFirst || this.decodedBytes >= SECOND_BYTES;
      this.options.onBrokeOff(this, goesOn);
      if (goesOn) {
        this.decodeOn();
        return;
      }
    }
    this.ended = true;
    if (failure) this.core.recordOutputError(this.output, failure, 'NDI_AUDIO_DECODE_FAILED');
    if (code && words) {
      const text = words.slice(0, 500);
      this.core.logger.info?.('[NDI] Video audio decoder exited', { output: this.output.id, code, text });
    }
    this.markReady();
    this.core.emitStatus();
  }

  private decodeOn(): void {
    const half = this.buffer.length % FRAME_BYTES;
    this.buffer = this.buffer.subarray(0, this.buffer.length - half);
    this.decodedFrom += (this.decodedBytes - half) / SECOND_BYTES;
    this.decodedBytes = 0;
    this.isPaused = false;
    this.lastBufferAt = clockNow();
    this.beginDecoding();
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
    if (silence > 0) this.beginBehind(silence);
    this.playbackReady = true;
  }

  private beginBehind(silence: number): void {
    fadeInterleavedEdge(this.buffer, CHANNELS, Math.floor(this.buffer.length / FRAME_BYTES), 'in', START_FADE_SAMPLES);
    this.buffer = Buffer.concat([Buffer.alloc(silence * FRAME_BYTES), this.buffer]);
    this.mediaSamplesConsumed -= silence;
  }

  take(samples: number): Buffer {
    this.leaveOutMissed();
    if (!this.hasBegun && !this.canBegin(samples)) {
      this.miss(samples);
      return Buffer.alloc(samples * FRAME_BYTES);
    }
    const block = this.nextBlock(samples);
    this.readOn();
    this.lastSamples = lastSamplesOf(block, CHANNELS, samples);
    this.shape(block, samples);
    if (this.ended && this.buffer.length === 0) this.finished = true;
    return block;
  }

  private leaveOutMissed(): void {
    const late = Math.min(this.missed, Math.floor(this.buffer.length / FRAME_BYTES));
    this.buffer = this.buffer.subarray(late * FRAME_BYTES);
    this.missed -= late;
    this.mediaSamplesConsumed += late;
    this.readOn();
  }

  private readOn(): void {
    if (!this.isPaused || this.buffer.length > LOW_WATERMARK_BYTES) return;
    this.isPaused = false;
    this.decoder?.output.resume();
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
    let block = this.buffer.subarray(0, bytes);
    this.buffer = this.buffer.subarray(bytes);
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
    this.level = this.muted ? 0 : this.gain;
    const { total } = this.fadeIn;
    if (total === 0) fadeInterleavedEdge(block, CHANNELS, samples, 'in', START_FADE_SAMPLES);
    const tracks = total > 0 ? musicOn(this.output) : [];
    const older = tracks.includes(this) ? tracks.slice(0, tracks.indexOf(this)) : tracks;
    for (const track of older) track.fadeOut(total / SAMPLE_RATE);
    this.core.emitStatus();
  }

  private shape(block: Buffer, samples: number): void {
    const values = samplesOf(block);
    const level = this.muted ? 0 : this.gain;
    glide(values, this.level, level);
    this.level = level;
    const isIn = 1 - pass(this.fadeIn, samples, (from, to, frames) => glide(values, 1 - from, 1 - to, frames));
    const isStill = this.fade ? pass(this.fade, samples, (...way) => glide(values, ...way)) : 1;
    this.heardFactor = level * isIn * isStill;
    this.presence = level > 0 ? isIn * isStill : 0;
    if (isStill > 0) return;
    this.finished = true;
    this.buffer = Buffer.alloc(0);
  }

  private reportUnderrun(): void {
    const { output, core, name } = this;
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
        bufferedMs: Math.round((this.buffer.length / SECOND_BYTES) * 1000),
        decoderAlive: this.isDecoding,
        lastPcmAgeMs: this.lastBufferAt ? Math.round(now - this.lastBufferAt) : null,
        stdoutPaused: this.isPaused,
        audioLoopLagMs: output.sound.lag.newest,
        senderQueueDepth: output.sending.queue.queueDepth,
        senderQueuePeak: output.sending.queue.queuePeak,
        droppedAudioPackets: output.sending.droppedBlocks,
        decoderPid: this.decoder?.pid ?? null,
        ...core.processIds(output),
      },
    });
  }

  /** One that fades already goes the shorter way from where it is. */
  fadeOut(seconds = 1): void {
    const isHeard = this.playbackReady && this.hasBegun && !this.muted;
    if (!isHeard) {
      this.stop();
      return;
    }
    const next = fadeOf(Math.max(seconds, 1 / SAMPLE_RATE));
    const { total, remaining } = this.fade ?? next;
    if (this.fade && remaining <= next.remaining) return;
    this.fade = { ...next, total: (next.total * total) / remaining };
  }

  finish(): void {
    this.finished = true;
    if (this.fade) this.stop();
    else if (this.lastBufferAt === 0) this.stop('noSound');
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
    if (isCurrent) {
      this.output.sound.remove(this);
      if (this.heardFactor > 0) this.output.sound.breakOff(this.lastSamples.map((value) => value * this.heardFactor));
    }
    this.buffer = Buffer.alloc(0);
    this.decoder?.stop();
    this.decoder?.output.destroy();
    if (isCurrent) this.options.onEnded(this, end);
  }
}

function fadeOf(seconds: number): Fade {
  const total = Math.round(SAMPLE_RATE * seconds);
  return { total, remaining: total };
}

/** Goes on with a fade for a block, and gives what is left of it, from 1 to 0. */
function pass(fade: Fade, samples: number, apply: (from: number, to: number, frames: number) => void): number {
  if (fade.remaining === 0) return 0;
  const frames = Math.min(samples, fade.remaining);
  const from = fade.remaining / fade.total;
  fade.remaining -= frames;
  const to = fade.remaining / fade.total;
  apply(from, to, frames);
  return to;
}
