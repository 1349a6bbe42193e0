import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { startQuietHelper } from '../platform/startHelper.ts';
import { refusal } from '../utils/errors.ts';
import { SerialQueue } from '../utils/SerialQueue.ts';
import type { Order, Report, Tasks } from './tasks.ts';

const SCRIPT = new URL('./parser-process.ts', import.meta.url);
const LIMIT_MS = 5000;
/** A busy computer takes long to start the process, and that is nobody's fault. */
const START_MS = 15_000;
const LIMIT_MB = 256;
const IDLE_MS = 10 * 60_000;

const queue = new SerialQueue();
let parser: ChildProcess | undefined;
let idle: NodeJS.Timeout | undefined;

/**
 * Reads what comes from outside, one thing after the other, in a process of its own: the loop that sends out the pictures
 * goes on, and what takes too much time or memory ends that process and no other. (A thread that runs out of memory
 * takes the whole system with it.)
 */
export function parse<Name extends keyof Tasks>(
  task: Name,
  ...input: Parameters<Tasks[Name]>
): Promise<ReturnType<Tasks[Name]>> {
  return queue.run('', () => ask<ReturnType<Tasks[Name]>>({ type: 'parse', task, input }));
}

async function ask<Result>(order: Order): Promise<Result> {
  clearTimeout(idle);
  const limit = parser ? LIMIT_MS : START_MS + LIMIT_MS;
  parser ??= startParser();
  const asked = parser;
  const done = new AbortController();
  const impatience = setTimeout(() => asked.kill('SIGKILL'), limit);
  try {
    const [answered, ended] = (['message', 'exit'] as const).map((event) => once(asked, event, done));
    asked.send(order);
    const [report] = (await Promise.race([answered, ended])) as [Report | number | null];
    if (typeof report !== 'object' || report === null) {
      throw refusal('This is too large, or takes too long to read', 413);
    }
    if ('error' in report) throw new SyntaxError(report.error);
    return report.result as Result;
  } finally {
    clearTimeout(impatience);
    done.abort();
    idle = setTimeout(endParser, IDLE_MS).unref();
  }
}

function startParser(): ChildProcess {
  const env = { NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} --max-old-space-size=${LIMIT_MB}` };
  const started = startQuietHelper(SCRIPT, { name: 'parser', env });
  started.once('exit', () => {
    if (parser === started) parser = undefined;
  });
  return started;
}

function endParser(): void {
  parser?.disconnect();
  parser = undefined;
}
