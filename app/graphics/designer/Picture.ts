import type { DesignerDocument } from '../../shared/designer/document.ts';
import type { LayerStyle } from '../../shared/designer/layerStyle.ts';
import { placementOffset } from '../../shared/designer/placement.ts';
import { isCutShort, shownText, type TimedLayer } from '../../shared/designer/plates.ts';
import { Scene } from '../../shared/designer/Scene.ts';
import type { GraphicData } from '../../shared/graphicPage.ts';
import { asText } from '../../shared/looseValues.ts';
import { bringFonts } from './designFonts.ts';
import { createLineMeasure } from './lineWidth.ts';
import { openNested, updateNested } from './nestedGraphic.ts';
import styles from './scene.css?inline';
import type { TextRuntime } from './textUnits.ts';

const TAGS = { rect: 'div', ellipse: 'div', text: 'div', image: 'img', template: 'iframe', video: 'video' } as const;

interface DrawnLayer {
  layer: TimedLayer;
  element: HTMLElement;
  /** As it was written last, without what moves over it. */
  style: LayerStyle;
  move?: Animation;
  unitMoves: Animation[];
}

/** A stretch of the timeline on its way. */
interface Stretch {
  from: number;
  to: number;
  duration: number;
  /** Moves nothing; all others keep to it. */
  clock: Animation;
}

/**
 * Draws a document at any time of its timeline: in the designer, in "Try it" and on the outputs. Whatever moves does so
 * over the state in which it ends, so that an animation leaves nothing behind, however it ends.
 */
export class Picture {
  scene?: Scene;
  private readonly container = Object.assign(document.createElement('div'), { className: 'scene' });
  private readonly lines = createLineMeasure();
  private drawn: DrawnLayer[] = [];
  private data: GraphicData = {};
  private stretch?: Stretch;
  private restingTime = 0;
  /** Fonts, images and nested graphics that may still be on their way. */
  private readonly arrivals = new Set<Promise<unknown>>();

  constructor(
    private readonly root: ShadowRoot,
    private readonly textRuntime: TextRuntime,
    private readonly fontService: string,
  ) {}

  /** Draws a document where the timeline stands; of an earlier one stays what is the same, and isn't loaded again. */
  show(document: DesignerDocument, data = this.data): void {
    if (!this.scene) this.open();
    this.expect(bringFonts(document, this.fontService));
    const { textOf, lines } = this;
    this.scene = new Scene(document, { textOf, widthOf: lines.widthOf });
    const before = this.drawn;
    this.drawn = this.scene.layers.map((layer) => this.drawnAs(layer, before));
    for (const { element } of before) if (!this.drawn.some((one) => one.element === element)) element.remove();
    this.drawn.forEach(({ element, layer }, i) => {
      element.hidden = !layer.visible;
      element.style.zIndex = `${i}`;
      if (!element.isConnected) this.container.append(element);
    });
    this.write(data);
  }

  /** Takes the values of the fields and the placement; what is on its way goes on with them. */
  write(data: GraphicData): void {
    this.data = data;
    const { sourcePlacement } = this.scene!.document;
    const { x, y } = placementOffset(data.placement ?? sourcePlacement, sourcePlacement);
    this.container.style.transform = `translate(${x}px, ${y}px)`;
    for (const { layer, element } of this.drawn) {
      if (element instanceof HTMLIFrameElement) void updateNested(element, this.fieldsOf(layer));
    }
    this.redraw();
  }

  /** Shows one moment. What moves is blurred there as it is when it plays. */
  goTo(time: number, isMoving = false): void {
    this.halt();
    this.restingTime = time;
    for (const one of this.drawn) this.draw(one, time, isMoving);
  }

  /** Plays a stretch of the timeline in this many milliseconds; false when something else came first. */
  async play(from: number, to: number, duration: number): Promise<boolean> {
    this.halt();
    const clock = this.container.animate(null, duration);
    this.stretch = { from, to, duration, clock };
    this.restingTime = to;
    this.redraw();
    try {
      await clock.finished;
    } catch {
      return false;
    }
    if (this.stretch?.clock !== clock) return false;
    this.forgetMoves();
    this.redraw();
    return true;
  }

  get time(): number {
    if (!this.stretch) return this.restingTime;
    const { from, to, duration, clock } = this.stretch;
    return from + (to - from) * Math.min(1, Math.max(0, Number(clock.currentTime) / duration));
  }

  /** Settles when everything that the picture shows has arrived, its texts in their fonts. */
  async complete(): Promise<void> {
    await Promise.all(this.arrivals);
    await document.fonts.ready;
    this.measureAgain();
  }

  elementOf(layerId: string): HTMLElement | undefined {
    return this.drawn.find(({ layer }) => layer.id === layerId)?.element;
  }

  clear(): void {
    this.halt();
    document.fonts.removeEventListener('loadingdone', this.measureAgain);
    this.scene = undefined;
    this.drawn = [];
    this.arrivals.clear();
    this.container.replaceChildren();
    this.root.replaceChildren();
  }

  private open(): void {
    const style = Object.assign(document.createElement('style'), { textContent: styles });
    this.root.replaceChildren(style, this.container);
    document.fonts.addEventListener('loadingdone', this.measureAgain);
  }

  private expect(arrival: Promise<unknown>): void {
    this.arrivals.add(arrival);
    void arrival.finally(() => this.arrivals.delete(arrival));
  }

  private readonly measureAgain = () => {
    this.lines.forget();
    this.redraw();
  };

  private drawnAs(layer: TimedLayer, before: DrawnLayer[]): DrawnLayer {
    const known = before.find((one) => one.layer.id === layer.id && isSameSource(one.layer, layer));
    if (known) return Object.assign(known, { layer });
    const element = document.createElement(TAGS[layer.type]);
    element.className = `layer ${layer.type}`;
    if (layer.type === 'text') element.append(Object.assign(document.createElement('span'), { dir: 'auto' }));
    if (element instanceof HTMLImageElement) this.expect(openImage(element, layer.imageSrc));
    if (element instanceof HTMLIFrameElement) {
      this.expect(openNested(element, layer, () => this.fieldsOf(layer)));
    }
    return { layer, element, style: {}, unitMoves: [] };
  }

  private redraw(): void {
    for (const one of this.drawn) {
      this.draw(one, this.restingTime);
      if (this.stretch && one.layer.visible) this.move(one, this.stretch);
    }
  }

  private draw(one: DrawnLayer, time: number, isMoving = false): void {
    const { layer, element, style } = one;
    one.style = this.scene!.styleAt(layer, time, isMoving);
    for (const [name, value] of Object.entries(one.style)) {
      if (style[name] !== value) Object.assign(element.style, { [name]: value });
    }
    if (layer.type === 'text') this.writeText(layer, element, time);
  }

  private writeText(layer: TimedLayer, element: HTMLElement, time: number): void {
    element.classList.toggle('cut', isCutShort(layer.dynamicBackground));
    const line = element.firstElementChild as HTMLElement;
    const text = shownText(layer, this.textOf(layer));
    const { textAnimation } = layer;
    const progress = textAnimation ? this.textRuntime.progressAt(layer, time) : 100;
    // Once it is there, a text is whole again: the shadow of a piece would lie over the one before.
    if (textAnimation && (this.stretch || progress < 100)) this.textRuntime.apply(line, text, textAnimation, progress);
    else if (line.textContent !== text || line.firstElementChild) line.textContent = text;
  }

  /** Lets a layer, and the pieces of its text, keep to the stretch from wherever it is now. */
  private move(one: DrawnLayer, { from, to, duration, clock }: Stretch): void {
    const { layer, element } = one;
    const start = (moved: HTMLElement, frames: Keyframe[]) => {
      const move = moved.animate(frames, duration);
      if (clock.startTime !== null) move.startTime = clock.startTime;
      return move;
    };
    const frames = this.framesOf(one, from, to);
    if (one.move) (one.move.effect as KeyframeEffect).setKeyframes(frames);
    else if (frames.length) one.move = start(element, frames);

    for (const move of one.unitMoves) move.cancel();
    const { textAnimation } = layer;
    const units = textAnimation ? this.textRuntime.units(element, textAnimation) : [];
    one.unitMoves = units.flatMap((unit) => {
      const unitFrames = this.textRuntime.rangeFrames(layer, unit, from, to);
      return unitFrames.length ? [start(unit.element, unitFrames)] : [];
    });
  }

  /** Only of what differs from the state in which it ends. */
  private framesOf({ layer, style: resting }: DrawnLayer, from: number, to: number): Keyframe[] {
    const times = this.scene!.changesOf(layer, from, to);
    const looks = times.map((time) => this.scene!.styleAt(layer, time, true));
    const moving = Object.keys(resting).filter((name) => looks.some((look) => look[name] !== resting[name]));
    return looks.map((look, i) => ({
      offset: (times[i]! - from) / Math.max(1, to - from),
      ...Object.fromEntries(moving.map((name) => [name, look[name]])),
    }));
  }

  /** Stands where the timeline is now, with nothing on its way. */
  private halt(): void {
    this.restingTime = this.time;
    this.stretch?.clock.cancel();
    for (const { move, unitMoves } of this.drawn) for (const each of [move, ...unitMoves]) each?.cancel();
    this.forgetMoves();
  }

  private forgetMoves(): void {
    this.stretch = undefined;
    for (const one of this.drawn) Object.assign(one, { move: undefined, unitMoves: [] });
  }

  private readonly textOf = ({ editableField, fieldName, content }: TimedLayer): string =>
    asText((editableField ? this.valueOf(fieldName) : undefined) ?? content);

  private fieldsOf({ templateFields }: TimedLayer): GraphicData {
    return Object.fromEntries(templateFields.map((field) => [field.name, this.valueOf(field.name) ?? field.default]));
  }

  private valueOf(field: string): unknown {
    return Object.hasOwn(this.data, field) ? this.data[field] : undefined;
  }
}

const isSameSource = (one: TimedLayer, other: TimedLayer) =>
  one.type === other.type &&
  one.imageSrc === other.imageSrc &&
  one.templateSrc === other.templateSrc &&
  one.templateManifestUrl === other.templateManifestUrl;

/** One that can't be shown leaves its place empty. */
async function openImage(image: HTMLImageElement, source: string): Promise<void> {
  image.alt = '';
  if (!source) return;
  image.src = source;
  await image.decode().catch(() => undefined);
}
