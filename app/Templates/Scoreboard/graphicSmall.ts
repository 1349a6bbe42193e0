import { Board } from './Board.ts';
import styles from './graphicSmall.css?inline';

/** A goal floods the key, and the new score stands beside it at once. */
export default class SmallScoreboard extends Board {
  constructor() {
    super(styles, `<span class="word move" data-field="f9" data-fit="300"></span><i class="spark"></i>`);
  }
}
