import { inOrder } from '../../../shared/inOrder.ts';
import { note, say } from '../../../shared/notices.ts';
import { desk, type Step } from '../desk.ts';

export const remember = (step: Step) => offer([...desk.get().steps, step]);

/** The last step can be taken back, then the one before it. */
function offer(steps: readonly Step[]): void {
  const last = steps.at(-1);
  const text = last?.text;
  desk.set({ steps });
  say(null);
  if (text) note(text, { label: 'Undo', run: () => road(() => takeBack(last)) });
}

const underWay = new Set<Promise<unknown>>();

/** Does what ends in a step. Whoever takes back meanwhile waits for it, or he would take back the one before. */
export async function stepping<Result>(work: () => Promise<Result>): Promise<Result> {
  const step = work();
  underWay.add(step);
  try {
    return await step;
  } finally {
    underWay.delete(step);
  }
}

const road = inOrder();
export const undo = () => road(() => takeBack());

async function takeBack(chosen?: Step): Promise<void> {
  await Promise.allSettled(underWay);
  const { steps, turn } = desk.get();
  const last = steps.findLast((step) => (chosen ? step === chosen : !step.isPast?.()));
  if (!last || !(await last.takeBack()) || desk.get().turn !== turn) return;
  offer(desk.get().steps.filter((step) => step !== last));
}
