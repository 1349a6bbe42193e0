import { fitText } from '../../graphics/fitText.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { comeBack, enter, exchange, leave, takeOver } from '../../graphics/motion.ts';
import styles from './board.css?inline';
import { type Clock, readClock, readOff, startClock } from './clock.ts';
import manifest from './scoreboard.ograf.json';

/** Each team's field and that of its score. */
const SIDES: [team: string, score: string][] = [
  ['f0', 'f1'],
  ['f2', 'f3'],
];

const CELEBRATION = 4600;

/**
 * Teams, score and clock, all of which change on air. A goal has a plate of its own, which is there only while it is
 * shown; its `data-scored` lines tell the team and its new score.
 */
export abstract class Board extends Graphic {
  private clock: Clock | undefined;
  private goals = [0, 0];
  private celebration?: Animation;
  private leaving: Animation[] = [];

  constructor(ownStyles: string, goal: string) {
    super(
      manifest,
      styles + ownStyles,
      `<div class="stand">
        <div class="plate board">
          <div class="key">
            <div>
              <div class="time digits move" data-run="f4"></div>
              <div class="half move" data-field="f7" data-fit="300"></div>
            </div>
            <i class="spark"></i>
          </div>
          <span class="team move" data-field="f0" data-fit="420 2 30"></span>
          <b class="move" data-field="f1" data-fit="200"></b>
          <span class="dash upright move">–</span>
          <b class="move" data-field="f3" data-fit="200"></b>
          <span class="team move" data-field="f2" data-fit="420 2 30"></span>
        </div>
        <div class="goal">${goal}</div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    if (['f4', 'f5', 'f6'].some(isNew)) this.setClock(isNew('f4') || isNew('f6'));
    matchSizes(this.all('.board .team'));
    const before = this.goals;
    this.goals = SIDES.map(([, score]) => Number.parseInt(this.text(score), 10) || 0);
    if (!live) {
      this.celebration?.cancel();
      this.find('.goal').classList.remove('plate');
      return;
    }
    const scored = SIDES.find((_, side) => this.goals[side]! > before[side]!);
    if (scored && this.text('f9')) this.celebrate(...scored);
    else if (this.isCelebrating && SIDES.some((_, side) => this.goals[side]! < before[side]!)) this.calmDown();
  }

  /** A clock that is stopped or started goes on from where it is. */
  private setClock(anew: boolean) {
    const time = this.find('.time');
    const aired = this.aired();
    const clock = readClock((field) => this.text(field), aired);
    // Where nobody tells what was on air before, only the digits know.
    if (clock && this.clock && !anew && !aired.airedFor) clock.seconds = readOff(time, this.clock);
    this.clock = clock;
    startClock(time, clock);
  }

  private get isCelebrating() {
    return this.find('.goal').classList.contains('plate');
  }

  protected celebrate(team: string, score: string) {
    const goal = this.find('.goal');
    const isShown = this.isCelebrating;
    goal.classList.add('plate');
    for (const line of this.all('[data-scored]')) {
      const write = () => fitText(line, this.text(line.dataset.scored === 'team' ? team : score));
      if (isShown) exchange(line, write);
      else write();
    }
    if (isShown) comeBack(takeOver(this.leaving));
    else enter(goal);
    this.celebration?.cancel();
    this.celebration = goal.animate([], CELEBRATION);
    this.celebration.onfinish = () => this.calmDown();
  }

  /** The goal leaves: its time is over, or it was taken back. */
  protected calmDown() {
    const goal = this.find('.goal');
    this.celebration?.cancel();
    this.leaving = leave(goal, takeOver(this.leaving));
    this.leaving[0]!.onfinish = () => {
      goal.classList.remove('plate');
      for (const move of this.leaving) move.cancel();
    };
  }
}

/** Two teams share the size that the longer name needs. */
function matchSizes(names: HTMLElement[]) {
  const smallest = (style: 'fontSize' | 'fontStretch') =>
    Math.min(...names.filter((name) => !name.hidden).map((name) => Number.parseFloat(name.style[style])));
  const [size, stretch] = [smallest('fontSize'), smallest('fontStretch')];
  for (const name of names) Object.assign(name.style, { fontSize: `${size}px`, fontStretch: `${stretch}%` });
}
