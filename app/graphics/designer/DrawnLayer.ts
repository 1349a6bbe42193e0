import type { LayerStyle } from '../../shared/designer/layerStyle.ts';
import { isCutShort, type TimedLayer } from '../../shared/designer/plates.ts';
import type { Scene } from '../../shared/designer/Scene.ts';
import type { TextRuntime } from './textUnits.ts';

/** A stretch of the timeline on its way. */
export interface Stretch {
  from: number;
  to: number;
  /** How long it takes, in milliseconds. */
  duration: number;
  /** Moves nothing; all others keep to it. */
  clock: Animation;
}

const TAGS = { rect: 'div', ellipse: 'div', text: 'div', image: 'img', template: 'iframe', video: 'video' } as const;

/**
 * A layer in the page. Whatever moves does so over the state in which it ends, so that an animation leaves nothing
 * behind, however it ends.
 */
export class DrawnLayer {
  readonly element: HTMLElement;
  /** As it was written last, without what moves over it. */
  private style: LayerStyle = {};
  private move?: Animation;
  private unitMoves: Animation[] = [];

  constructor(
    public layer: TimedLayer,
    private readonly textRuntime: TextRuntime,
  ) {
    this.element = document.createElement(TAGS[layer.type]);
    this.element.className = `layer ${layer.type}`;
    if (layer.type === 'text') this.element.append(Object.assign(document.createElement('span'), { dir: 'auto' }));
  }

  draw(scene: Scene, time: number, isMoving = false): void {
    const before = this.style;
    this.style = scene.styleAt(this.layer, time, isMoving);
    for (const [name, value] of Object.entries(this.style)) {
      if (before[name] !== value) Object.assign(this.element.style, { [name]: value });
    }
    if (this.layer.type === 'text') this.write(scene.textOf(this.layer), time);
  }

  /** Keeps to a stretch from wherever it is now, also with another text on the way. */
  play(scene: Scene, stretch: Stretch): void {
    this.draw(scene, stretch.to);
    if (!this.layer.visible) return;
    const frames = this.framesOf(scene, stretch);
    if (this.move) (this.move.effect as KeyframeEffect).setKeyframes(frames);
    else if (frames.length) this.move = startIn(stretch, this.element, frames);
    if (this.layer.textAnimation) this.playUnits(scene.textOf(this.layer), stretch);
  }

  halt(): void {
    for (const move of [this.move, ...this.unitMoves]) move?.cancel();
    this.move = undefined;
    this.unitMoves = [];
  }

  /** Once it is there, a text is whole again: the shadow of a piece would lie over the one before. */
  private write(text: string, time: number): void {
    const { textAnimation, dynamicBackground } = this.layer;
    this.element.classList.toggle('cut', isCutShort(dynamicBackground));
    const progress = textAnimation ? this.textRuntime.progressAt(this.layer, time) : 100;
    if (textAnimation && progress < 100) this.textRuntime.apply(this.line, text, textAnimation, progress);
    else if (this.line.textContent !== text || this.line.firstElementChild) this.line.textContent = text;
  }

  private playUnits(text: string, stretch: Stretch): void {
    const { layer, textRuntime, line } = this;
    const setting = layer.textAnimation!;
    for (const move of this.unitMoves) move.cancel();
    textRuntime.apply(line, text, setting, textRuntime.progressAt(layer, stretch.to));
    this.unitMoves = textRuntime.units(line, setting).flatMap((unit) => {
      const frames = textRuntime.rangeFrames(layer, unit, stretch.from, stretch.to);
      return frames.length ? [startIn(stretch, unit.element, frames)] : [];
    });
  }

  private get line(): HTMLElement {
    return this.element.firstElementChild as HTMLElement;
  }

  /** Only of what differs from the state in which it ends. */
  private framesOf(scene: Scene, { from, to }: Stretch): Keyframe[] {
    const times = scene.changesOf(this.layer, from, to);
    const looks = times.map((time) => scene.styleAt(this.layer, time, true));
    const moving = Object.keys(this.style).filter((name) => looks.some((look) => look[name] !== this.style[name]));
    return looks.map((look, i) => ({
      offset: (times[i]! - from) / Math.max(1, to - from),
      ...Object.fromEntries(moving.map((name) => [name, look[name]])),
    }));
  }
}

function startIn({ duration, clock }: Stretch, element: HTMLElement, frames: Keyframe[]): Animation {
  const move = element.animate(frames, duration);
  if (clock.startTime !== null) move.startTime = clock.startTime;
  return move;
}
