import type { Readable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';
import { refusal } from '../../utils/errors.ts';

const SILENCE_MS = 60_000;

/**
 * What a stream brings, until it ends or the signal comes, also when the stream itself hangs in a call to a disk that
 * doesn't answer. One that is silent for too long counts as broken.
 */
export async function* piecesOf(stream: Readable, signal?: AbortSignal): AsyncGenerator<Buffer> {
  const pieces = stream[Symbol.asyncIterator]() as AsyncIterator<Buffer>;
  let giveUp = (_reason: unknown) => {};
  const cut = () => giveUp(signal?.reason);
  const patience = setTimeout(() => giveUp(refusal('The media source is silent', 504)), SILENCE_MS);
  signal?.addEventListener('abort', cut);
  try {
    for (;;) {
      signal?.throwIfAborted();
      const next = await new Promise<IteratorResult<Buffer>>((resolve, reject) => {
        giveUp = reject;
        pieces.next().then(resolve, reject);
      });
      if (next.done) return;
      yield next.value;
      await setImmediate(); // a fast network brings megabytes in one turn of the loop
      patience.refresh();
    }
  } finally {
    clearTimeout(patience);
    signal?.removeEventListener('abort', cut);
    stream.destroy();
  }
}
