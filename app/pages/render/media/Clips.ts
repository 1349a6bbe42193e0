import { clipActionOf, clipIdOf, clipsMeant, countedInFile, laterBy } from '../../../shared/clipCommands.ts';
import { type ClipEnd, isSeen, isStill, type NdiVideoCommand } from '../../../shared/media.ts';
import type { AirReport, AirTrouble, ClipStart } from '../../../shared/protocol.ts';
import { CLIP_TEMPLATE } from '../../../shared/rundown.ts';
import { sleep } from '../../shared/sleep.ts';
import { steady } from '../../shared/steady.ts';
import type { RenderAddress } from '../address.ts';
import { shownBackground } from '../background.ts';
import { Patience } from '../Patience.ts';
import { report } from '../report.ts';
import type { Layer } from './layer.ts';
import { PictureLayer } from './PictureLayer.ts';
import { paintUnder } from './paintUnder.ts';
import { SoundLayer } from './SoundLayer.ts';
import { StillLayer } from './StillLayer.ts';
import { VideoLayer } from './VideoLayer.ts';
import { watchSilence } from './watchSilence.ts';

const FADE_MS = 1000;
/** Everybody sees a picture that stands for so long. */
const STANDSTILL_MS = 1000;
/** After so much more, whatever makes its pictures is taken to hang. */
const HANGING_MS = 9000;
/** A clip that broke off goes on so much later in its file: by then there are pictures again. */
const RETURN_MS = 1000;
const LONGEST_RETURN_MS = 10_000;

interface Listeners {
  /** Its picture has come. */
  onBegun(clip: ClipStart): void;
  /** It was never in the picture, and isn't any more on its way there: what was to make room for it stays. */
  onUnseen(itemId: string): void;
  /** It went off the output without being told, so many milliseconds after it began. */
  onEnded(itemId: string, ago: number): void;
  /** It never came in this browser, and others may have shown it: what it was to replace here may be out by now. */
  onMissed(): void;
  /** In words that follow the clip's name. */
  onTrouble(itemId: string, trouble: string, more?: Pick<AirTrouble, 'isLate' | 'isOver'>): void;
}

/**
 * The clips and stills on this output. Painted into an output, a clip waits for the engine, which starts it together
 * with the sound that it sends; in a browser it starts by itself and plays its own sound.
 */
export class Clips {
  /** In the order in which they were played. */
  private readonly layers = new Map<string, Layer>();
  /** They have been taken out, and only fade: their own end, or a new play of the same clip, doesn't cut that short. */
  private readonly leaving = new WeakSet<Layer>();
  /** Those that may stand still. */
  private readonly standing = new Set<Layer>();
  /** What operators were told of clips, and holds only until those go on or leave. */
  private readonly hitches = new Map<string, string>();

  constructor(
    private readonly plane: HTMLElement,
    private readonly address: RenderAddress,
    private readonly listeners: Listeners,
  ) {}

  /** What is on air, for controllers that come later. What stays only until the next one shows isn't. */
  onAir(): AirReport['graphics'] {
    const layers = [...this.layers.values()];
    const leaving = new Set(layers.flatMap(({ command, id }) => this.meantBy(command, id)));
    return layers
      .filter(({ id }) => !leaving.has(id))
      .map(({ id: itemId, command: ndiVideo, since }) => {
        const hold = ndiVideo.playbackDuration ?? 0;
        return { command: { itemId, template: CLIP_TEMPLATE, hold, ndiVideo }, since };
      });
  }

  handle(told: NdiVideoCommand, named: unknown): void {
    const command = this.address.preview ? told : countedInFile(told);
    const itemId = clipIdOf(command, named);
    const action = clipActionOf(command);
    if (action === 'play') this.prepare(command, itemId);
    else if (action === 'mute') this.mute(command, itemId);
    else for (const id of this.meantBy(command, itemId)) void this.fadeOut(id);
  }

  private meantBy(command: NdiVideoCommand, itemId: string): string[] {
    return clipsMeant(
      command,
      itemId,
      [...this.layers].map(([id, layer]) => [id, layer.command]),
    );
  }

  /** Shows a prepared clip, and tells how many milliseconds ago it began; false when there is none that could start. */
  async start(itemId: string): Promise<{ ago: number } | false> {
    const layer = this.layers.get(itemId);
    if (!layer || !(await layer.start())) return false;
    this.begin(layer);
    return { ago: steady() - layer.since };
  }

  private tellHitch(itemId: string, hitch: string): void {
    this.hitches.set(itemId, hitch);
    this.listeners.onTrouble(itemId, hitch);
  }

  private endHitch(itemId: string): void {
    const hitch = this.hitches.get(itemId);
    if (hitch === undefined) return;
    this.hitches.delete(itemId);
    this.listeners.onTrouble(itemId, hitch, { isOver: true });
  }

  private begin(layer: Layer): void {
    this.endHitch(layer.id);
    layer.since = steady() - (layer.ran ?? 0);
    layer.hasBegun = true;
    this.placeFilm();
    const { trimStart = 0 } = layer.command;
    this.listeners.onBegun({ itemId: layer.id, now: steady(), since: layer.since, trimStart });
  }

  setSound(itemId: string, on: boolean): void {
    this.layers.get(itemId)?.setSound(on);
  }

  /** One that nobody has seen yet goes at once, or its picture would still come. */
  async fadeOut(itemId: string, ms = FADE_MS): Promise<boolean> {
    const layer = this.layers.get(itemId);
    if (!layer?.hasBegun) {
      this.remove(itemId);
      if (!this.address.ndi) this.listeners.onMissed();
      return true;
    }
    this.leaving.add(layer);
    const isCovered = this.isCovered(layer);
    if (isCovered) layer.element.style.visibility = 'hidden';
    const isHeard = layer.element instanceof HTMLMediaElement && !layer.element.muted;
    const left = layer.fadeOut(isCovered && !isHeard ? 0 : ms); // two films would cost twice the work
    this.placeFilm();
    await left;
    if (this.isHere(layer)) this.forget(itemId);
    return true;
  }

  /**
   * The newest one that fills the picture: of what came before it nothing is seen. While it leaves, that comes to light:
   * then it is one only with nothing behind it.
   */
  private get film(): VideoLayer | undefined {
    const layers = [...this.layers.values()];
    const films = layers.filter((layer) => layer instanceof VideoLayer);
    const isAlone = (layer: Layer) =>
      layer === layers[0] && layer.element.style.visibility !== 'hidden' && !shownBackground();
    return films.findLast((layer) => layer.fillsPicture && (!this.leaving.has(layer) || isAlone(layer)));
  }

  /** Also when something else behind the clips has changed. */
  placeFilm(): void {
    paintUnder(this.film?.element ?? null);
  }

  private isCovered(layer: Layer): boolean {
    const { film } = this;
    const layers = [...this.layers.values()];
    return film !== undefined && layers.indexOf(film) > layers.indexOf(layer);
  }

  /** The engine takes it away: of what it did by itself controllers hear from this page. */
  leave(itemId: string, why?: ClipEnd): void {
    const layer = this.layers.get(itemId);
    if (!layer) return;
    this.remove(itemId);
    if (!why) return;
    if (why !== 'over') this.listeners.onUnseen(itemId);
    this.listeners.onEnded(itemId, steady() - layer.since);
    if (why === 'late') this.listeners.onTrouble(itemId, 'was not ready in time', { isLate: true });
    if (why === 'silent') this.listeners.onTrouble(itemId, 'did not start: nothing comes from its source');
    if (why === 'unplayable') void this.tellWhyNot(layer);
    if (why === 'silent' && !this.address.ndi) this.listeners.onMissed();
  }

  /** Its source may have refused it, and says why. */
  private async tellWhyNot({ id, command }: Layer): Promise<void> {
    this.listeners.onTrouble(id, 'did not start: its file can’t be played');
    const answer = await fetch(this.streamOf(command)).catch(() => null);
    if (!answer || answer.ok) return void answer?.body?.cancel();
    const { error } = await answer.json().catch(() => ({}));
    if (error) this.listeners.onTrouble(id, `did not start: ${error}`);
  }

  private remove(itemId: string): void {
    this.layers.get(itemId)?.remove();
    this.forget(itemId);
  }

  private forget(itemId: string): void {
    this.layers.delete(itemId);
    this.placeFilm();
    this.endHitch(itemId);
  }

  /** For the same clip anew. */
  private makeWay(itemId: string): void {
    const before = this.layers.get(itemId);
    if (before && this.leaving.has(before)) delete before.element.dataset.clip;
    else before?.remove();
    this.forget(itemId);
  }

  private isHere = (layer: Layer) => this.layers.get(layer.id) === layer;

  clear(): void {
    for (const itemId of this.layers.keys()) void this.fadeOut(itemId);
  }

  private prepare(command: NdiVideoCommand, itemId: string): void {
    // A controller tells its pictures again and again what is on air.
    if (this.address.preview && this.layers.get(itemId)?.command.path === command.path) return;
    this.makeWay(itemId);
    const layer = this.layerFor(command, itemId);
    this.layers.set(itemId, layer);
    this.plane.append(layer.element);
    if (layer instanceof StillLayer || !this.address.ndi) void this.startAlone(layer);
    if (this.address.preview) return;
    void watchSilence(layer.element, {
      isAwaited: () => this.isHere(layer) && !layer.hasBegun,
      onSilent: () => this.tellHitch(itemId, 'waits: nothing comes from its source'),
      onGivenUp: () => this.end(itemId, 'silent'),
    });
  }

  /** It leaves by itself. The engine may have played it again by now, and tells by its age which one is meant. */
  private end(itemId: string, why: ClipEnd = 'over'): void {
    report({ kind: 'playback-ended', sourceId: itemId, ago: steady() - this.layers.get(itemId)!.since });
    this.leave(itemId, why);
  }

  private layerFor(command: NdiVideoCommand, itemId: string, after?: VideoLayer): Layer {
    const end = () => {
      if (!this.leaving.has(layer)) this.end(itemId);
    };
    const layer: Layer = this.newLayer(command, itemId, end, after);
    // what is only heard at the desktop itself never ends what is on air
    if (layer instanceof SoundLayer && this.address.ndi) return layer;
    layer.element.dataset.clip = layer.id;
    layer.element.addEventListener('error', () => this.breakOff(layer));
    layer.element.addEventListener('waiting', () => void this.watchStandstill(layer));
    return layer;
  }

  private newLayer(command: NdiVideoCommand, itemId: string, onEnded: () => void, after?: VideoLayer): Layer {
    if (this.address.preview) return new PictureLayer(itemId, command);
    const address = this.streamOf(command);
    const options = { isSentByEngine: this.address.ndi, onEnded };
    if (isStill(command)) return new StillLayer(itemId, command, address, onEnded);
    if (!isSeen(command)) return new SoundLayer(itemId, command, address, options);
    return new VideoLayer(itemId, command, address, { ...options, after });
  }

  private async startAlone(layer: Layer): Promise<void> {
    try {
      if (!(await layer.start())) return;
      this.begin(layer);
      layer.setSound(layer.command.muted !== true && !this.address.ndi);
    } catch (error) {
      if (this.isHere(layer)) this.fail(layer, error as Error);
      return;
    }
    this.makeRoom(layer);
  }

  /** What this browser can't play may well be seen on the output itself; there it is over. */
  private fail(layer: Layer, { message }: Error): void {
    const text = `${layer.command.name ?? 'The clip'} could not be played: ${message}`;
    report({ level: 'error', code: 'MEDIA_FAILED', title: 'Media could not be played', message: text });
    if (this.address.ndi) {
      this.end(layer.id, 'unplayable');
      return;
    }
    this.makeRoom(layer);
    this.remove(layer.id);
    this.listeners.onTrouble(layer.id, 'can’t be played by a browser');
  }

  /** Its file or its source went away while it played, or what made its pictures. */
  private async breakOff(layer: Layer): Promise<void> {
    if (!this.isHere(layer) || !layer.hasBegun) return;
    if (!(layer instanceof VideoLayer) || !(await this.goOn(layer))) this.endBroken(layer);
  }

  private endBroken(layer: Layer): void {
    if (!this.isHere(layer)) return;
    this.end(layer.id);
    this.listeners.onTrouble(layer.id, 'broke off: its file can’t be read any more');
  }

  /** Its last picture stands until those come that belong to its sound by then. */
  private async goOn(layer: VideoLayer): Promise<boolean> {
    this.tellHitch(layer.id, 'lost its picture. It is being started again.');
    countAnew(layer);
    const next = this.layerFor(laterBy(RETURN_MS / 1000, layer.command), layer.id, layer);
    layer.element.after(next.element);
    await sleep(RETURN_MS);
    const patience = new Patience(LONGEST_RETURN_MS);
    const hasBegun = await patience.waitFor(next.start(), 'No pictures came').catch(() => false);
    const isWanted = this.isHere(layer) && !this.leaving.has(layer);
    if (hasBegun && isWanted) {
      countAnew(layer);
      Object.assign(next.command, layer.command); // it may have been muted meanwhile
      next.since = layer.since;
      next.hasBegun = true;
      next.setSound(!layer.element.muted);
      this.layers.set(layer.id, next);
      layer.remove();
      this.placeFilm();
      this.endHitch(layer.id);
      return true;
    }
    const isBroken = (next.element as HTMLMediaElement).error !== null;
    next.remove();
    if (isWanted && isBroken) this.endBroken(layer); // there is nothing to wait for
    return !isWanted;
  }

  /** Its file comes too slowly, or what makes its pictures hangs: then others are made, until some come. */
  private async watchStandstill(layer: Layer): Promise<void> {
    const { id, element } = layer;
    if (!(element instanceof HTMLMediaElement) || this.standing.has(layer)) return;
    const stands = () =>
      this.isHere(layer) && layer.hasBegun && !element.ended && element.readyState < element.HAVE_FUTURE_DATA;
    this.standing.add(layer);
    if (stands() && layer instanceof VideoLayer && (await layer.isCutOff()) && stands()) this.end(id);
    await sleep(STANDSTILL_MS);
    if (stands()) this.tellHitch(id, 'stands still: it comes too slowly');
    while (stands()) {
      const { currentTime } = element;
      const goesOn = new Promise((done) => element.addEventListener('playing', done, { once: true }));
      const isGoing = await Promise.race([sleep(HANGING_MS), goesOn]);
      if (!isGoing && stands() && element.currentTime === currentTime && layer instanceof VideoLayer)
        await this.goOn(layer);
    }
    this.standing.delete(layer);
    if (this.isHere(layer)) this.endHitch(id);
  }

  private makeRoom({ command, id }: Layer): void {
    for (const replaced of this.meantBy(command, id)) void this.fadeOut(replaced);
  }

  private mute(command: NdiVideoCommand, itemId: string): void {
    const muted = command.muted === true;
    for (const id of this.meantBy(command, itemId)) {
      const layer = this.layers.get(id)!;
      layer.command.muted = muted;
      if (!this.address.ndi) layer.setSound(!muted);
    }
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

/** For controllers it comes on air again, where it stands by now. */
function countAnew(layer: Layer): void {
  const now = steady();
  Object.assign(layer.command, laterBy((now - layer.since) / 1000, layer.command));
  layer.since = now;
}
