/*
 * Gives a readable stream at once and fills it when the other desktop answers. Whatever goes wrong
 * before or during the download reaches the reader as an error of that stream.
 */
import { PassThrough, Readable } from 'node:stream';
import { ServiceError } from '../../../utils/errors.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import type { ByteRange } from '../byteRange.ts';
import { streamFromPool } from './pool.ts';

const BUFFERED_BYTES = 1024 * 1024;
export const INCOMPLETE = 'Media Server download was incomplete';

/** The bytes of a file of another desktop. */
export function readPool(connection: TricasterConnection, mediaPath: string, range?: Partial<ByteRange>): Readable {
  const bytes = new PassThrough({ highWaterMark: BUFFERED_BYTES });
  // `{ start: 5 }` becomes `bytes=5-`, which runs to the end of the file.
  const wanted = range && `bytes=${range.start ?? 0}-${range.end ?? ''}`;
  void streamFromPool(connection, mediaPath, { range: wanted })
    .then(({ status, body }) => {
      // A 200 in answer to a range would start at the file's first byte, and a reader that goes on
      // midway would get wrong data.
      if (status !== (range ? 206 : 200) || !body || bytes.destroyed) {
        void body?.cancel();
        throw new ServiceError(`Media Server responded HTTP ${status}`, { statusCode: 502 });
      }
      const answer = Readable.fromWeb(body);
      // pipe passes no errors on, so without this the reader would wait for an end that never
      // comes.
      answer.on('error', (cause) => bytes.destroy(new ServiceError(INCOMPLETE, { statusCode: 502, cause })));
      bytes.once('close', () => answer.destroy());
      answer.pipe(bytes);
    })
    .catch((error) => bytes.destroy(error));
  return bytes;
}
