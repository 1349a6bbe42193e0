import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './ValueScale.ograf.json';

const SLIDE = { duration: 1000, easing: 'cubic-bezier(.5,0,.1,1)', fill: 'backwards' } as const;
/** The number comes when its ground has. */
const WRITE = { opacity: [0, 0, 1], offset: [0, 0.6, 1] };
/** Between the number and the ends of the bar, of which one is round. */
const [EDGE, ROUND] = [28, 48];
/** As people write them where the computer stands. */
const numbers = new Intl.NumberFormat(navigator.language, { maximumFractionDigits: 6 });

/** The plate is the scale: its bar is as long as the value, and a mark stays at the last one. */
export default class ValueScale extends Graphic {
  /** Where on the scale the value is, from 0 to 1. */
  private standsAt = 0;

  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <span class="title move" data-field="f0" data-fit="720 1.5 28"></span>
          <span class="note move" data-field="f5" data-fit="320"></span>
          <div class="scale">
            <span class="highest move" data-field="f4" data-fit="300"></span>
            <div class="bar"></div>
            <b class="move" data-field="f1" data-fit="520"></b>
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
    const unit = super.text('f2');
    return [numbers.format(Number(text)), unit].filter(Boolean).join(/^[%°]/.test(unit) ? '\u202f' : '\u00a0');
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    if (!['f1', 'f3', 'f4'].some(isNew)) return;
    const number = (field: string) => Number(super.text(field));
    const whole = this.find('.scale').clientWidth;
    const before = this.standsAt;
    this.standsAt = Math.min(1, Math.max(0, (number('f1') - number('f3')) / (number('f4') - number('f3')))) || 0;
    const length = this.standsAt * whole;
    this.move('.bar', 'width', length, live);
    this.move('.last', 'left', (live ? before : this.standsAt) * whole, live);
    this.makeRoom(this.placeNumber(length, live), live);
  }

  protected override enter(): Animation[] {
    const grow = { ...SLIDE, delay: 350 };
    return [
      ...super.enter(),
      this.find('.bar').animate([{ width: 0, offset: 0 }], grow),
      this.find('.last').animate([{ left: 0, offset: 0 }], grow),
      this.find('b').animate(WRITE, { duration: 900, delay: 350, fill: 'backwards' }),
    ];
  }

  private move(selector: string, side: 'left' | 'width', to: number, live: boolean) {
    const element = this.find(selector);
    const { [side]: from } = getComputedStyle(element);
    element.style[side] = `${to}px`;
    if (live) element.animate([{ [side]: from, offset: 0 }], SLIDE);
  }

  /** At the end of the bar, or beside one that is too short for it. Gives where it ends. */
  private placeNumber(length: number, live: boolean): number {
    const number = this.find('b');
    const inside = length - number.offsetWidth - ROUND;
    number.classList.toggle('beside', inside < EDGE);
    const left = inside < EDGE ? length + EDGE : inside;
    number.style.left = `${left}px`;
    if (live) number.animate(WRITE, 900);
    return Math.max(length, left + number.offsetWidth);
  }

  /** What comes near the highest value would cut it off. */
  private makeRoom(end: number, live: boolean) {
    const highest = this.find('.highest');
    const { opacity } = getComputedStyle(highest);
    highest.style.opacity = end < highest.offsetLeft ? '1' : '0';
    if (live) highest.animate([{ opacity, offset: 0 }], 400);
  }
}
