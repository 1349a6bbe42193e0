import { ServiceError } from '../../utils/errors.ts';
import { within as waitWithin } from '../../utils/turns/within.ts';

/** A failure of the library's side. */
export const connectionError = (message: string, code?: string): ServiceError =>
  new ServiceError(message, { statusCode: 502, ...(code && { code }) });

export const NOT_APPROVED = 'RECORD_CERTIFICATE_APPROVAL_REQUIRED';

/** Ends a wait that takes too long; what was waited for has to be ended by `end`. */
export const within = <Result>(
  limitMs: number,
  message: string,
  waited: Promise<Result>,
  end: (late: Error) => void,
): Promise<Result> =>
  waitWithin(limitMs, waited, () => {
    const failure = connectionError(message);
    end(failure);
    throw failure;
  });
