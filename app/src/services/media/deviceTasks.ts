import type { RunMediaTask } from '../switchers/tricaster/device.ts';
import { runQueuedTask, type TaskQueues } from './taskQueues.ts';

const PACE = { concurrency: 2, gapMs: 80 };

const queues: TaskQueues = new Map();

/** Documents are asked for a few at a time, so that a device can answer other things between them. */
export const runMediaTask: RunMediaTask = ({ id }, task) => runQueuedTask(queues, id, task, PACE);
