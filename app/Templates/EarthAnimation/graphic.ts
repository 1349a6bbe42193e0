import { Background, drawing } from '../../graphics/Background.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './Earth Animation.ograf.json';
import { landAt, RADIUS, X, Y } from './globe.ts';

const ROUND = 60_000;

const disc = (r: number) => `M${X - r} ${Y}a${r} ${r} 0 0 1 ${2 * r} 0a${r} ${r} 0 0 1-${2 * r} 0z`;
/** The side that is turned away from the sun. */
const NIGHT = 'M1307 135A450 450 0 0 1 913 945A450 190 -64 0 0 1307 135z';
const SUN = 'M0 0H300A300 300 0 0 1 0 300z';
const shape = (colour: string, d: string, name = '') => `<path class="${name}" fill="${colour}" d="${d}"/>`;

/** The earth turns in the light of the sun: `landAt` says how on air, and for every picture of a video. */
export default class Earth extends Background {
  /** A whole turn, after which the video begins anew. It may have any number of pictures a second. */
  readonly exportInfo = { fps: 0, seconds: ROUND / 1000 };
  private readonly paper = document.createElement('canvas');

  constructor() {
    const shapes = [
      shape(tone(0), 'M0 0H1920V1080H0z'),
      shape(tone(0.07), disc(RADIUS + 230)),
      shape(tone(0.15), disc(RADIUS + 100)),
      shape('var(--primary)', disc(RADIUS)),
      shape('var(--on-primary)', landAt(0), 'land'),
      shape('#0003', NIGHT),
      shape('var(--accent)', SUN),
    ];
    super(manifest, drawing(shapes));
  }

  protected override setOff() {
    endless(this.find('.land'), { d: moments(36, (time) => `path("${landAt(time)}")`) }, ROUND);
  }

  async prepare(): Promise<void> {
    Object.assign(this.paper, { width: 1920, height: 1080 });
  }

  /** What is on air so many seconds after the graphic was played, as the data URL of a picture. */
  renderFrame(seconds: number): string {
    const ink = this.paper.getContext('2d')!;
    for (const shape of this.all('path')) {
      const d = shape.matches('.land') ? landAt((seconds * 1000) / ROUND) : shape.getAttribute('d')!;
      ink.fillStyle = getComputedStyle(shape).fill;
      ink.fill(new Path2D(d));
    }
    return this.paper.toDataURL();
  }
}
