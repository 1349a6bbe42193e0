import { inOrder } from '../../../shared/inOrder.ts';
import { note, say } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { desk, type Step } from '../desk.ts';

export function remember(step: Step): void {
  desk.set({ steps: [...desk.get().steps, step] });
  say(null);
  if (step.text) note(step.text, wayBack(step, 'Undo'));
}

const wayBack = (step: Step, label: string) => ({ label, run: () => road(() => takeBack((each) => each === step)) });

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
  const says = await last?.takeBack();
  if (!says || desk.get().turn !== turn) return;
  const left = desk.get().steps.filter((step) => step !== last);
  const before = left.at(-1);
  desk.set({ steps: left });
  note(says, before?.text ? wayBack(before, `Undo “${before.text}”`) : undefined);
}
