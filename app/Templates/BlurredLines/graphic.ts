import { Background } from '../../graphics/Background.ts';
import { drift } from '../../graphics/swing.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './BlurredLines.ograf.json';
import styles from './graphic.css?inline';

const RIB = 64;
/** Each rib is a lens that shows a wider part of the picture: this much narrower. */
const LENS = 0.5;
/** The sun and the light around it, as discs that lie on each other. */
const SUN = [
  disc(1120, tone(0.1)),
  disc(960, tone(0.22)),
  disc(810, tone(0.35)),
  disc(670, tone(0.48)),
  disc(540, tone(0.6)),
  disc(420, tone(0.71)),
  disc(310, tone(0.81)),
  disc(140, 'var(--accent)'),
].join('');

/** The sun behind ribbed glass. */
export default class BlurredLines extends Background {
  constructor() {
    const rib = (_: unknown, i: number) =>
      `<div class="rib" style="left: ${i * RIB}px"><div class="sun">${SUN}</div></div>`;
    super(manifest, Array.from({ length: 1920 / RIB }, rib).join(''), styles);
  }

  protected override setOff() {
    for (const [i, sun] of this.all('.sun').entries()) {
      const seen = (x: number) => RIB / 2 + LENS * (x - (i + 0.5) * RIB);
      drift(sun, [seen(330), seen(1590), 97_000, 0.12], [300, 780, 71_000, 0.55]);
    }
  }
}

function disc(r: number, colour: string): string {
  const [x, y] = [LENS * r, r];
  return `<i style="left: ${-x}px; top: ${-y}px; width: ${2 * x}px; height: ${2 * y}px; background: ${colour}"></i>`;
}
