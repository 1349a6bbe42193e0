import { Background } from '../../graphics/Background.ts';
import { discard, endless } from '../../graphics/endless.ts';
import { tone } from '../../graphics/tones.ts';
import styles from './graphic.css?inline';
import manifest from './TextStripes.ograf.json';

/** The one in the middle is read on any screen. */
const STRIPES = [
  { ground: tone(0.42), text: tone(1) },
  { ground: tone(0.12), text: tone(0.56) },
  { ground: tone(0.72), text: 'var(--on-primary)' },
  { ground: tone(0.2), text: tone(0.7) },
  { ground: tone(0), text: tone(0.4) },
];

/** The name of the programme, huge, in lines that pass each other. */
export default class TextStripes extends Background {
  constructor() {
    const stripes = STRIPES.map(
      ({ ground, text }) => `<div class="stripe" data-run="f0" style="background: ${ground}; color: ${text}"></div>`,
    );
    super(manifest, stripes.join(''), styles);
  }

  protected override run(isNew: (field: string) => boolean) {
    if (!isNew('f0')) return;
    for (const [i, stripe] of this.all('.stripe').entries()) {
      const old = stripe.firstElementChild;
      const now = stripe.appendChild(document.createElement('div'));
      pass(now, this.text('f0'), i);
      if (old) roll(old, now, i * 60);
    }
  }
}

/** Odd lines go to the left, even ones to the right, each at its own speed. */
function pass(stripe: HTMLElement, text: string, i: number) {
  stripe.innerHTML = '<span class="line upright"><i></i><bdi></bdi></span>';
  const line = stripe.firstElementChild as HTMLElement;
  line.querySelector('bdi')!.textContent = text;
  const width = line.offsetWidth;
  const times = Math.ceil(1920 / width) + 1;
  line.innerHTML = line.innerHTML.repeat(times);
  const way = ['0', `${-100 / times}%`];
  endless(line, { translate: i % 2 ? way : way.reverse() }, width * (24 + 3 * i), i * 9000);
}

/** A new name comes up from below. */
function roll(old: Element, now: Element, delay: number) {
  const options = { duration: 700, delay, easing: 'cubic-bezier(.5,0,.1,1)' };
  now.animate([{ translate: '0 100%' }, { translate: '0' }], { ...options, fill: 'backwards' });
  old.animate([{ translate: '0' }, { translate: '0 -100%' }], { ...options, fill: 'forwards' }).onfinish = () =>
    discard(old);
}
