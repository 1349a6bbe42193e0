import { randomId } from '../shared/randomId.ts';
import { openPlanLine } from '../studio-planner/planTalk.ts';

const PAGE = randomId();

/** What a planner that was opened from a booking's form calls it. A new booking has no number yet. */
export const formNameOf = (id: number | undefined, turn: number) =>
  id === undefined ? `new-${PAGE}-${turn}` : `booking-${id}`;

/** A new booking has its number now: the planner of its first form finds every later one. */
export function tellNumber(turn: number, id: number): void {
  const line = openPlanLine(formNameOf(undefined, turn), () => {});
  line.tell({ say: 'booked', form: formNameOf(id, turn) });
  line.close();
}
