import { quoted } from '../shared/fontNames.ts';
import { setAt } from '../shared/formerValues.ts';
import { readColours } from '../shared/graphicColours.ts';
import type {
  ActionOptions,
  ActionResult,
  Aired,
  GraphicData,
  LoadOptions,
  OgrafGraphic,
} from '../shared/graphicPage.ts';
import { paint } from './contrast.ts';
import { startAtOnce } from './digits.ts';
import { directionOf } from './direction.ts';
import { empty } from './endless.ts';
import family from './family.css?inline';
import { fitText } from './fitText.ts';
import { loadFonts } from './fonts.ts';
import { inTime } from './inTime.ts';
import { showLogo } from './logo.ts';
import {
  announce,
  changeLayout,
  comeBack,
  enter,
  glide,
  leave,
  leaveBehind,
  replace,
  type Standpoints,
  takeLayout,
  takeOver,
} from './motion.ts';
import { place } from './placement.ts';

/**
 * A field's default goes on air as it is: what only shows what to write is an example beside an empty default, and the
 * schema requires the fields without which there is nothing to see. `$ref` names a field that several graphics have.
 */
export interface Manifest {
  schema: {
    properties: Record<string, { type?: string; default?: unknown; $ref?: string }>;
    /** How wide the station's logo may be, where the graphic shows it: those who send it further read this too. */
    v_logo_width?: number;
  };
}

/**
 * What the whole family shares. A graphic brings its manifest, its style and its markup, in which
 * - `.stand` is what the placement moves,
 * - `.plate` comes and goes, `.spark` goes ahead of it, `.move` is a text that it carries,
 * - `data-field` names the field whose text an element shows, within the room of `data-fit`,
 * - `data-run` holds what moves as long as the graphic is on air,
 * - `img.logo` shows the station's logo,
 * - `.upright` is anything else that mustn't be mirrored when the texts are Arabic or Hebrew.
 */
export abstract class Graphic extends HTMLElement implements OgrafGraphic {
  protected data: GraphicData;
  private readonly defaults: GraphicData;
  private readonly scene = this.attachShadow({ mode: 'open' });
  private readonly fields: string[];
  private readonly logoWidth: number;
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
    const fields = Object.entries(manifest.schema.properties);
    this.defaults = Object.fromEntries(fields.map(([name, field]) => [name, field.default]));
    this.data = this.defaults;
    this.logoWidth = manifest.schema.v_logo_width ?? 0;
    this.fields = fields.filter(([, field]) => field.type === 'string').map(([name]) => name);
  }

  async load(options: LoadOptions = {}): Promise<ActionResult> {
    const styles = `${family}${this.styles}.logo { max-width: ${this.logoWidth}px }`;
    this.scene.innerHTML = `<style>${styles}</style><div class="stage">${this.markup}</div>`;
    return this.updateAction({ data: options.data ?? {} });
  }

  async dispose(): Promise<ActionResult> {
    this.turn++;
    this.hide();
    this.scene.replaceChildren();
    return { statusCode: 200 };
  }

  async updateAction({ data, skipAnimation }: ActionOptions & { data: GraphicData }): Promise<ActionResult> {
    this.data = { ...this.defaults, ...data };
    this.ready = inTime(this.fetch(), () => this.show(false)).then(() => this.show(this.onAir && !skipAnimation));
    await this.ready;
    return { statusCode: 200 };
  }

  /** There is one step: the next one is the end. */
  async playAction({ skipAnimation }: ActionOptions = {}): Promise<ActionResult> {
    if (this.onAir) return this.stopAction({ skipAnimation });
    const turn = ++this.turn;
    await this.ready;
    if (turn !== this.turn) return { statusCode: 200, currentStep: 0 };
    this.begin(skipAnimation);
    await ended(this.moves);
    return { statusCode: 200, currentStep: turn === this.turn ? 1 : 0 };
  }

  async stopAction({ skipAnimation }: ActionOptions = {}): Promise<ActionResult> {
    const turn = ++this.turn;
    if (this.onAir) {
      this.onAir = false;
      const from = takeOver(this.moves);
      this.moves = skipAnimation ? [] : this.leave(from);
    }
    await ended(this.moves);
    if (turn === this.turn) this.hide();
    return { statusCode: 200 };
  }

  async customAction(_options?: { id: string; payload?: unknown }): Promise<ActionResult> {
    return { statusCode: 200 };
  }

  aired(): Aired {
    return { airedFor: 0, formerValues: {} };
  }

  /** Seconds that the field's text has been on air, also on pages that were loaded before this one. */
  protected ageOf(field: string): number {
    const { airedFor, formerValues } = this.aired();
    return (airedFor - setAt(formerValues, field)) / 1000;
  }

  /** The field's text as it is to be shown. */
  protected text(field: string): string {
    const value = this.data[field];
    return value === undefined || value === null ? '' : String(value).trim();
  }

  /** The time zone that a field names; else the studio's, or this computer's. */
  protected zone(field = ''): string {
    return this.text(field) || this.text('studioTimeZone');
  }

  protected find<T extends HTMLElement = HTMLElement>(selector: string): T {
    return this.scene.querySelector<T>(selector)!;
  }

  protected all(selector: string): HTMLElement[] {
    return [...this.scene.querySelectorAll<HTMLElement>(selector)];
  }

  protected get colours() {
    return readColours(this.data.colors);
  }

  /** Starts what runs on air (`data-run`), or changes it before everybody's eyes (`live`), given which fields are new. */
  protected run(_isNew: (field: string) => boolean, _live: boolean) {}

  protected enter(): Animation[] {
    return this.plates.flatMap(enter);
  }

  protected leave(from: Standpoints): Animation[] {
    return this.plates.flatMap((plate) => leave(plate, from));
  }

  /** The graphic runs the way of its first field that has letters; figures alone don't turn it. */
  private get shouldMirror(): boolean {
    const leading = this.fields.map((field) => this.text(field)).find((text) => /\p{L}/u.test(text));
    return leading ? directionOf(leading) === 'rtl' : this.hasAttribute('mirrored');
  }

  private get plates() {
    return this.all('.plate');
  }

  private begin(skipAnimation?: boolean) {
    this.onAir = true;
    if (this.hasAttribute('on-air')) {
      this.moves = comeBack(takeOver(this.moves));
      return;
    }
    this.runOnAir(() => true, false);
    this.setAttribute('on-air', '');
    this.moves = skipAnimation ? [] : this.enter();
  }

  private runOnAir(isNew: (field: string) => boolean, live: boolean) {
    this.run(isNew, live);
    // A video export has a time of its own.
    if (this.aired().airedFor) this.all('.digits').forEach(startAtOnce);
  }

  private hide() {
    this.onAir = false;
    this.removeAttribute('on-air');
    for (const element of this.all('[data-run]')) empty(element);
    for (const animation of this.scene.getAnimations()) animation.cancel();
    this.moves = [];
  }

  private async fetch() {
    const logo = this.scene.querySelector<HTMLImageElement>('img.logo');
    await Promise.all([
      loadFonts(Object.values(this.data).join(''), this.data.font),
      logo && showLogo(logo, this.data, this.colours.ground),
    ]);
  }

  /** Shows the data as it is now; on air, what is new takes the place of the old before everybody's eyes. */
  private async show(live: boolean) {
    if (!this.scene.firstChild) return;
    const mirrored = this.shouldMirror;
    if (live && mirrored !== this.hasAttribute('mirrored')) {
      await this.turnRound();
      return;
    }
    const isNew = (field: string) => this.text(field) !== this.shown.get(field);
    const before = live && takeLayout(this.plates);
    const lines = this.all('[data-field]');
    const changed = live ? lines.filter((line) => isNew(line.dataset.field!)) : [];
    const old = changed.map(leaveBehind);

    this.toggleAttribute('mirrored', mirrored);
    paint(this, this.colours);
    this.style.setProperty('--font', this.data.font ? quoted(this.data.font.family) : null);
    const stands = this.all('.stand');
    const put = () => {
      for (const stand of stands) place(stand, this.data.placement);
    };
    if (live) glide(stands, put);
    else put();
    for (const line of lines) this.write(line);
    changed.forEach((line, i) => {
      replace(line, old[i]!);
    });
    if (this.onAir) this.runOnAir(isNew, live);

    if (before) {
      changeLayout(before);
      for (const plate of this.plates) if (fieldsOf(plate).some(isNew)) announce(plate);
    }
    for (const field of Object.keys(this.data)) this.shown.set(field, this.text(field));
  }

  /** A new text that is read the other way: the graphic goes out as it is and comes back mirrored. */
  private async turnRound() {
    const leaving = this.leave(takeOver(this.moves));
    this.moves = leaving;
    await ended(leaving);
    if (this.moves !== leaving) return;
    this.hide();
    await this.show(false);
    this.begin();
  }

  private write(line: HTMLElement) {
    const text = this.text(line.dataset.field!);
    line.hidden = !text;
    if (text) fitText(line, text);
  }
}

function fieldsOf(plate: HTMLElement): string[] {
  const shown = [...plate.querySelectorAll<HTMLElement>('[data-field], [data-run]')];
  return shown.map((element) => element.dataset.field ?? element.dataset.run!);
}

async function ended(moves: Animation[]) {
  await Promise.allSettled(moves.map((move) => move.finished));
}
