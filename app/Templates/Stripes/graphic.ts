import { Background } from '../../graphics/Background.ts';
import { chance } from '../../graphics/chance.ts';
import { swing } from '../../graphics/swing.ts';
import { tone } from '../../graphics/tones.ts';
import styles from './graphic.css?inline';
import manifest from './Stripes.ograf.json';

const WIDTHS = [180, 90, 270, 60, 210, 120, 330, 90, 150, 60, 360];
/** In each stripe hang three plates, the longest behind. */
const PLATES = [
  { reach: 880, colour: tone(0.26) },
  { reach: 600, colour: tone(0.52) },
  { reach: 270, colour: tone(0.88) },
];
/** Behind the top plate of this stripe one always sees the accent. */
const BRIGHT = 8;

/** An awning of unequal plates that rise and sink. */
export default class Stripes extends Background {
  constructor() {
    super(manifest, WIDTHS.map(stripe).join(''), styles);
  }

  protected override setOff() {
    for (const [i, plate] of this.all('.picture i').entries()) {
      const middle = PLATES[i % PLATES.length]!.reach + 160 * (chance(i, 1) - 0.5);
      const way = 110 + 60 * chance(i, 2);
      const round = 26_000 + 22_000 * chance(i, 3);
      swing(plate, { translate: `0 ${middle - way}px` }, { translate: `0 ${middle + way}px` }, round, chance(i, 4));
    }
  }
}

function stripe(width: number, i: number): string {
  const left = WIDTHS.slice(0, i).reduce((sum, it) => sum + it, 0);
  const shape = `left: ${left}px; width: ${width}px; border-radius: 0 0 ${width}px 0`;
  const colours = PLATES.map(({ colour }) => colour);
  if (i === BRIGHT) colours[1] = 'var(--accent)';
  return colours.map((colour) => `<i style="${shape}; background: ${colour}"></i>`).join('');
}
