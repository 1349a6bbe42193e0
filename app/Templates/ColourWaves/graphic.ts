import { Background, drawing } from '../../graphics/Background.ts';
import { endless } from '../../graphics/endless.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './ColourWaves.ograf.json';

/** Breadth and colour, in the order in which they leave. */
const WAVES = [
  [30, 'var(--text)'],
  [340, 'var(--primary)'],
  [230, tone(0.66)],
  [170, tone(0.34)],
  [350, tone(0)],
  [60, 'var(--accent)'],
  [300, 'var(--primary)'],
  [190, tone(0.5)],
  [300, tone(0)],
  [50, 'var(--muted)'],
  [250, tone(0.7)],
  [290, tone(0.22)],
] as const;
/** So far that each wave has left the frame when it starts again. */
const REACH = WAVES.reduce((sum, [breadth]) => sum + breadth, 0);
/** Pixels a second. */
const SPEED = 32;

/** Broad waves leave the corner in all five colours. */
export default class ColourWaves extends Background {
  constructor() {
    super(manifest, drawing(WAVES.map(([, colour]) => `<circle fill="none" stroke="${colour}"/>`)));
  }

  protected override setOff() {
    let ahead = REACH;
    for (const [i, wave] of this.all('circle').entries()) {
      const breadth = WAVES[i]![0];
      const frames = [
        { r: '0', strokeWidth: 0 },
        // A little broader, so that nothing shines through between two waves.
        { r: `${breadth / 2}px`, strokeWidth: breadth + 1, offset: breadth / REACH },
        { r: `${REACH - breadth / 2}px`, strokeWidth: breadth + 1 },
      ];
      endless(wave, frames, (REACH / SPEED) * 1000, (ahead / SPEED) * 1000);
      ahead -= breadth;
    }
  }
}
