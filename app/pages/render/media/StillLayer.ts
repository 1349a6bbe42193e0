/*
 * Shows an image for as long as its command says. The constructor begins loading it unseen,
 * start() reveals it once it is decoded and sets the timer that calls onEnded, and remove() stops
 * that timer.
 */
import { lengthOf } from '../../../shared/clipCommands.ts';
import type { NdiVideoCommand } from '../../../shared/media.ts';
import { steady } from '../../shared/steady.ts';
import type { Layer } from './layer.ts';

/** A still image; it has no sound. */
export class StillLayer implements Layer {
  readonly element = new Image();
  since = steady();
  private end?: number;

  constructor(
    readonly id: string,
    readonly command: NdiVideoCommand,
    address: string,
    private readonly onEnded: () => void,
  ) {
    this.element.className = 'waiting';
    this.element.src = address;
  }

  async start(): Promise<boolean> {
    await this.element.decode();
    // It may have been taken out during decoding; then no timer may start.
    if (!this.element.isConnected) return false;
    this.element.classList.remove('waiting');
    const seconds = lengthOf(this.command);
    // A length of 5 ends it after 5000 ms; with 0 it stands until it is removed.
    if (seconds > 0) this.end = setTimeout(this.onEnded, seconds * 1000);
    return true;
  }

  setSound(): void {}

  async fadeOut(ms: number): Promise<void> {
    await this.element.animate({ opacity: 0 }, { duration: ms, fill: 'forwards' }).finished;
    this.remove();
  }

  remove(): void {
    clearTimeout(this.end);
    this.element.remove();
  }
}
