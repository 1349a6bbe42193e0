import type { Response } from 'express';

/** Is aborted when the caller leaves before he has his answer. */
export function cancelledBy(response: Response, reason: string): AbortSignal {
  const cancelling = new AbortController();
  const cancel = () => {
    if (!response.writableEnded) cancelling.abort(new Error(reason));
  };
  if (response.closed) cancel();
  else response.once('close', cancel);
  return cancelling.signal;
}
