/*
 * Draws a graphic definition as one box of text lines in a shadow root and moves that box on and
 * off air. Values start from the fields' defaults, and updates are laid over them. Before play an
 * update draws at once; while the box is seen, drawing is handed to `ReadableChanges` together
 * with the promise for the letters. Play and stop only toggle the class `shown` and wait for the
 * resulting animations.
 */
import { SIMPLE_PLACEMENT, type SimpleGraphic } from '../../shared/designer/simpleGraphic.ts';
import { fontsFrom } from '../../shared/fontNames.ts';
import type { ActionOptions, ActionResult, GraphicData, LoadOptions, OgrafGraphic } from '../../shared/graphicPage.ts';
import { asText, recordOf } from '../../shared/looseValues.ts';
import { bringLetters } from '../fonts.ts';
import { ReadableChanges, waitForLetters } from '../readableChanges.ts';
import style from './simple.css?inline';

/**
 * Both the least time that a move is waited for and the longest animation that counts as part of
 * it; the motion itself comes from the stylesheet.
 */
const SHOWING_MS = 420;
const HIDING_MS = 320;
const FONTS = fontsFrom('Inter');

/** Shows the lines of a simple graphic in one box. */
export class SimpleElement extends HTMLElement implements OgrafGraphic {
  readonly waitsForLetters = true;
  private readonly scene = this.attachShadow({ mode: 'open' });
  private readonly box = document.createElement('div');
  /**
   * Replaced by a new object at each update, never changed in place: its identity tells which
   * update is the newest.
   */
  private data: GraphicData;
  private isSeen = false;
  private readonly changes = new ReadableChanges();

  constructor(public graphic: SimpleGraphic) {
    super();
    this.data = Object.fromEntries(graphic.fields.map((field) => [field.name, field.default]));
    this.box.className = 'box';
  }

  async load(options?: LoadOptions): Promise<ActionResult> {
    this.scene.replaceChildren(Object.assign(document.createElement('style'), { textContent: style }), this.box);
    this.isSeen = false;
    return this.updateAction(options);
  }

  async dispose(): Promise<ActionResult> {
    this.scene.replaceChildren();
    return { statusCode: 200 };
  }

  async playAction(options?: ActionOptions): Promise<ActionResult> {
    this.isSeen = true;
    await this.show(true, options?.skipAnimation ? 0 : SHOWING_MS);
    return { statusCode: 200, currentStep: 1 };
  }

  async stopAction(options?: ActionOptions): Promise<ActionResult> {
    await this.show(false, options?.skipAnimation ? 0 : HIDING_MS);
    // Read again after the wait, since a play during the hiding puts `shown` back, and the box
    // then still counts as seen.
    this.isSeen = this.box.classList.contains('shown');
    return { statusCode: 200 };
  }

  async updateAction(options?: ActionOptions & { data?: GraphicData }): Promise<ActionResult> {
    const data = { ...this.data, ...options?.data };
    this.data = data;
    const letters = bringLetters(this.graphic.fields.map(({ name }) => asText(data[name])).join(' '), FONTS);
    if (this.isSeen && !options?.skipAnimation) {
      // An update overtaken by a newer one finds another object in `this.data` and draws nothing.
      await this.changes.show(letters, () => data === this.data && this.draw());
    } else {
      this.draw();
      await waitForLetters(letters);
    }
    return { statusCode: 200 };
  }

  async customAction(): Promise<ActionResult> {
    return { statusCode: 200 };
  }

  private draw(): void {
    const { fields, layout, accentColor, backgroundColor, textColor } = this.graphic;
    this.box.replaceChildren(...fields.map(({ name }) => lineOf(this.data[name])));
    Object.assign(this.box.style, placeOf(this.data.placement ?? SIMPLE_PLACEMENT), {
      minWidth: layout === 'lower-third' ? '520px' : '360px',
      borderColor: accentColor,
      background: backgroundColor,
      color: textColor,
      fontFamily: FONTS,
    });
  }

  /** Settles when the box has arrived, which may be later than its time where a computer is busy. */
  private async show(isShown: boolean, duration: number): Promise<void> {
    getComputedStyle(this.box).opacity; // a box that was never painted would jump to its place
    this.box.style.transition = duration ? '' : 'none';
    this.box.classList.toggle('shown', isShown);
    if (!duration) return;
    // Asked for after the toggle, so that the transitions it started are included. Longer or
    // endless animations are left out, as they would hold up the answer.
    const moves = this.box.getAnimations().filter(({ effect }) => Number(effect?.getTiming().duration) <= duration);
    const arrived = moves.map(({ finished }) => finished);
    // Settled rather than all: `finished` rejects when an opposite move cancels a transition.
    await Promise.allSettled([new Promise((resolve) => setTimeout(resolve, duration)), ...arrived]);
  }
}

function lineOf(value: unknown): HTMLElement {
  const line = document.createElement('p');
  line.dir = 'auto';
  line.textContent = asText(value);
  return line;
}

/** What is neither at one side nor at the other stands in the middle. */
function placeOf(placement: unknown): Partial<CSSStyleDeclaration> {
  // With origin `bottom-right`, x 80 and y 60 this gives right 80px, bottom 60px and `auto` for
  // left and top. A distance that isn't a number counts as 0.
  const { x, y, origin } = recordOf(placement);
  const [across, down] = [`${Number(x) || 0}px`, `${Number(y) || 0}px`];
  const corner = asText(origin) || 'bottom-left';
  const [left, right] = sides(corner.endsWith('left'), corner.endsWith('right'), across);
  const [top, bottom] = sides(corner.startsWith('top'), corner.startsWith('bottom'), down);
  return { left, right, top, bottom };
}

function sides(isFirst: boolean, isLast: boolean, distance: string): [string, string] {
  if (isFirst) return [distance, 'auto'];
  // In the middle both edges are 0 and the distance is ignored.
  return isLast ? ['auto', distance] : ['0', '0'];
}
