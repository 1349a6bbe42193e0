import type { NdiVideoCommand } from '../../../shared/media.ts';
import type { Layer } from './layer.ts';

/** A still image; it has no sound. */
export class StillLayer implements Layer {
  readonly element = new Image();

  constructor(
    readonly id: string,
    readonly command: NdiVideoCommand,
    address: string,
  ) {
    this.element.className = 'waiting';
    this.element.src = address;
  }

  async start(): Promise<boolean> {
    await this.element.decode();
    this.element.classList.remove('waiting');
    return this.element.isConnected;
  }

  setSound(): void {}

  async fadeOut(ms: number): Promise<void> {
    await this.element.animate({ opacity: 0 }, { duration: ms, fill: 'forwards' }).finished;
    this.remove();
  }

  remove(): void {
    this.element.remove();
  }
}
