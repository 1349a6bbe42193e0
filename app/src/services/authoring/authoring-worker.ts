/*
 * Runs the authoring tasks on the thread that OgrafCreateService hands them to.
 */
import { answerTasks } from '../../platform/answerTasks.ts';
import { authoringTasks } from './authoringTasks.ts';

answerTasks(authoringTasks);
