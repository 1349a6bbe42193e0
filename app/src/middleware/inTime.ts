import type { RequestHandler } from 'express';
import { COMMAND_HEADER, UNTIL_HEADER } from '../../shared/show.ts';
import { LatestMap } from '../utils/kept/LatestMap.ts';

const REMEMBERED = 2000;
/** Nobody names a command so. */
const LONGEST_NAME = 100;

const done = new LatestMap<string, true>(REMEMBERED);

/**
 * Whoever gets no answer asks again, and gives up in the end: a command is done once, and never when nobody waits for it
 * any more, however late a network brings it.
 */
export const onceInTime: RequestHandler = (request, response, next) => {
  const name = request.get(COMMAND_HEADER);
  if (name && done.has(name)) {
    response.json({ status: 'success' });
    return;
  }
  if (Number(request.get(UNTIL_HEADER)) < performance.now()) {
    response.json({ status: 'late' });
    return;
  }
  if (name && name.length <= LONGEST_NAME) done.set(name, true);
  next();
};
