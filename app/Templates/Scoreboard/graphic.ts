/*
 * Adds to Board the plate that a goal gets: new score, word, team and scorer. celebrate notes
 * which score field rose, and calmDown uses that note to bring the same number in on the board.
 */
import { LAND } from '../../graphics/motion.ts';
import { Board } from './Board.ts';
import styles from './graphic.css?inline';

/** A goal is larger than the board: it takes it over, and leaves the new score behind. */
export default class Scoreboard extends Board {
  private scored = 'f1';

  constructor() {
    super(
      styles,
      `<div class="key"><b class="move" data-scored="score" data-fit="260"></b><i class="spark"></i></div>
      <span class="word move" data-field="f9" data-fit="520"></span>
      <div>
        <div class="scoring move" data-scored="team" data-fit="560"></div>
        <div class="scorer move" data-field="f8" data-fit="560"></div>
      </div>`,
    );
  }

  protected override celebrate(team: string, score: string) {
    super.celebrate(team, score);
    // Either f1 or f3, kept because calmDown gets no arguments.
    this.scored = score;
  }

  protected override calmDown() {
    super.calmDown();
    // The backwards fill keeps the number invisible during the 320 ms of delay; without it the
    // score would show, vanish and then arrive.
    const arrival = { duration: 600, delay: 320, easing: LAND, fill: 'backwards' } as const;
    this.find(`.board [data-field=${this.scored}]`).animate([{ opacity: 0, translate: '0 .3em', offset: 0 }], arrival);
  }
}
