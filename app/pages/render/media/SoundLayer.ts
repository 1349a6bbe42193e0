import type { NdiVideoCommand } from '../../../shared/media.ts';
import { steady } from '../../shared/steady.ts';
import type { Layer } from './layer.ts';
import { letHear } from './letHear.ts';

interface Options {
  /** Painted into an output: the engine sends the sound and ends it. This page is only heard at the desktop itself. */
  isSentByEngine: boolean;
  onEnded(): void;
}

/** A sound without a picture. */
export class SoundLayer implements Layer {
  readonly element = new Audio();
  since = steady();
  private begun = 0;

  constructor(
    readonly id: string,
    readonly command: NdiVideoCommand,
    private readonly address: string,
    private readonly options: Options,
  ) {
    this.element.muted = true;
    if (options.isSentByEngine) return;
    this.element.className = 'waiting';
    this.element.addEventListener('ended', options.onEnded);
    this.element.addEventListener('timeupdate', () => this.endAtOutPoint());
    this.load();
  }

  async start(): Promise<boolean> {
    this.begun = performance.now();
    if (!this.options.isSentByEngine) await this.element.play();
    this.element.classList.remove('waiting');
    return this.element.isConnected;
  }

  setSound(on: boolean): void {
    letHear(this.element, on);
    if (!this.options.isSentByEngine || !on || this.element.src) return;
    this.load(this.begun ? (performance.now() - this.begun) / 1000 : 0);
    this.element.play().catch(() => {});
  }

  async fadeOut(ms: number): Promise<void> {
    const begun = performance.now();
    for (let left = 1; left > 0 && this.element.src; left = 1 - (performance.now() - begun) / ms) {
      this.element.volume = Math.max(0, left);
      await new Promise(requestAnimationFrame);
    }
    this.remove();
  }

  remove(): void {
    this.element.pause();
    this.element.removeAttribute('src');
    this.element.load();
    this.element.remove();
  }

  private load(played = 0): void {
    this.element.src = `${this.address}#t=${(this.command.trimStart ?? 0) + played}`;
  }

  private endAtOutPoint(): void {
    const { trimStart = 0, playbackDuration = 0 } = this.command;
    if (playbackDuration > 0 && this.element.currentTime >= trimStart + playbackDuration) this.options.onEnded();
  }
}
