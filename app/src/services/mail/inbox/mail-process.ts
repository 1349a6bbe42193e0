/*
 * Registers the mail-reading task with the answer parser, and exports its type.
 */
import { answerParser } from '../../../parser/answerParser.ts';
import { readMail } from './readMail.ts';

const tasks = { readMail };
export type MailTasks = typeof tasks;

answerParser(tasks);
