/*
 * Answers each order with one report, carrying either the task's result or the message of what it
 * threw.
 */
import { openParentChannel } from '../ndi/helperChannel.ts';
import type { Tasks } from '../platform/TaskThread.ts';
import { messageOf } from '../utils/errors.ts';
import type { Order, Report } from './ParserProcess.ts';

/** Reads what a `ParserProcess` asks of this process. */
export function answerParser(tasks: Tasks<string>): void {
  const parent = openParentChannel<Order, Report>(
    { uncaught: 'PARSER_UNCAUGHT', rejection: 'PARSER_REJECTION' },
    async (order) => parent.post(await reportOf(tasks, order)),
  );
}

async function reportOf(tasks: Tasks<string>, { task, input }: Order): Promise<Report> {
  try {
    return { result: await tasks[task]!(...input) };
  } catch (error) {
    // Only the text travels back; `ParserProcess` throws it again as a `SyntaxError`, and this
    // process stays ready for the next order.
    return { error: messageOf(error) };
  }
}
