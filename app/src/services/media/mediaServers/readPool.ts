import { PassThrough, Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { ServiceError } from '../../../utils/errors.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import type { ByteRange } from '../byteRange.ts';
import { streamFromPool } from './pool.ts';

const BUFFERED_BYTES = 1024 * 1024;
export const INCOMPLETE = 'Media Server download was incomplete';

/** The bytes of a file of another desktop. */
export function readPool(connection: TricasterConnection, mediaPath: string, range?: Partial<ByteRange>): Readable {
  const bytes = new PassThrough({ highWaterMark: BUFFERED_BYTES });
  const wanted = range && `bytes=${range.start ?? 0}-${range.end ?? ''}`;
  void streamFromPool(connection, mediaPath, { range: wanted })
    .then(async ({ status, body }) => {
      if (status === (range ? 206 : 200) && body) {
        await pipeline(Readable.fromWeb(body), bytes).catch((cause) => {
          throw new ServiceError(INCOMPLETE, { statusCode: 502, cause });
        });
        return;
      }
      void body?.cancel();
      throw new ServiceError(`Media Server responded HTTP ${status}`, { statusCode: 502 });
    })
    .catch((error) => bytes.destroy(error));
  return bytes;
}
