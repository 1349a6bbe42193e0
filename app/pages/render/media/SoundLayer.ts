/*
 * Plays a clip that is only heard, in one of two ways. When this page is the one to be heard,
 * loading begins in the constructor and start() waits for it before playing. When the engine sends
 * the sound, nothing is loaded until setSound(true) asks to hear it here too, and joinIn() then
 * enters at the place the clip has reached.
 */
import type { NdiVideoCommand } from '../../../shared/media.ts';
import { playFrom } from '../../shared/playFrom.ts';
import { steady } from '../../shared/steady.ts';
import { endAtOutPoint } from './endAtOutPoint.ts';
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
  /**
   * Set once by whichever way loads first, so that turning the sound on again doesn't load it
   * twice.
   */
  private isLoading?: Promise<void>;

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
    this.isLoading = this.load();
  }

  async start(): Promise<boolean> {
    this.begun = performance.now();
    if (!this.options.isSentByEngine) {
      await this.isLoading;
      await this.element.play();
    }
    this.element.classList.remove('waiting');
    return this.element.isConnected;
  }

  setSound(on: boolean): void {
    letHear(this.element, on);
    if (this.options.isSentByEngine && on) this.isLoading ??= this.joinIn();
  }

  /** What can't be played here is still heard on the output. */
  private async joinIn(): Promise<void> {
    // With a trimStart of 10 and a start 4000 ms ago, the file is asked for from second 14.
    await this.load(this.begun ? (performance.now() - this.begun) / 1000 : 0);
    await this.element.play().catch(() => {});
  }

  async fadeOut(ms: number): Promise<void> {
    const begun = performance.now();
    // An element without a src, never loaded or already removed, ends the loop at once.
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

  private async load(played = 0): Promise<void> {
    const { command, element, options } = this;
    const { src, before } = await playFrom(this.address, (command.trimStart ?? 0) + played);
    // The element must be in the document by the time the address comes, or it never gets a src.
    if (!element.isConnected) return;
    element.src = src;
    if (!options.isSentByEngine) endAtOutPoint(element, command, before, options.onEnded);
  }
}
