/** Queues by what they are for, such as the id of a connection. */
export type TaskQueues = Map<string, TaskQueue>;

interface TaskQueue {
  active: number;
  queue: (() => Promise<void>)[];
  nextStartAt: number;
  timer?: NodeJS.Timeout;
}

interface Pace {
  /** Tasks that run at once. */
  concurrency?: number;
  /** The least time between two starts. */
  gapMs?: number;
}

/** Runs a task when its queue comes to it: devices answer few requests at once, and not too many in a row. */
export function runQueuedTask<Result>(
  queues: TaskQueues,
  key: string | number,
  task: () => Result | Promise<Result>,
  pace: Pace = {},
): Promise<Result> {
  const name = String(key) || 'default';
  const queue = queues.get(name) ?? { active: 0, queue: [], nextStartAt: 0 };
  queues.set(name, queue);
  return new Promise((resolve, reject) => {
    queue.queue.push(async () => {
      try {
        resolve(await task());
      } catch (error) {
        reject(error);
      }
    });
    pumpQueuedTasks(queue, pace);
  });
}

function pumpQueuedTasks(queue: TaskQueue, pace: Pace): void {
  const { concurrency = 1, gapMs = 0 } = pace;
  while (!queue.timer && queue.active < concurrency && queue.queue.length > 0) {
    const wait = queue.nextStartAt - performance.now();
    if (wait > 0) {
      queue.timer = setTimeout(() => {
        queue.timer = undefined;
        pumpQueuedTasks(queue, pace);
      }, wait);
      return;
    }
    queue.nextStartAt = performance.now() + gapMs;
    queue.active += 1;
    void queue.queue.shift()!().then(() => {
      queue.active -= 1;
      pumpQueuedTasks(queue, pace);
    });
  }
}
