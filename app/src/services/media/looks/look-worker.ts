/*
 * Runs the hashing tasks on a thread of their own, answering lookThread's calls.
 */
import { answerTasks } from '../../../platform/answerTasks.ts';
import { lookTasks } from './lookTasks.ts';

answerTasks(lookTasks);
