import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import type { Response } from 'express';

const SLICE = 200;

/**
 * Answers JSON with one long list in it. Thousands of entries written in one go would hold the loop that sends out the
 * pictures.
 */
export function answerInSlices(response: Response, key: string, list: object[], rest?: object): Promise<void> {
  return answerSlices(response, key, slicesOf(list), rest);
}

/** The same for a list that is also made slice by slice. */
export async function answerSlices(response: Response, key: string, slices: Iterable<object[]>, rest: object = {}) {
  if (response.destroyed) return; // nothing tells any more that he has left
  const closed = new AbortController();
  response.once('close', () => closed.abort());
  const before = JSON.stringify(rest).slice(0, -1);
  response.type('json').write(`${before}${before === '{' ? '' : ','}${JSON.stringify(key)}:[`);
  let comma = '';
  for (const slice of slices) {
    if (closed.signal.aborted) return;
    if (slice.length > 0) {
      const flows = response.write(comma + JSON.stringify(slice).slice(1, -1));
      comma = ',';
      if (!flows) await once(response, 'drain', closed).catch(() => {});
    }
    // a buffer that empties at once lets nobody else have a turn
    await setImmediate();
  }
  response.end(']}');
}

function* slicesOf(list: object[]): Iterable<object[]> {
  for (let first = 0; first < list.length; first += SLICE) yield list.slice(first, first + SLICE);
}
