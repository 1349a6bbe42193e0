import { isRefusal, messageOf } from '../../utils/errors.ts';
import { type Handler, statusOf, telling } from '../answers.ts';

/** A handler whose refusals are answered as they are, and everything else in the words of `told`. */
export const answeringFor = (what: string, told: (error: unknown) => string, handle: Handler) =>
  telling(
    {
      tell: (error) => ({
        status: statusOf(error) ?? 500,
        body: { error: isRefusal(error) ? messageOf(error) : told(error) },
      }),
      log: (error) => isRefusal(error) || console.error(`[MediaServerController] ${what} error:`, error),
    },
    handle,
  );
