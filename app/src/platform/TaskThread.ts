import type { Worker } from 'node:worker_threads';
import { refusal } from '../utils/errors.ts';
import { startThread } from './startThread.ts';

export interface Order {
  id: number;
  task: string;
  input: unknown[];
}
export type Report = { id: number } & ({ result: unknown } | { error: string; statusCode: number | undefined });

/** Input and results are copied on their way. */
// biome-ignore lint/suspicious/noExplicitAny: each task has its own input
export type Tasks<Names extends string> = Record<Names, (...input: any[]) => unknown>;

type Answer<Task extends (...input: never[]) => unknown> = Promise<Awaited<ReturnType<Task>>>;

interface Asked {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

interface Options {
  /** What its script begins with. */
  workerData?: unknown;
  /** As people read it when it fails. */
  name: string;
}

/** Bytes that share their memory with others can't go without them. */
function buffersIn(given: unknown): ArrayBuffer[] {
  const pieces = Array.isArray(given) ? given.filter((piece) => piece instanceof Uint8Array) : [];
  return pieces.filter(({ buffer, length }) => buffer.byteLength === length).map(({ buffer }) => buffer as ArrayBuffer);
}

/** A thread whose script answers with `answerTasks`. It starts with the first question. */
export class TaskThread<Known extends Tasks<keyof Known & string>> {
  private worker: Worker | undefined;
  private readonly asked = new Map<number, Asked>();
  private lastId = 0;

  constructor(
    private readonly script: URL,
    private readonly options: Options,
  ) {}

  ask<Name extends keyof Known & string>(task: Name, ...input: Parameters<Known[Name]>): Answer<Known[Name]> {
    return this.order(task, input, []);
  }

  /** The same, but lists of bytes in the input go over as they are: nothing is copied, and nothing of them stays here. */
  handOver<Name extends keyof Known & string>(task: Name, ...input: Parameters<Known[Name]>): Answer<Known[Name]> {
    return this.order(task, input, input.flatMap(buffersIn));
  }

  private order<Name extends keyof Known & string>(
    task: Name,
    input: Parameters<Known[Name]>,
    handedOver: ArrayBuffer[],
  ): Answer<Known[Name]> {
    this.worker ??= this.start();
    this.worker.ref();
    this.lastId += 1;
    const order: Order = { id: this.lastId, task, input };
    const answer = new Promise<unknown>((resolve, reject) => this.asked.set(order.id, { resolve, reject }));
    this.worker.postMessage(order, handedOver);
    return answer as Answer<Known[Name]>;
  }

  async close(): Promise<void> {
    await this.worker?.terminate();
  }

  private start(): Worker {
    const { workerData, name } = this.options;
    const worker = startThread(this.script, workerData);
    worker.on('message', (report: Report) => this.settle(report));
    let failure = new Error(`The ${name} was closed`);
    worker.on('error', (error) => {
      console.error(`[TaskThread] The ${name} failed and starts anew:`, error);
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
    this.asked.delete(report.id);
    if (this.asked.size === 0) this.worker?.unref();
    if ('result' in report) asked?.resolve(report.result);
    else asked?.reject(report.statusCode ? refusal(report.error, report.statusCode) : new Error(report.error));
  }
}
