import { ServiceError } from '../../utils/errors.ts';

/** A failure of the library's side. */
export const connectionError = (message: string, code?: string): ServiceError =>
  new ServiceError(message, { statusCode: 502, ...(code && { code }) });

export const NOT_APPROVED = 'RECORD_CERTIFICATE_APPROVAL_REQUIRED';

/** Ends a wait that takes too long; what was waited for has to be ended by `end`. */
export async function within<Result>(
  limitMs: number,
  message: string,
  waited: Promise<Result>,
  end: (late: Error) => void,
): Promise<Result> {
  let impatience: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    impatience = setTimeout(() => {
      const failure = connectionError(message);
      end(failure);
      reject(failure);
    }, limitMs);
  });
  try {
    return await Promise.race([waited, late]);
  } finally {
    clearTimeout(impatience);
  }
}
