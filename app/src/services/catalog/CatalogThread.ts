/*
 * Runs catalog tasks on a worker thread and hands each result back as a promise. `ask` files the
 * promise's two functions under a new number and posts the order; the report with that number
 * finds them again in `settle`. When the thread exits, whatever is still open is rejected, and the
 * next question starts another thread.
 */
import type { Worker } from 'node:worker_threads';
import { startThread } from '../../platform/startThread.ts';
import { refusal } from '../../utils/errors.ts';
import type { CatalogTasks } from './tasks.ts';

export interface Order {
  id: number;
  task: keyof CatalogTasks;
  input: unknown[];
}
export type Report = { id: number } & ({ result: unknown } | { error: string; statusCode: number | undefined });

interface Asked {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const SCRIPT = new URL('./catalog-worker.ts', import.meta.url);

/** The thread that has the catalog, with a connection to the database of its own. It starts with the first question. */
export class CatalogThread {
  private worker: Worker | undefined;
  private readonly asked = new Map<number, Asked>();
  private lastId = 0;

  constructor(private readonly databasePath: string) {}

  ask<Name extends keyof CatalogTasks>(
    task: Name,
    ...input: Parameters<CatalogTasks[Name]>
  ): Promise<Awaited<ReturnType<CatalogTasks[Name]>>> {
    this.worker ??= this.start();
    // Undoes the `unref` of `settle`, so the process stays alive until the answer is there.
    this.worker.ref();
    this.lastId += 1;
    const order: Order = { id: this.lastId, task, input };
    // The executor runs at once, so the entry is in the map before the order is posted.
    const answer = new Promise<unknown>((resolve, reject) => this.asked.set(order.id, { resolve, reject }));
    this.worker.postMessage(order);
    return answer as Promise<Awaited<ReturnType<CatalogTasks[Name]>>>;
  }

  async close(): Promise<void> {
    await this.worker?.terminate();
  }

  private start(): Worker {
    const worker = startThread(SCRIPT, this.databasePath);
    worker.on('message', (report: Report) => this.settle(report));
    // Holds for a thread that is ended by `close`; an `error` comes before `exit` and replaces it.
    let failure = new Error('The media catalog was closed');
    worker.on('error', (error) => {
      console.error('[MediaCatalogService] The catalog failed and starts anew:', error);
      failure = error;
    });
    worker.on('exit', () => {
      this.worker = undefined;
      for (const { reject } of this.asked.values()) reject(failure);
      this.asked.clear();
    });
    return worker;
  }

  /** Nobody is kept from ending by a thread that has nothing to do. */
  private settle(report: Report): void {
    const asked = this.asked.get(report.id);
    // Deleted before the size is looked at, or the last answer would leave the thread holding the
    // process.
    this.asked.delete(report.id);
    if (this.asked.size === 0) this.worker?.unref();
    // The key decides and not the value, so a task may also succeed with `undefined`.
    if ('result' in report) asked?.resolve(report.result);
    else asked?.reject(report.statusCode ? refusal(report.error, report.statusCode) : new Error(report.error));
  }
}
