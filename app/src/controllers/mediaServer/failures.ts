import { isRefusal, messageOf } from '../../utils/errors.ts';
import { type Handler, statusOf, telling } from '../answers.ts';

/** A handler whose refusals are answered as they are, and everything else in the words of `told`. */
export const answeringFor = (told: (error: unknown) => string, handle: Handler) =>
  telling((error) => {
    const words = isRefusal(error) ? messageOf(error) : told(error);
    return { status: statusOf(error) ?? 500, body: { error: words } };
  }, handle);
