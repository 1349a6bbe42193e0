import { setTimeout as wait } from 'node:timers/promises';

/** A pause that a cancellation ends. */
export async function delay(ms: number, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  await wait(ms, undefined, signal && { signal }).catch(() => signal?.throwIfAborted());
}

/** Gives up after so long, or as soon as whoever asked has gone; the error tells which. */
export async function within<Result>(
  ms: number,
  caller: AbortSignal | undefined,
  run: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  caller?.throwIfAborted();
  const end = new AbortController();
  const timer = setTimeout(() => end.abort(new DOMException('It took too long', 'TimeoutError')), ms);
  const cancel = () => end.abort(caller?.reason);
  caller?.addEventListener('abort', cancel);
  try {
    return await run(end.signal);
  } catch (error) {
    end.signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(timer);
    caller?.removeEventListener('abort', cancel);
  }
}
