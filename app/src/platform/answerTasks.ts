/*
 * Answers each order from the main thread with one report under the same id, so orders may overlap
 * and finish in another order.
 */
import { parentPort } from 'node:worker_threads';
import { messageOf, ServiceError } from '../utils/errors.ts';
import type { Order, Report, Tasks } from './TaskThread.ts';

/** Does what a `TaskThread` asks of this thread. */
export function answerTasks(tasks: Tasks<string>): void {
  parentPort!.on('message', async (order: Order) => parentPort!.postMessage(await reportOf(tasks, order)));
}

async function reportOf(tasks: Tasks<string>, { id, task, input }: Order): Promise<Report> {
  try {
    return { id, result: await tasks[task]!(...input) };
  } catch (error) {
    // Only a `ServiceError` carries its status code across; other failures travel as a message.
    const statusCode = error instanceof ServiceError ? error.statusCode : undefined;
    return { id, error: messageOf(error), statusCode };
  }
}
