/*
 * Opens this thread's own database connection from `workerData` and answers catalog tasks over it.
 */
import { workerData } from 'node:worker_threads';
import { openSecondConnection } from '../../database/openSecondConnection.ts';
import { answerTasks } from '../../platform/answerTasks.ts';
import { catalogTasks } from './tasks.ts';

answerTasks(catalogTasks(openSecondConnection(workerData)));
