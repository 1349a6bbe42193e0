import { clipsMeant, groupOf, LONGEST_SILENCE_MS, lengthOf, secondsOf } from '../../../shared/clipCommands.ts';
import { type ClipEnd, isSeen, isStill } from '../../../shared/media.ts';
import type { SoundEnd } from '../../../shared/music.ts';
import { asText } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { type NdiMediaItem, parsePlaybackFrameRate } from '../media.ts';
import type { NdiOutput } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pictures/pacing.ts';
import { BLOCK_SAMPLES, SAMPLE_RATE } from '../sound/audioBlocks.ts';
import { fadeOutLayer, paintingMs, removeLayer, setLocalAudio, tellTrouble } from './layers.ts';
import { MediaSound } from './MediaSound.ts';
import { tellRestart } from './sounds.ts';
import { startTogether } from './startTogether.ts';

type Command = NdiMediaItem['command'];

/** A page may need a moment longer than the clip does. */
const END_MARGIN_MS = 150;
const COOLDOWN_MS = 3000;
/** A picture waits no longer for its sound. One that has none itself by then was given up by its page. */
const LONGEST_WAIT_MS = LONGEST_SILENCE_MS + 2000;
const GRACE_MS = 4000;
/** A second: long enough for a decoder to begin. */
const BLOCKS_AHEAD = 5;

/** Items that a command means, in the order in which they were played. */
export function itemsMeant({ items }: NdiOutput, command: Command, id: string): NdiMediaItem[] {
  const played = [...items.values()].map((item) => [item.id, item.command] as const);
  return clipsMeant(command, id, played).map((each) => items.get(each)!);
}

/** A clip, sound or picture of the rundown on one output: what is seen of it, what is heard of it, and how it ends. */
export class MediaItem implements NdiMediaItem {
  at = clockNow();
  startedAtSample?: bigint;
  soundIsOver = false;
  readonly command: Command;
  sourceFrameRate: number | null;
  private hasToldFrameRate = false;
  private soundRestartedAt = Number.NEGATIVE_INFINITY;
  private endTimer?: NodeJS.Timeout;

  constructor(
    private readonly core: EngineCore,
    private readonly output: NdiOutput,
    readonly id: string,
    command: Command,
  ) {
    this.command = { ...command };
    this.sourceFrameRate = parsePlaybackFrameRate(command.sourceFrameRate);
  }

  private get sound(): MediaSound | undefined {
    return this.output.sound.sources.get(this.id) as MediaSound | undefined;
  }

  play(): void {
    const { connectionId, path } = this.command;
    this.sound?.stop(); // of what had its name
    this.output.items.set(this.id, this);
    applyCaptureFrameRate(this.core, this.output);
    // Nothing of a still has to come together: its page shows it, and ends it.
    if (!isStill(this.command) && Number.isInteger(connectionId) && asText(path).trim()) this.startSound();
  }

  /** Decodes its sound. As soon as there is some, or it is clear that there is none, picture and sound start. */
  private startSound(): void {
    const newSound = new MediaSound(this.core, this.output, this.id, this, {
      ...this.resumption(),
      onReady: (sound) => {
        if (!sound.playbackReady) void this.show(sound);
      },
      onEnded: ({ name }, end) => this.soundEnded(name, end),
    });
    newSound.start();
    if (!isSeen(this.command)) return;
    setTimeout(() => {
      if (!newSound.isCurrent || newSound.bufferReady) return;
      tellTrouble(this.output, this.id, 'begins without its sound, which has not come yet');
      newSound.markReady();
    }, LONGEST_WAIT_MS).unref();
  }

  /** A clip that is on air goes on where its picture is by then. */
  private resumption() {
    if (this.startedAtSample === undefined) return {};
    const atSample = this.output.timeline.sound + BigInt(BLOCKS_AHEAD * BLOCK_SAMPLES);
    const seconds = secondsOf(this.command.trimStart) + Number(atSample - this.startedAtSample) / SAMPLE_RATE;
    return { resumes: { atSample, seconds } };
  }

  private async show(sound: MediaSound): Promise<void> {
    const outcome = await startTogether(this.core, this.output, this, sound);
    if (!sound.isCurrent) return;
    if (typeof outcome === 'object') this.started(sound, outcome.begunAt);
    else this.drop(outcome); // what was on air before stays there
  }

  private started(sound: MediaSound, begunAt: number): void {
    const { core, output, id, command } = this;
    this.startedAtSample = output.timeline.soundAt(begunAt + paintingMs(output));
    sound.enter(this.startedAtSample);
    this.endInTime();
    if (this.isHeardHere) for (const { items } of core.allOutputs) items.get(id)?.applyLocalAudio();
    core.emit('media-started', {
      outputId: output.id as 'render1',
      sourceId: id,
      sourceGroupId: groupOf(command),
      startedAt: Date.now(),
    });
    for (const replaced of itemsMeant(output, command, id)) replaced.fadeOut();
    core.emitStatus();
  }

  setSound({ muted, gain = this.command.gain }: Command): void {
    Object.assign(this.command, { muted: muted === true, gain });
    this.sound?.setLevel(this.command);
    this.applyLocalAudio();
  }

  /** Of the outputs that play it, the first is. */
  get isHeardHere(): boolean {
    const first = this.core.allOutputs.find(({ items }) => items.has(this.id));
    return this.core.localAudioEnabled && first === this.output && this.command.muted !== true;
  }

  applyLocalAudio(): void {
    setLocalAudio(this.output, this.id, this.isHeardHere);
  }

  noteFrameRate(frameRate: number | null, name: string): void {
    if (frameRate === null) return;
    this.sourceFrameRate = frameRate;
    if (this.hasToldFrameRate) return;
    this.hasToldFrameRate = true;
    const { id: output, pace } = this.output;
    this.core.diagnose({
      level: 'info',
      area: 'Media playback',
      code: 'VIDEO_SOURCE_FRAME_RATE',
      title: 'Source frame rate detected',
      message: `${name || this.command.name || 'Video'} is ${frameRate} fps and is delivered on the ${pace.setRate} fps NDI output.`,
      details: { output, sourceFps: frameRate, ndiOutputFps: pace.setRate },
    });
  }

  checkSound(): void {
    if (this.soundIsOver || isStill(this.command)) return;
    const { sound } = this;
    const now = clockNow();
    const mayRestart = now - this.soundRestartedAt >= COOLDOWN_MS;
    if (sound?.decoded.isDecoding) {
      if (!sound.decoded.isStalled(now)) this.soundRestartedAt = Number.NEGATIVE_INFINITY;
      else if (mayRestart) this.restartSound('[NDI] Recovering stalled media audio');
      return;
    }
    // the rest of its sound is still being played
    if (sound && (!sound.decoded.failed || sound.buffer.length > 0 || !sound.playbackReady)) return;
    if (now - this.at >= GRACE_MS && mayRestart) this.restartSound('[NDI] Recovering lost media audio');
  }

  private restartSound(words: string): void {
    const { core, output, id } = this;
    this.soundRestartedAt = clockNow();
    const source = this.command.name ?? id;
    core.logger.warn?.(words, { output: output.id, source });
    tellRestart(core, output, source);
    tellTrouble(output, id, 'lost its sound. It is being started again.');
    this.startSound();
  }

  private soundEnded(name: string, end: SoundEnd): void {
    // the rest of a sound that broke off is still to come
    if (end === 'takenOut' || end === 'brokeOff') return;
    this.soundIsOver = true;
    if (isSeen(this.command)) return;
    this.drop(end === 'played' ? 'over' : 'unplayable');
    if (end === 'played') return;
    this.core.diagnose({
      level: 'error',
      area: 'Media playback',
      code: 'MEDIA_AUDIO_FAILED',
      title: 'A sound could not be played',
      message: `${name} has no sound that can be played.`,
      suggestion: 'Check that the file is still there and plays elsewhere.',
      details: { output: this.output.id, source: name },
    });
  }

  /** Ends it when its time is over, should its page not have done so. */
  private endInTime(): void {
    clearTimeout(this.endTimer);
    const seconds = lengthOf(this.command);
    if (seconds === 0) return;
    this.endTimer = setTimeout(() => this.drop('over'), Math.ceil(seconds * 1000 + END_MARGIN_MS)).unref();
  }

  fadeOut(): void {
    this.forget();
    this.sound?.fadeOut();
    applyCaptureFrameRate(this.core, this.output);
    void fadeOutLayer(this.core, this.output, this.id);
  }

  /** Takes it away at once, though nobody took it out. */
  private drop(why: ClipEnd): void {
    this.ended();
    void removeLayer(this.core, this.output, this.id, why);
  }

  ended(): void {
    this.forget();
    this.sound?.stop();
    applyCaptureFrameRate(this.core, this.output);
  }

  forget(): void {
    clearTimeout(this.endTimer);
    this.output.items.delete(this.id);
  }
}
