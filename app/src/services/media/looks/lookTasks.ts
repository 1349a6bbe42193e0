/*
 * Hashes whole media files, either from this computer's disk or from another desktop's pool. A
 * look at a pool file keeps its half-done hash under the caller's id, so a later call with that id
 * asks only for the bytes that are missing. While it runs, it shares two numbers with the caller:
 * it writes how many bytes it has read, and it watches for the wish to stop.
 */
import { createReadStream } from 'node:fs';
import { refusal } from '../../../utils/errors.ts';
import { LatestMap } from '../../../utils/kept/LatestMap.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { ContentSoFar, contentOf } from '../contentOf.ts';
import { INCOMPLETE, readPool } from '../mediaServers/readPool.ts';
import { piecesOf } from '../piecesOf.ts';
import { CUT, READ } from './LookProgress.ts';

const MOST_LOOKS = 20;
/**
 * A cut takes effect after at most about this long, as the marks are only polled.
 */
const HEED_MS = 50;
const CHUNK_BYTES = 1024 * 1024;

/** The last ones: whoever was interrupted goes on, and whoever asks again needn't wait. */
const looks = new LatestMap<string, ContentSoFar>(MOST_LOOKS);

export const lookTasks = {
  /** The SHA-256 of a file of this computer. */
  digest: async (path: string): Promise<string> =>
    (await contentOf(createReadStream(path, { highWaterMark: CHUNK_BYTES }))).sha256,

  /** The SHA-256 of a file of another desktop. */
  async look(
    { connection, path, size }: { connection: TricasterConnection; path: string; size: number },
    id: string,
    marks: Float64Array,
  ): Promise<string> {
    const content = looks.get(id) ?? new ContentSoFar();
    // Stored before any byte is read, so a look that fails midway still leaves its part for the
    // next call.
    looks.set(id, content);
    const cutting = new AbortController();
    const heed = setInterval(() => {
      marks[READ] = content.size;
      if (marks[CUT]) cutting.abort();
    }, HEED_MS);
    try {
      if (content.size < size) {
        // With 3145728 bytes already hashed this asks for `bytes=3145728-`; a fresh look sends no
        // range, and readPool then expects a plain 200.
        const rest = readPool(connection, path, content.size > 0 ? { start: content.size } : undefined);
        for await (const piece of piecesOf(rest, cutting.signal)) {
          content.add(piece);
          if (content.size > size) throw refusal('Media Server sent more data than declared', 502);
        }
      }
      // The stream can end early without an error, and the hash of a part must not pass for that
      // of the file.
      if (content.size < size) throw refusal(INCOMPLETE, 502);
      return content.sha256;
    } finally {
      clearInterval(heed);
      // The timer may not have run since the last piece, so the final count is written here.
      marks[READ] = content.size;
    }
  },
};
