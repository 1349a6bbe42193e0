import { openParentChannel } from '../ndi/helperChannel.ts';
import { messageOf } from '../utils/errors.ts';
import { type Order, type Report, tasks } from './tasks.ts';

const parent = openParentChannel<Order, Report>(
  { uncaught: 'PARSER_UNCAUGHT', rejection: 'PARSER_REJECTION' },
  (order) => parent.post(reportOf(order)),
);

function reportOf({ task, input }: Order): Report {
  try {
    return { result: (tasks[task] as (...input: unknown[]) => unknown)(...input) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}
