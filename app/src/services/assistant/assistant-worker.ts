import { answerTasks } from '../../platform/answerTasks.ts';
import { assistantTasks } from './assistantTasks.ts';

answerTasks(assistantTasks);
