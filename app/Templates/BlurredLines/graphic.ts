import { Background } from '../../graphics/Background.ts';
import { drift } from '../../graphics/swing.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './BlurredLines.ograf.json';
import styles from './graphic.css?inline';

const RIB = 64;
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

/** The sun behind ribbed glass: each rib is a lens that shows a wide part of the picture, narrow and turned over. */
export default class BlurredLines extends Background {
  constructor() {
    super(manifest, Array.from({ length: 1920 / RIB }, (_, i) => rib(i * RIB)).join(''), styles);
  }

  protected override setOff() {
    for (const sun of this.all('.sun')) drift(sun, [330, 1590, 97_000, 0.12], [300, 780, 71_000, 0.3]);
  }
}

function rib(x: number): string {
  const lens = `left: ${-x}px; transform-origin: ${x + RIB / 2}px 0`;
  return `<div class="rib" style="left: ${x}px"><div class="lens" style="${lens}"><div class="sun">${SUN}</div></div></div>`;
}

function disc(r: number, colour: string): string {
  return `<i style="left: ${-r}px; top: ${-r}px; width: ${2 * r}px; height: ${2 * r}px; background: ${colour}"></i>`;
}
