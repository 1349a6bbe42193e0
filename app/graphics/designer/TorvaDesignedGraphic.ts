import { type DesignerDocument, totalOf } from '../../shared/designer/document.ts';
import type { ActionOptions, ActionResult, GraphicData, LoadOptions, OgrafGraphic } from '../../shared/graphicPage.ts';
import { ReadableChanges, waitForLetters } from '../readableChanges.ts';
import { Picture } from './Picture.ts';
import type { TextRuntime } from './textUnits.ts';

// Whoever writes the module of a designed graphic puts these in front.
declare const DOCUMENT: DesignerDocument;
declare const TEXT_ANIMATION: TextRuntime;
declare const FONT_SERVICE: string;

/** How shortly before its end an intro counts as over. */
const NEARLY_MS = 20;

/** Plays what somebody drew in the designer. */
export default class TorvaDesignedGraphic extends HTMLElement implements OgrafGraphic {
  readonly waitsForLetters = true;
  private data = initialData(DOCUMENT);
  private readonly picture = new Picture(this.attachShadow({ mode: 'open' }), TEXT_ANIMATION, FONT_SERVICE);
  /** Counts plays, stops and disposals: only the newest may finish its work. */
  private turn = 0;
  /** Settles when the graphic is gone, from the stop that took it out until it is played again. */
  private gone?: Promise<unknown>;
  private isSeen = false;
  private readonly changes = new ReadableChanges();

  async load({ data }: LoadOptions = {}): Promise<ActionResult> {
    this.data = { ...this.data, ...data };
    this.turn++;
    this.gone = undefined;
    this.isSeen = false;
    this.picture.show(DOCUMENT, this.data);
    this.picture.goTo(0);
    await waitForLetters(this.picture.complete());
    return { statusCode: 200 };
  }

  async dispose(_options?: object): Promise<ActionResult> {
    this.turn++;
    this.picture.clear();
    return { statusCode: 200 };
  }

  /** Answers when the graphic is in; what moves in the hold goes on. */
  async playAction({ skipAnimation }: ActionOptions = {}): Promise<ActionResult> {
    const turn = ++this.turn;
    const { start, hold } = DOCUMENT.durations;
    this.gone = undefined;
    this.isSeen = true;
    if (this.picture.scene) this.picture.leaveFrom();
    else this.picture.show(DOCUMENT, this.data);
    if (skipAnimation || !start) this.picture.goTo(start);
    else await this.picture.play(0, start, start);
    if (turn !== this.turn) return { statusCode: 200, currentStep: 0 };
    if (!skipAnimation && this.picture.scene!.changesWithin(start, start + hold)) {
      void this.picture.play(start, start + hold, hold);
    }
    return { statusCode: 200, currentStep: 1 };
  }

  /** Told again, it goes on leaving, and stays away. */
  async stopAction({ skipAnimation }: ActionOptions = {}): Promise<ActionResult> {
    if (!this.gone || skipAnimation) {
      this.turn++;
      this.gone = this.leave(skipAnimation);
    }
    const { gone } = this;
    await gone;
    if (this.gone === gone) this.isSeen = false;
    return { statusCode: 200 };
  }

  async updateAction(options: ActionOptions & { data?: GraphicData } = {}): Promise<ActionResult> {
    const data = { ...this.data, ...options.data };
    this.data = data;
    if (!this.picture.scene) return { statusCode: 200 };
    if (this.isSeen && !options.skipAnimation) {
      const isNewest = () => data === this.data && this.picture.scene;
      await this.changes.show(this.picture.lettersFor(data), () => isNewest() && this.picture.write(data, true));
    } else {
      this.picture.write(data);
      await waitForLetters(this.picture.complete());
    }
    return { statusCode: 200 };
  }

  async customAction(_options?: object): Promise<ActionResult> {
    return { statusCode: 200 };
  }

  /** From the hold by the outro alone, which begins with what is seen; out of the intro by way of all that was to come. */
  private async leave(skipAnimation?: boolean): Promise<void> {
    if (!this.picture.scene) return;
    const { start, hold, end } = DOCUMENT.durations;
    const total = totalOf(DOCUMENT.durations);
    const { time } = this.picture;
    const isComing = time < start - NEARLY_MS;
    if (!isComing && this.picture.scene.changesWithin(time, start + hold)) this.picture.leaveFrom(time);
    if (skipAnimation || !end) this.picture.goTo(total);
    else await this.picture.play(isComing ? time : start + hold, total, end);
  }
}

function initialData({ layers, sourcePlacement }: DesignerDocument): GraphicData {
  const fields = layers.flatMap((layer): [string, unknown][] => [
    ...(layer.editableField ? [[layer.fieldName, layer.content] as [string, unknown]] : []),
    ...layer.templateFields.map((field): [string, unknown] => [field.name, field.default]),
  ]);
  return { ...Object.fromEntries(fields), placement: { ...sourcePlacement } };
}
