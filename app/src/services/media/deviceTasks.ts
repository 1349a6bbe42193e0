import { runQueuedTask, type TaskQueues } from './taskQueues.ts';

const PACE = { concurrency: 2, gapMs: 80 };

const queues: TaskQueues = new Map();

/** Documents are asked for a few at a time, so that a device can answer other things between them. */
export const runMediaTask = <Result>({ id }: { id: number }, task: () => Promise<Result>): Promise<Result> =>
  runQueuedTask(queues, id, task, PACE);
