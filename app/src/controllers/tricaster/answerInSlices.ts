import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import type { Response } from 'express';

const SLICE = 200;

/**
 * Answers JSON with one long list in it. Thousands of entries written in one go would hold the loop that sends out the
 * pictures.
 */
export async function answerInSlices(response: Response, key: string, list: object[], rest: object): Promise<void> {
  const closed = new AbortController();
  response.once('close', () => closed.abort());
  response.type('json').write(`${JSON.stringify(rest).slice(0, -1)},${JSON.stringify(key)}:[`);
  for (let first = 0; first < list.length && !closed.signal.aborted; first += SLICE) {
    const slice = JSON.stringify(list.slice(first, first + SLICE)).slice(1, -1);
    const flows = response.write(first > 0 ? `,${slice}` : slice);
    if (!flows) await once(response, 'drain', closed).catch(() => {});
    // a buffer that empties at once lets nobody else have a turn
    await setImmediate();
  }
  response.end(']}');
}
