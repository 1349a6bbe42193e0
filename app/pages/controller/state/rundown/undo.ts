import { inOrder } from '../../../shared/inOrder.ts';
import { note, say } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { desk, type Step } from '../desk.ts';

export const remember = (step: Step) => offer([...desk.get().steps, step]);

/** The last step can be taken back, then the one before it. */
function offer(steps: readonly Step[]): void {
  const last = steps.at(-1);
  const text = last?.text;
  desk.set({ steps });
  say(null);
  if (text) note(text, { label: 'Undo', run: () => road(() => takeBack((step) => step === last)) });
}

const underWay = new Set<Promise<unknown>>();

/** Does what ends in a step, and tells it when it began. Whoever takes back meanwhile waits for it, or he would take back the one before. */
export async function stepping<Result>(work: (at: number) => Promise<Result>): Promise<Result> {
  const step = work(steady());
  underWay.add(step);
  try {
    return await step;
  } finally {
    underWay.delete(step);
  }
}

const road = inOrder();

/** The key means what was there when it was pressed, however long the one before needs. */
export function undo(): void {
  const pressedAt = steady();
  void road(() => takeBack((step) => step.at <= pressedAt && !step.isPast?.()));
}

async function takeBack(isMeant: (step: Step) => boolean): Promise<void> {
  await Promise.allSettled(underWay);
  const { steps, turn } = desk.get();
  const last = steps.findLast(isMeant);
  if (!last || !(await last.takeBack()) || desk.get().turn !== turn) return;
  offer(desk.get().steps.filter((step) => step !== last));
}
