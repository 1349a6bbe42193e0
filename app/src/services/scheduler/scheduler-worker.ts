/*
 * Answers calendar requests on a worker thread through its own database connection, which keeps
 * the reading and serialising off the main thread.
 */
import { workerData } from 'node:worker_threads';
import { openSecondConnection } from '../../database/openSecondConnection.ts';
import { answerTasks } from '../../platform/answerTasks.ts';
import { SchedulerService } from './SchedulerService.ts';

const scheduler = new SchedulerService(openSecondConnection(workerData));

answerTasks({ answer: (...asked: Parameters<SchedulerService['answer']>) => scheduler.answer(...asked) });
