import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './ValueScale.ograf.json';

const SLIDE = { duration: 1000, easing: 'cubic-bezier(.5,0,.1,1)', fill: 'backwards' } as const;
/** As people write them where the computer stands. */
const numbers = new Intl.NumberFormat(navigator.language, { maximumFractionDigits: 6 });

/** The plate is the scale: its key slides to the value, and a mark stays at the last one. */
export default class ValueScale extends Graphic {
  /** Where on the scale the value is, from 0 to 1. */
  private standsAt = 0;

  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <span class="title move" data-field="f0" data-fit="720"></span>
          <span class="note move" data-field="f5" data-fit="320"></span>
          <div class="scale">
            <span class="highest move" data-field="f4" data-fit="300"></span>
            <div class="key"><b class="move" data-field="f1" data-fit="520"></b><i class="spark"></i></div>
            <i class="last"></i>
          </div>
          <i class="spark"></i>
        </div>
      </div>`,
    );
  }

  /** Values are shown with their unit. */
  protected override text(field: string): string {
    const text = super.text(field);
    if (!['f1', 'f4'].includes(field) || !text) return text;
    return [numbers.format(Number(text)), super.text('f2')].filter(Boolean).join('\u202f');
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    if (!['f1', 'f3', 'f4'].some(isNew)) return;
    const number = (field: string) => Number(super.text(field));
    const before = this.standsAt;
    this.standsAt = Math.min(1, Math.max(0, (number('f1') - number('f3')) / (number('f4') - number('f3')))) || 0;
    this.slide('.key', this.standsAt, live);
    this.slide('.last', live ? before : this.standsAt, live);
    this.makeRoom(live);
  }

  protected override enter(): Animation[] {
    const ways = ['.key', '.last'].map((it) =>
      this.find(it).animate([{ left: 0, offset: 0 }], { ...SLIDE, delay: 500 }),
    );
    return [...super.enter(), ...ways];
  }

  private slide(selector: string, part: number, live: boolean) {
    const element = this.find(selector);
    const { left } = getComputedStyle(element);
    element.style.left = `${part * (this.find('.scale').clientWidth - this.find('.key').offsetWidth)}px`;
    if (live) element.animate([{ left, offset: 0 }], SLIDE);
  }

  /** The key would cut off the highest value when it comes near. */
  private makeRoom(live: boolean) {
    const [key, highest] = [this.find('.key'), this.find('.highest')];
    const { opacity } = getComputedStyle(highest);
    const isFree = Number.parseFloat(key.style.left) + key.offsetWidth < highest.offsetLeft;
    highest.style.opacity = isFree ? '1' : '0';
    if (live) highest.animate([{ opacity, offset: 0 }], 400);
  }
}
