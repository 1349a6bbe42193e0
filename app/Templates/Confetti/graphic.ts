/*
 * Builds 148 pieces and two sparks as plain elements and gives each an endless animation, with
 * keyframes worked out when run sets it off. throwUp and letFall calculate a path, and flutter
 * turns each point of it into a transform. enter and leave move only the containers, so the pieces
 * go on flying inside them.
 */
import { chance } from '../../graphics/chance.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import type { Standpoints } from '../../graphics/motion.ts';
import manifest from './confetti.ograf.json';
import styles from './graphic.css?inline';

const THROWN = 84;
const FALLING = 64;
const SIZES = [20, 28, 28, 36, 38, 58];
const COLOURS = ['accent', 'on-primary', 'accent', 'primary', 'accent', 'on-primary', 'primary'];
/** From one throw to the next, and what the sparks do in that time. */
const ROUND = 15_000;
/**
 * Offsets are shares of the whole round: full size at 190 ms, gone at 620, then nothing until the
 * next throw.
 */
const POP = [
  { scale: 0, easing: 'cubic-bezier(.2,.6,.3,1)' },
  { scale: 1, offset: 190 / ROUND, easing: 'cubic-bezier(.5,0,.3,1)' },
  { scale: 0, offset: 620 / ROUND },
  { scale: 0 },
];
/** Seconds until the air has all but stopped a thrown piece. */
const DRAG = 0.42;

/** Thrown out of both lower corners every now and then, and falling in between. Every flight is worked out beforehand. */
export default class Confetti extends Graphic {
  constructor() {
    const pieces = (count: number) => Array.from({ length: count }, (_, i) => piece(i)).join('');
    super(
      manifest,
      styles,
      `<div class="air">
        <div class="thrown">${pieces(THROWN)}</div>
        <div class="falling">${pieces(FALLING)}</div>
        <i class="spark"></i>
        <i class="spark right"></i>
      </div>`,
    );
  }

  protected override run() {
    // An update on air must not set off the flights a second time.
    if (this.hasAttribute('on-air')) return;
    for (const spark of this.all('.spark')) endless(spark, POP, ROUND);
    for (const [i, piece] of this.all('.thrown i').entries()) throwUp(piece, i);
    for (const [i, piece] of this.all('.falling i').entries()) letFall(piece, i);
  }

  protected override enter(): Animation[] {
    const rain = { duration: 1900, easing: 'cubic-bezier(.6,0,.4,1)', fill: 'backwards' } as const;
    return [this.find('.falling').animate([{ translate: '0 -1300px', offset: 0 }], rain)];
  }

  protected override leave(from: Standpoints): Animation[] {
    const air = this.find('.air');
    const drop = { duration: 1000, easing: 'cubic-bezier(.5,0,.9,.7)', fill: 'both' } as const;
    return [air.animate([{ ...from.get(air), offset: 0 }, { translate: '0 1300px' }], drop)];
  }
}

/** A spark or a small plate. */
function piece(i: number): string {
  const height = SIZES[Math.floor(chance(i, 0) * SIZES.length)]!;
  const width = chance(i, 1) < 0.3 ? height * 2.2 : height;
  const colour = COLOURS[i % COLOURS.length];
  return `<i style="width: ${width}px; height: ${height}px; border-radius: 0 0 ${height}px 0; background: var(--${colour})"></i>`;
}

function throwUp(piece: Element, i: number) {
  const angle = (38 + 44 * chance(i, 2)) * (Math.PI / 180);
  const speed = 1400 + 3100 * chance(i, 3);
  const fall = 260 + 140 * chance(i, 4);
  // Until the piece is at about 1180, below the picture. A rise of 1008 px at a fall of 300 gives
  // 0.42 + 1088 / 300, about 4 seconds. The longest takes just under 8; it has to stay below
  // ROUND, or offsets would pass 1.
  const seconds = DRAG + (80 + speed * Math.sin(angle) * DRAG) / fall;
  const flight = moments(13, (part) => {
    // Moments crowd at the start, where the piece is fastest: half of them lie in the first 27
    // percent of the time.
    const time = part ** 1.9 * seconds;
    // Approaches DRAG and never passes it, so a speed of 3000 carries a piece at most 1260 px.
    const flown = DRAG * (1 - Math.exp(-time / DRAG));
    const x = 20 + speed * Math.cos(angle) * flown;
    const y = 1100 - speed * Math.sin(angle) * flown + fall * (time - flown);
    return { offset: (time * 1000) / ROUND, transform: flutter(i, i % 2 ? 1900 - x : x, y, time + 2 * flown) };
  });
  // The last place is held until the round ends. Starting just short of a full round delays each
  // piece by 40 to 200 ms, while the spark opens.
  endless(piece, [...flight, { ...flight.at(-1), offset: 1 }], ROUND, ROUND - 40 - 160 * chance(i, 5));
}

function letFall(piece: Element, i: number) {
  const seconds = 5 + 4 * chance(i, 4);
  const x = 1960 * chance(i, 2) - 20;
  // From 80 px above the frame to 1160, so the jump back to the top is not seen.
  const flight = moments(12, (part) => ({ transform: flutter(i, x, 1240 * part - 80, part * seconds) }));
  endless(piece, flight, seconds * 1000, seconds * 1000 * chance(i, 5));
}

/** At a place, swayed by the air and tumbling. */
function flutter(i: number, x: number, y: number, time: number): string {
  const sway = (20 + 30 * chance(i, 6)) * Math.sin(time * (1.6 + chance(i, 7)) + 6 * chance(i, 8));
  // Never quite edge-on: hairlines flicker.
  const tilt = 0.6 + 0.4 * Math.cos(2 * Math.PI * (chance(i, 9) + time * (0.5 + 0.6 * chance(i, 10))));
  const turn = chance(i, 11) + 0.15 * time * (chance(i, 12) - 0.5);
  return `translate(${Math.round(x + sway)}px, ${Math.round(y)}px) rotate(${turn.toFixed(3)}turn) scale(1, ${tilt.toFixed(2)})`;
}
