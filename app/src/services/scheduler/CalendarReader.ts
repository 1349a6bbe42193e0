import type { Connection } from '../../database/connection.ts';
import { TaskThread } from '../../platform/TaskThread.ts';
import { FairQueue } from '../../utils/FairQueue.ts';
import type { SchedulerScope } from './SchedulerScope.ts';
import type { SchedulerService } from './SchedulerService.ts';

/**
 * A fortnight of rundowns has megabytes. On the hosted service a thread of its own writes them out, for one account
 * after the other.
 */
export class CalendarReader {
  private readonly thread: TaskThread<Pick<SchedulerService, 'answer'>>;
  private readonly line = new FairQueue({ atOnce: 1, ofOne: 20, ofAll: Infinity });

  constructor(db: Connection) {
    const script = new URL('./scheduler-worker.ts', import.meta.url);
    this.thread = new TaskThread(script, { workerData: db.name, name: 'calendar reader' });
  }

  answer(reader: number, scope: SchedulerScope, request: Record<string, unknown>): Promise<Uint8Array> {
    return this.line.run(String(reader), () => this.thread.ask('answer', scope, request));
  }
}
