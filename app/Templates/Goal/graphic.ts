import { endless } from '../../graphics/endless.ts';
import { fitText } from '../../graphics/fitText.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import manifest from './goal.ograf.json';
import styles from './graphic.css?inline';

const BEAT = 1500;

/** A goal fills the picture: the number of it stands in the corner, and waves leave it like those of a cheering crowd. */
export default class Goal extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="plate full">
        <div class="waves" data-run="waves"></div>
        <div class="key"><b class="move" data-field="f1" data-fit="700"></b><i class="spark"></i></div>
        <div class="words">
          <div class="word move" data-field="f3" data-fit="736 2 110"></div>
          <div class="team move" data-field="f0" data-fit="736 2"></div>
          <div class="scorer move" data-field="f2" data-fit="736 2"></div>
        </div>
      </div>`,
    );
  }

  protected override run() {
    this.fitScore();
    const waves = this.find('.waves');
    if (waves.childElementCount) return;
    for (const behind of [0, 0.09, 0.25, 0.34]) {
      const wave = waves.appendChild(document.createElement('i'));
      const frames = [{ scale: 0.44, easing: 'cubic-bezier(.3,.2,.7,1)' }, { scale: 1, offset: 0.62 }, { scale: 1 }];
      endless(wave, frames, BEAT, (1 - behind) * BEAT);
    }
  }

  /** The more figures, the smaller they are: a whole score has three or more. */
  private fitScore() {
    const score = this.find('b');
    score.style.setProperty('--figures', String(this.text('f1').length));
    fitText(score, this.text('f1'));
  }
}
