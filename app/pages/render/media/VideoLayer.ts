import type { NdiVideoCommand } from '../../../shared/media.ts';
import { playFrom } from '../../shared/playFrom.ts';
import { sleep } from '../../shared/sleep.ts';
import { steady } from '../../shared/steady.ts';
import { tidyUp } from '../../shared/tidyUp.ts';
import { report } from '../report.ts';
import { endAtOutPoint } from './endAtOutPoint.ts';
import type { Layer } from './layer.ts';
import { letHear } from './letHear.ts';
import { paceAfter } from './pace.ts';

const FRAMES_TO_MEASURE = 24;
const SYNC_REPORT_SECONDS = 1;
/** No first picture stands for longer. */
const STANDING_MS = 1000;

const RELEASED_AFTER_MS = 2500;

const PICTURE = { width: 1920, height: 1080 };

/** A late or doubled frame doesn't count in it. */
const middleOf = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

interface Options {
  /** Painted into an output: the engine sends the sound. */
  isSentByEngine: boolean;
  onEnded(): void;
  /** The one whose pictures came no more: this one goes on with its clip. */
  after?: VideoLayer | undefined;
}

/** Bytes of a file; none when it is gone, and unknown when its source is away. */
async function sizeOf(address: string): Promise<number> {
  const answer = await fetch(address, { method: 'HEAD' }).catch(() => null);
  if (answer?.status === 404) return 0;
  return answer?.ok ? Number(answer.headers.get('Content-Length')) : Number.NaN;
}

/** One clip's picture, prepared unseen and shown with its first frame. */
export class VideoLayer implements Layer {
  readonly element: HTMLVideoElement;
  since = steady();
  ran = 0;
  private leaving?: Promise<void>;
  /** Seconds of the file before the first that this page gets. */
  private before = 0;
  private readonly isLoading: Promise<void>;
  private sizeAtFirst?: Promise<number>;
  /** The seconds at which the file's first picture would have been seen, had nothing held it up since. */
  private readonly zeros: number[];

  constructor(
    readonly id: string,
    readonly command: NdiVideoCommand,
    private readonly address: string,
    private readonly options: Options,
  ) {
    this.zeros = options.after?.zeros ?? [];
    this.element = document.createElement('video');
    this.element.className = 'waiting';
    this.element.preload = 'auto';
    this.element.muted = true;
    this.element.addEventListener('ended', options.onEnded);
    this.element.addEventListener('loadedmetadata', () => this.endIfOver());
    this.isLoading = this.load();
  }

  private async load(): Promise<void> {
    const { src, before } = await playFrom(this.address, this.command.trimStart ?? 0);
    if (!this.element.isConnected) return;
    this.before = before;
    this.element.src = src;
  }

  /** It came to its end while its page was away, or its file became shorter: played now, it would begin anew. */
  private endIfOver(): void {
    const { trimStart = 0, playbackDuration } = this.command;
    const isPast = this.before < trimStart && this.element.duration <= trimStart;
    if (isPast && (this.options.after || !playbackDuration)) this.options.onEnded();
  }

  /** True once the first decoded frame is on the picture; of a file without pictures, once its sound plays. */
  async start(): Promise<boolean> {
    await this.isLoading;
    const { element } = this;
    if (!element.isConnected) return false;
    // one that has failed already would be waited for in vain
    if (element.error) throw new Error(element.error.message);
    const firstFrame = new Promise<void>((done, fail) => {
      element.requestVideoFrameCallback(() => done());
      element.addEventListener('emptied', () => done()); // it was taken away before that
      element.addEventListener('error', () => fail(new Error(element.error?.message)));
    });
    firstFrame.catch(() => {}); // it may fail before anybody waits for it
    await element.play();
    if (element.videoWidth) await firstFrame;
    await this.run();
    if (!element.isConnected) return false;
    element.classList.remove('waiting');
    this.sizeAtFirst = sizeOf(this.address);
    if (element.videoWidth) this.watch();
    else this.beSound();
    return true;
  }

  /** The first picture of what is made while it plays stands for a moment, and its sound belongs to where it runs. */
  private async run(): Promise<void> {
    const from = this.before ? 0 : (this.command.trimStart ?? 0);
    const latest = steady() + STANDING_MS;
    while (this.element.currentTime <= from && steady() < latest) await sleep(5);
    this.ran = Math.max(0, this.element.currentTime - from) * 1000;
  }

  /** Its file has become shorter since it began: the rest won't come. */
  async isCutOff(): Promise<boolean> {
    const now = await sizeOf(this.address);
    return now < ((await this.sizeAtFirst) ?? 0);
  }

  /** Without pictures it would be black. */
  private beSound(): void {
    this.element.style.visibility = 'hidden';
    endAtOutPoint(this.element, this.command, this.before, this.options.onEnded);
  }

  setSound(on: boolean): void {
    letHear(this.element, on);
    this.element.volume = 1;
  }

  get fillsPicture(): boolean {
    const { videoWidth, videoHeight, classList } = this.element;
    const isWhole = videoWidth > 0 && videoWidth * PICTURE.height === videoHeight * PICTURE.width;
    return isWhole && !classList.contains('waiting') && !this.command.preserveAlpha;
  }

  /** Sound and picture go together; a second call joins the first. */
  fadeOut(ms: number): Promise<void> {
    this.leaving ??= this.fade(ms).then(() => this.remove());
    return this.leaving;
  }

  remove(): void {
    const { element } = this;
    const wasSeen = element.isConnected && !element.classList.contains('waiting');
    element.pause();
    element.remove();
    const release = () => {
      element.removeAttribute('src');
      element.load();
      tidyUp();
    };
    // the page stands until its decoder has ended, and that takes long just when another clip begins
    if (wasSeen) setTimeout(release, RELEASED_AFTER_MS);
    else release();
  }

  private async fade(ms: number): Promise<void> {
    const picture = this.element.animate({ opacity: 0 }, { duration: ms, fill: 'forwards' });
    const lower = () => {
      if (picture.playState !== 'running') return;
      this.element.volume = Math.max(0, 1 - Number(picture.currentTime) / ms);
      requestAnimationFrame(lower);
    };
    lower();
    await picture.finished;
  }

  /** Follows the frames: tells their rate once and their position every second, and ends the clip at its out point. */
  private watch(): void {
    const { trimStart = 0, playbackDuration = 0 } = this.command;
    const out = playbackDuration > 0 ? trimStart + playbackDuration : Number.POSITIVE_INFINITY;
    const times: number[] = [];
    let reported = 0;
    const onFrame = (_now: number, frame: VideoFrameCallbackMetadata) => {
      if (!this.element.isConnected) return;
      const mediaTime = frame.mediaTime + this.before;
      if (mediaTime >= out) {
        this.element.pause();
        this.options.onEnded();
        return;
      }
      const zero = frame.presentationTime / 1000 - mediaTime;
      if (this.zeros.length < FRAMES_TO_MEASURE) this.zeros.push(zero);
      if (times.length < FRAMES_TO_MEASURE && times.push(mediaTime) === FRAMES_TO_MEASURE) this.reportRate(times);
      if (mediaTime - reported >= SYNC_REPORT_SECONDS) {
        reported = mediaTime;
        if (this.options.isSentByEngine) this.element.playbackRate = paceAfter(zero - middleOf(this.zeros));
        report({ kind: 'video-sync-sample', sourceId: this.id, sourceName: this.command.name, mediaTime });
      }
      this.element.requestVideoFrameCallback(onFrame);
    };
    this.element.requestVideoFrameCallback(onFrame);
  }

  private reportRate(times: number[]): void {
    const gaps = times.slice(1).map((time, index) => time - times[index]!);
    const gap = middleOf(gaps);
    if (gap <= 0) return;
    const sourceFps = Math.round(100 / gap) / 100;
    report({ kind: 'source-frame-rate', sourceId: this.id, sourceName: this.command.name, sourceFps });
  }
}
