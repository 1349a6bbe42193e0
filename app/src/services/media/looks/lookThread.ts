import { TaskThread } from '../../../platform/TaskThread.ts';
import type { lookTasks } from './lookTasks.ts';

/** Reads whole files to tell what they hold: hundreds of megabytes a second would burden the loop. */
export const lookThread = new TaskThread<typeof lookTasks>(new URL('./look-worker.ts', import.meta.url), {
  name: 'look at media',
});
