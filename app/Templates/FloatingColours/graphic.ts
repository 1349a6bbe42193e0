import { Background } from '../../graphics/Background.ts';
import { swing } from '../../graphics/swing.ts';
import manifest from './FloatingColours.ograf.json';
import styles from './graphic.css?inline';

/** Between which two places the corner of each sheet drifts, between which angles the sheet turns about it, and how fast. */
const SHEETS = [
  { x: [-260, -20], y: [-120, -200], angle: [-16, 18], round: 67_000, at: 0.7 },
  { x: [2140, 1960], y: [160, 330], angle: [78, 122], round: 83_000, at: 0.9 },
  { x: [480, 800], y: [1340, 1290], angle: [205, 262], round: 97_000, at: 0.45 },
] as const;

/** Three huge clear quarters that make new tones where they cross, and show the accent where all three do. */
export default class FloatingColours extends Background {
  constructor() {
    const sheets = SHEETS.map((_, i) => carried(i, '<div class="sheet"></div>'));
    // Each sheet is also a window, in which its moves are taken back: through all three one sees the accent.
    const accent = SHEETS.reduce(
      (seen, _, i) => carried(i, `<div class="sheet window">${heldBack(i, seen)}</div>`),
      '<div class="accent"></div>',
    );
    super(manifest, sheets.join('') + accent, styles);
  }

  protected override setOff() {
    for (const i of SHEETS.keys()) {
      for (const corner of this.all(`.carried${i}`)) move(corner, i, 1);
      for (const corner of this.all(`.held${i}`)) move(corner, i, -1);
    }
  }
}

const carried = (i: number, inside: string) =>
  `<div class="corner drift carried${i}"><div class="corner carried${i}">${inside}</div></div>`;
const heldBack = (i: number, inside: string) =>
  `<div class="corner held${i}"><div class="corner drift held${i}">${inside}</div></div>`;

function move(corner: HTMLElement, i: number, way: number) {
  const { x, y, angle, round, at } = SHEETS[i]!;
  const place = (end: 0 | 1) => ({ translate: `${way * x[end]}px ${way * y[end]}px` });
  const turned = (end: 0 | 1) => ({ rotate: `${way * angle[end]}deg` });
  if (corner.classList.contains('drift')) swing(corner, place(0), place(1), 0.7 * round, at);
  else swing(corner, turned(0), turned(1), round, at);
}
