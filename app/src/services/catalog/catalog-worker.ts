import { parentPort, workerData } from 'node:worker_threads';
import { openSecondConnection } from '../../database/openSecondConnection.ts';
import { messageOf, ServiceError } from '../../utils/errors.ts';
import type { Order, Report } from './CatalogThread.ts';
import { catalogTasks } from './tasks.ts';

const tasks = catalogTasks(openSecondConnection(workerData));

parentPort!.on('message', async (order: Order) => parentPort!.postMessage(await reportOf(order)));

async function reportOf({ id, task, input }: Order): Promise<Report> {
  try {
    return { id, result: await (tasks[task] as (...input: unknown[]) => unknown)(...input) };
  } catch (error) {
    const statusCode = error instanceof ServiceError ? error.statusCode : undefined;
    return { id, error: messageOf(error), statusCode };
  }
}
