import type { DesignerDocument, DesignerLayer } from '../../shared/designer/document.ts';
import { clipOf, placementOffset } from '../../shared/designer/placement.ts';
import type { TimedLayer } from '../../shared/designer/plates.ts';
import { Scene } from '../../shared/designer/Scene.ts';
import type { GraphicData } from '../../shared/graphicPage.ts';
import { asText } from '../../shared/looseValues.ts';
import { DrawnLayer, type Stretch } from './DrawnLayer.ts';
import { bringFonts } from './designFonts.ts';
import { createLineMeasure } from './lineWidth.ts';
import { openNested, updateNested } from './nestedGraphic.ts';
import styles from './scene.css?inline';
import type { TextRuntime } from './textUnits.ts';

/** Draws a document at any time of its timeline: in the designer, in "Try it" and on the outputs. */
export class Picture {
  scene?: Scene;
  private readonly container = Object.assign(document.createElement('div'), { className: 'scene' });
  private readonly lines = createLineMeasure();
  private drawn: DrawnLayer[] = [];
  private data: GraphicData = {};
  private stretch?: Stretch;
  private restingTime = 0;
  /** Fonts, images and nested graphics that are still on their way. */
  private readonly arrivals = new Set<Promise<unknown>>();

  constructor(
    private readonly root: ShadowRoot,
    private readonly textRuntime: TextRuntime,
    private readonly fontService: string,
  ) {}

  /** Draws a document where the timeline stands; of an earlier one stays what is the same, and isn't loaded again. */
  show(document: DesignerDocument, data = this.data): void {
    if (!this.scene) this.open();
    this.scene = this.sceneOf(document);
    const before = this.drawn;
    this.drawn = this.scene.layers.map((layer) => this.drawnAs(layer, before));
    for (const one of before) if (!this.drawn.includes(one)) one.element.remove();
    this.drawn.forEach(({ element, layer }, i) => {
      element.hidden = !layer.visible;
      element.style.zIndex = `${i}`;
      // To move a frame would load it again.
      if (!element.isConnected) this.container.append(element);
    });
    this.write(data);
  }

  /**
   * Takes the values of the fields and the placement; what is on its way goes on with them. Nested graphics that are seen
   * change before everybody's eyes, as they do by themselves.
   */
  write(data: GraphicData, isSeen = false): void {
    this.data = data;
    this.expect(this.lettersFor(data));
    for (const { layer, element } of this.drawn) {
      if (element instanceof HTMLIFrameElement) this.expect(updateNested(element, this.fieldsOf(layer), !isSeen));
    }
    this.redraw();
  }

  /** Settles when the texts can be read that these values make. */
  lettersFor(data: GraphicData): Promise<void> {
    const { document } = this.scene!;
    const texts = document.layers.map((layer) => (layer.type === 'text' ? textIn(data, layer) : ''));
    return bringFonts(document, texts.join(' '), this.fontService);
  }

  /** Shows one moment; what moves there may be blurred as it is when it plays. */
  goTo(time: number, isMoving = false): void {
    this.halt();
    this.restingTime = time;
    for (const one of this.drawn) one.draw(this.scene!, time, isMoving);
  }

  /** Plays a stretch of the timeline in this many milliseconds. Settles when it is over, or something else began. */
  async play(from: number, to: number, duration: number): Promise<void> {
    this.halt();
    const clock = this.container.animate(null, duration);
    this.stretch = { from, to, duration, clock };
    this.redraw();
    await clock.finished.catch(() => undefined);
    if (this.stretch?.clock === clock) this.goTo(to);
  }

  /** Lets the outro begin with what is seen at this time of the hold; without one, with the end of the hold. */
  leaveFrom(time?: number): void {
    this.scene = this.sceneOf(this.scene!.document, time);
    for (const [i, layer] of this.scene.layers.entries()) this.drawn[i]!.layer = layer;
  }

  get time(): number {
    if (!this.stretch) return this.restingTime;
    const { from, to, duration, clock } = this.stretch;
    return from + (to - from) * Math.min(1, Math.max(0, Number(clock.currentTime) / duration));
  }

  /** Settles when everything that the picture shows has arrived, its texts in their fonts. */
  async complete(): Promise<void> {
    await Promise.all(this.arrivals);
    this.container.getBoundingClientRect(); // laid out, it asks for the fonts that it needs
    await document.fonts.ready;
    this.measureAgain();
  }

  /** The page element of a layer: where the designer shows footage, for one. */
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

  private readonly measureAgain = () => {
    this.lines.forget();
    this.redraw();
  };

  private drawnAs(layer: TimedLayer, before: DrawnLayer[]): DrawnLayer {
    const known = before.find((one) => one.layer.id === layer.id && isSameSource(one.layer, layer));
    if (known) return Object.assign(known, { layer });
    const drawn = new DrawnLayer(layer, this.textRuntime);
    const { element } = drawn;
    if (element instanceof HTMLImageElement) this.expect(openImage(element, layer.imageSrc));
    if (element instanceof HTMLIFrameElement) {
      this.expect(openNested(element, layer, () => this.fieldsOf(drawn.layer)));
    }
    return drawn;
  }

  private expect(arrival: Promise<unknown>): void {
    this.arrivals.add(arrival);
    void arrival.finally(() => this.arrivals.delete(arrival));
  }

  private redraw(): void {
    this.place();
    for (const one of this.drawn) {
      if (this.stretch) one.play(this.scene!, this.stretch);
      else one.draw(this.scene!, this.restingTime);
    }
  }

  /** With longer texts it may have to stand elsewhere. */
  private place(): void {
    const { sourcePlacement, durations } = this.scene!.document;
    const seenNow = () => this.scene!.seenAt(durations.start);
    const { x, y } = placementOffset(this.data.placement ?? sourcePlacement, sourcePlacement, seenNow);
    const seen = x || y ? seenNow() : null;
    this.container.style.transform = `translate(${x}px, ${y}px)`;
    this.container.style.clipPath = seen ? clipOf(seen) : '';
  }

  /** Nothing is on its way any more; the timeline stands where it was. */
  private halt(): void {
    this.restingTime = this.time;
    this.stretch?.clock.cancel();
    this.stretch = undefined;
    for (const one of this.drawn) one.halt();
  }

  private sceneOf(document: DesignerDocument, outAt?: number): Scene {
    return new Scene(document, { textOf: this.textOf, widthOf: this.lines.widthOf }, outAt);
  }

  private readonly textOf = (layer: DesignerLayer): string => textIn(this.data, layer);

  private fieldsOf({ templateFields }: TimedLayer): GraphicData {
    return Object.fromEntries(
      templateFields.map((field) => [field.name, valueIn(this.data, field.name) ?? field.default]),
    );
  }
}

const valueIn = (data: GraphicData, field: string) => (Object.hasOwn(data, field) ? data[field] : undefined);

const textIn = (data: GraphicData, { editableField, fieldName, content }: DesignerLayer) =>
  asText((editableField ? valueIn(data, fieldName) : undefined) ?? content);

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
