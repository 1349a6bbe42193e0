import { isRefusal } from '../../utils/errors.ts';
import { type Handler, plainly, telling } from '../answers.ts';

/** A handler whose refusals are answered as they are, and everything else in the words of `told`. */
export const answeringFor = (what: string, told: (error: unknown) => string, handle: Handler) =>
  telling(
    {
      tell: (error) => plainly(error, told(error)),
      log: (error) => isRefusal(error) || console.error(`[MediaServerController] ${what} error:`, error),
    },
    handle,
  );
