import type { Connection } from '../../database/connection.ts';
import { TaskThread } from '../../platform/TaskThread.ts';
import { FairQueue } from '../../utils/turns/FairQueue.ts';
import type { SchedulerScope } from '../scheduler/SchedulerScope.ts';

/** Each gives the JSON of an answer. */
export type ReadingTasks = {
  rundown(rundown: number): Uint8Array;
  calendar(scope: SchedulerScope, request: Record<string, unknown>): Uint8Array;
};

/**
 * A long rundown has megabytes, and a fortnight of them more. On the hosted service a thread of its own reads them and
 * writes them out, for one account after the other.
 */
export class RundownReader {
  private readonly thread: TaskThread<ReadingTasks>;
  private readonly line = new FairQueue({ atOnce: 1, ofOne: 20, ofAll: Infinity });

  constructor(db: Connection) {
    const script = new URL('./rundown-worker.ts', import.meta.url);
    this.thread = new TaskThread(script, { workerData: db.name, name: 'rundown reader' });
  }

  read<Name extends keyof ReadingTasks>(
    reader: number,
    task: Name,
    ...asked: Parameters<ReadingTasks[Name]>
  ): Promise<Uint8Array> {
    return this.line.run(String(reader), () => this.thread.ask(task, ...asked));
  }
}
