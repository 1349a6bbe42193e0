import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { requireRoomForHelper, startQuietHelper } from '../platform/startHelper.ts';
import type { Tasks } from '../platform/TaskThread.ts';
import { refusal } from '../utils/errors.ts';
import { SerialQueue } from '../utils/turns/SerialQueue.ts';

export interface Order {
  type: 'parse';
  task: string;
  input: unknown[];
}
export type Report = { result: unknown } | { error: string };

/** A busy computer takes long to start the process, and that is nobody's fault. */
const START_MS = 15_000;
const LIMIT_MB = 256;
const IDLE_MS = 10 * 60_000;

/**
 * Reads what comes from outside, one thing after the other, in a process of its own: the loop that sends out the pictures
 * goes on, and what takes too much time or memory ends that process and no other. (A thread that runs out of memory
 * takes the whole system with it.) Its script answers with `answerParser`.
 */
export class ParserProcess<Known extends Tasks<keyof Known & string>> {
  private readonly queue = new SerialQueue();
  private parser: ChildProcess | undefined;
  private idle: NodeJS.Timeout | undefined;

  constructor(
    private readonly script: URL,
    private readonly limitMs: number,
  ) {}

  parse<Name extends keyof Known & string>(
    task: Name,
    ...input: Parameters<Known[Name]>
  ): Promise<Awaited<ReturnType<Known[Name]>>> {
    return this.queue.run('', () => this.ask<Awaited<ReturnType<Known[Name]>>>({ type: 'parse', task, input }));
  }

  private async ask<Result>(order: Order): Promise<Result> {
    clearTimeout(this.idle);
    const limit = this.parser ? this.limitMs : START_MS + this.limitMs;
    this.parser ??= this.start();
    const asked = this.parser;
    asked.ref(); // until it has answered, or ended
    const done = new AbortController();
    const impatience = setTimeout(() => asked.kill('SIGKILL'), limit);
    try {
      const [answered, ended] = (['message', 'exit'] as const).map((event) => once(asked, event, done));
      asked.send(order);
      const [report] = (await Promise.race([answered, ended])) as [Report | number | null];
      // it has ended, or says that it is about to
      if (typeof report !== 'object' || report === null || 'type' in report) {
        if (this.parser === asked) this.parser = undefined;
        throw refusal('This is too large, or takes too long to read', 413);
      }
      if ('error' in report) throw new SyntaxError(report.error);
      return report.result as Result;
    } finally {
      clearTimeout(impatience);
      done.abort();
      asked.unref();
      this.idle = setTimeout(() => this.end(), IDLE_MS).unref();
    }
  }

  private start(): ChildProcess {
    const env = { NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} --max-old-space-size=${LIMIT_MB}` };
    requireRoomForHelper();
    const started = startQuietHelper(this.script, { name: 'parser', env });
    started.once('exit', () => {
      if (this.parser === started) this.parser = undefined;
    });
    return started;
  }

  private end(): void {
    this.parser?.disconnect();
    this.parser = undefined;
  }
}
