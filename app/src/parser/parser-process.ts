/*
 * Serves the task table to the `ParserProcess` that started it.
 */
import { answerParser } from './answerParser.ts';
import { tasks } from './tasks.ts';

answerParser(tasks);
