import type { NdiVideoCommand } from '../../../shared/media.ts';
import { clipPicture } from '../../shared/clipPicture.ts';
import { steady } from '../../shared/steady.ts';
import type { Layer } from './layer.ts';

const WIDTH = 640;

/** A clip inside a controller: one picture of it, so that the connections of the browser stay free for the keys. */
export class PictureLayer implements Layer {
  readonly element = new Image();
  since = steady();

  constructor(
    readonly id: string,
    readonly command: NdiVideoCommand,
  ) {
    this.element.className = 'waiting';
    // Pictures have no transparency, and what is transparent is black in them: there the clip below shows through.
    if (command.preserveAlpha) this.element.style.mixBlendMode = 'screen';
  }

  async start(): Promise<boolean> {
    const { connectionId = 0, path = '', mediaType: type = 'video', trimStart } = this.command;
    const isWanted = () => this.element.isConnected;
    if (type === 'audio') return true;
    const picture = await clipPicture(
      { connectionId, path, type },
      { width: WIDTH, time: trimStart || undefined, isWanted },
    );
    if (!isWanted()) return false;
    if (!picture) return true;
    this.element.src = picture;
    await this.element.decode();
    this.element.classList.remove('waiting');
    return isWanted();
  }

  setSound(): void {}

  async fadeOut(): Promise<void> {
    this.remove();
  }

  remove(): void {
    this.element.remove();
  }
}
