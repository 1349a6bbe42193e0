import type { NdiVideoCommand } from '../../../shared/media.ts';
import type { RenderAddress } from '../address.ts';
import { report } from '../report.ts';
import type { Layer } from './layer.ts';
import { SoundLayer } from './SoundLayer.ts';
import { StillLayer } from './StillLayer.ts';
import { VideoLayer } from './VideoLayer.ts';

const FADE_MS = 1000;

/**
 * The clips and stills on this output. Painted into an output, a clip waits for the engine, which starts it together
 * with the sound that it sends; in a browser it starts by itself and plays its own sound.
 */
export class Clips {
  private readonly layers = new Map<string, Layer>();

  constructor(
    private readonly plane: HTMLElement,
    private readonly address: RenderAddress,
    private readonly onEnded: (itemId: string) => void,
  ) {}

  handle(command: NdiVideoCommand, itemId: string): void {
    const action = command.action?.toLowerCase();
    if (action === 'play') this.prepare(command, itemId || `${command.connectionId}:${command.path}`);
    else if (action === 'mute') this.mute(command, itemId);
    else this.stop(command, itemId);
  }

  /** Shows a prepared clip; false when there is none that could start. */
  async start(itemId: string): Promise<boolean> {
    const layer = this.layers.get(itemId);
    return layer ? layer.start() : false;
  }

  setSound(itemId: string, on: boolean): void {
    this.layers.get(itemId)?.setSound(on);
  }

  async fadeOut(itemId: string, ms = FADE_MS): Promise<boolean> {
    const layer = this.layers.get(itemId);
    await layer?.fadeOut(ms);
    if (layer && this.layers.get(itemId) === layer) this.layers.delete(itemId);
    return true;
  }

  /** The engine has ended it: controllers hear of that from this page. */
  leave(itemId: string): void {
    if (!this.layers.has(itemId)) return;
    this.remove(itemId);
    this.onEnded(itemId);
  }

  private remove(itemId: string): void {
    this.layers.get(itemId)?.remove();
    this.layers.delete(itemId);
  }

  clear(): void {
    for (const itemId of this.layers.keys()) void this.fadeOut(itemId);
  }

  private prepare(command: NdiVideoCommand, itemId: string): void {
    this.remove(itemId);
    const layer = this.layerFor(command, itemId);
    this.layers.set(itemId, layer);
    this.plane.append(layer.element);
    if (layer instanceof StillLayer || !this.address.ndi) void this.startAlone(layer);
  }

  private layerFor(command: NdiVideoCommand, itemId: string): Layer {
    const address = this.streamOf(command);
    const onEnded = () => this.end(itemId);
    const type = command.mediaType?.toLowerCase();
    if (type === 'image') return new StillLayer(itemId, command, address, onEnded);
    if (type === 'audio')
      return new SoundLayer(itemId, command, address, { isSentByEngine: this.address.ndi, onEnded });
    return new VideoLayer(itemId, command, address, onEnded);
  }

  private async startAlone(layer: Layer): Promise<void> {
    try {
      if (!(await layer.start())) return;
      layer.setSound(layer.command.muted !== true && !this.address.ndi && !this.address.preview);
      for (const other of this.replacedBy(layer)) void this.fadeOut(other.id);
    } catch (error) {
      if (this.layers.get(layer.id) !== layer) return;
      this.remove(layer.id);
      const name = layer.command.name ?? 'The clip';
      const message = `${name} could not be played: ${(error as Error).message}`;
      report({ level: 'error', code: 'MEDIA_FAILED', title: 'Media could not be played', message });
    }
  }

  private replacedBy({ id, command }: Layer): Layer[] {
    const others = [...this.layers.values()].filter((layer) => layer.id !== id);
    if (command.replaceAllOnReady === true) return others;
    return command.replaceGroupOnReady === true ? others.filter((layer) => inGroup(layer, command)) : [];
  }

  private mute(command: NdiVideoCommand, itemId: string): void {
    if (this.address.ndi || this.address.preview) return;
    for (const layer of this.named(command, itemId)) layer.setSound(command.muted !== true);
  }

  private stop(command: NdiVideoCommand, itemId: string): void {
    const named = itemId || command.sourceGroupId ? this.named(command, itemId) : [...this.layers.values()];
    for (const layer of named) void this.fadeOut(layer.id);
  }

  private named(command: NdiVideoCommand, itemId: string): Layer[] {
    return [...this.layers.values()].filter((layer) => layer.id === itemId || inGroup(layer, command));
  }

  private end(itemId: string): void {
    this.remove(itemId);
    report({ kind: 'playback-ended', sourceId: itemId });
    this.onEnded(itemId);
  }

  private streamOf(command: NdiVideoCommand): string {
    const query = new URLSearchParams({ path: command.path ?? '' });
    if (this.address.token) query.set('renderToken', this.address.token);
    if (this.address.ndi) query.set('ndi', '1');
    if (command.preserveAlpha) query.set('preserveAlpha', '1');
    if (command.sourceOnly === true) query.set('sourceOnly', '1');
    return `/api/tricaster-connections/${command.connectionId}/stream?${query}`;
  }
}

function inGroup(layer: Layer, { sourceGroupId }: NdiVideoCommand): boolean {
  return Boolean(sourceGroupId) && layer.command.sourceGroupId === sourceGroupId;
}
