import { readColours } from '../shared/graphicColours.ts';
import type { ActionOptions, ActionResult, GraphicData, LoadOptions, OgrafGraphic } from '../shared/graphicPage.ts';
import { paint } from './contrast.ts';
import family from './family.css?inline';
import { fitText } from './fitText.ts';
import { loadFonts } from './fonts.ts';
import { announce, comeBack, enter, leave, replace, resize, sizeOf, takeOver } from './motion.ts';
import { place } from './placement.ts';

export interface Manifest {
  schema: { properties: Record<string, { type: string; default?: unknown }> };
}

/**
 * What the whole family shares. A graphic brings its manifest, its style and its markup, in which
 * - `.stand` is what the placement moves,
 * - `.plate` comes and goes, `.spark` goes ahead of it, `.move` is a text that it carries,
 * - `data-field` names the field whose text an element shows, within the room of `data-fit`,
 * - `data-run` holds what moves as long as the graphic is on air.
 */
export abstract class Graphic extends HTMLElement implements OgrafGraphic {
  protected readonly scene: ShadowRoot;
  protected data: GraphicData;
  private readonly shown = new Map<string, string>();
  private onAir = false;
  private moves: Animation[] = [];
  private ready: Promise<void> = Promise.resolve();
  /** Counts plays and stops: only the newest may finish its work. */
  private turn = 0;

  constructor(
    manifest: Manifest,
    private readonly styles: string,
    private readonly markup: string,
  ) {
    super();
    this.scene = this.attachShadow({ mode: 'open' });
    this.data = Object.fromEntries(
      Object.entries(manifest.schema.properties).map(([name, field]) => [name, field.default]),
    );
  }

  async load(options: LoadOptions = {}): Promise<ActionResult> {
    this.scene.innerHTML = `<style>${family}${this.styles}</style><div class="stage">${this.markup}</div>`;
    return this.updateAction({ data: options.data ?? {}, skipAnimation: true });
  }

  async dispose(): Promise<ActionResult> {
    this.turn++;
    this.hide();
    this.scene.replaceChildren();
    return { statusCode: 200 };
  }

  async updateAction({ data, skipAnimation }: ActionOptions & { data: GraphicData }): Promise<ActionResult> {
    Object.assign(this.data, data);
    this.ready = loadFonts(Object.values(this.data).join(''), this.data.font, () => this.show(false)).then(() =>
      this.show(this.onAir && !skipAnimation),
    );
    await this.ready;
    return { statusCode: 200 };
  }

  async playAction({ skipAnimation }: ActionOptions = {}): Promise<ActionResult> {
    const turn = ++this.turn;
    await this.ready;
    if (turn !== this.turn) return { statusCode: 200, currentStep: 0 };
    if (!this.onAir) this.begin(skipAnimation);
    await ended(this.moves);
    return { statusCode: 200, currentStep: turn === this.turn ? 1 : 0 };
  }

  async stopAction({ skipAnimation }: ActionOptions = {}): Promise<ActionResult> {
    const turn = ++this.turn;
    if (this.onAir) {
      this.onAir = false;
      const from = takeOver(this.moves);
      this.moves = skipAnimation ? [] : this.plates.flatMap((plate) => leave(plate, from));
    }
    await ended(this.moves);
    if (turn === this.turn) this.hide();
    return { statusCode: 200 };
  }

  async customAction(_options?: { id: string; payload?: unknown }): Promise<ActionResult> {
    return { statusCode: 200 };
  }

  /** The field's text as it is to be shown. */
  protected text(field: string): string {
    const value = this.data[field];
    return value === undefined || value === null ? '' : String(value).trim();
  }

  /** What only this graphic shows; called before its texts are fitted. */
  protected arrange() {}

  /** Starts or changes what runs on air (`data-run`), given which fields are new. */
  protected run(_isNew: (field: string) => boolean) {}

  protected find<T extends HTMLElement = HTMLElement>(selector: string): T {
    return this.scene.querySelector<T>(selector)!;
  }

  protected all(selector: string): HTMLElement[] {
    return [...this.scene.querySelectorAll<HTMLElement>(selector)];
  }

  private get plates() {
    return this.all('.plate');
  }

  private begin(skipAnimation?: boolean) {
    const wasLeaving = this.hasAttribute('on-air');
    this.onAir = true;
    if (wasLeaving) {
      this.moves = comeBack(takeOver(this.moves));
      return;
    }
    this.run(() => true);
    this.setAttribute('on-air', '');
    this.moves = skipAnimation ? [] : this.plates.flatMap(enter);
  }

  private hide() {
    this.onAir = false;
    this.removeAttribute('on-air');
    for (const element of this.all('[data-run]')) element.replaceChildren();
    for (const move of this.moves) move.cancel();
    this.moves = [];
  }

  /** Shows the data as it is now; on air, what is new takes the place of the old before everybody's eyes. */
  private show(live: boolean) {
    if (!this.scene.firstChild) return;
    const plates = live ? this.plates.map((plate) => ({ plate, was: sizeOf(plate) })) : [];
    const isNew = (field: string) => this.text(field) !== this.shown.get(field);

    paint(this, readColours(this.colours()));
    this.style.setProperty('--font', this.data.font ? `'${this.data.font.family.replaceAll(/['\\]/g, '')}'` : '');
    for (const stand of this.all('.stand')) place(stand, this.data.placement);
    this.arrange();
    for (const element of this.all('[data-field]')) this.write(element, live && isNew(element.dataset.field!));
    if (this.onAir) this.run(isNew);

    for (const { plate, was } of plates) {
      resize(plate, was);
      if (live && Object.keys(this.data).some(isNew)) announce(plate);
    }
    for (const field of Object.keys(this.data)) this.shown.set(field, this.text(field));
  }

  private write(element: HTMLElement, live: boolean) {
    const text = this.text(element.dataset.field!);
    const old = live && !element.hidden ? (element.cloneNode(true) as HTMLElement) : undefined;
    element.hidden = !text;
    if (text) fitText(element, text);
    if (!old) return;
    old.removeAttribute('data-field');
    replace(element, old);
  }

  /** The News graphics prefer the rundown's palette. */
  protected colours(): unknown {
    return this.data.colors;
  }
}

async function ended(moves: Animation[]) {
  await Promise.allSettled(moves.map((move) => move.finished));
}
