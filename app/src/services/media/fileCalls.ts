import fs, { type ReadStream, type WriteStream } from 'node:fs';
import { ServiceError } from '../../utils/errors.ts';
import { runQueuedTask, type TaskQueues } from './taskQueues.ts';

const AT_ONCE = { concurrency: 2 };
const PATIENCE_MS = 10_000;
const CHUNK_BYTES = 1024 * 1024;

const queues: TaskQueues = new Map();

/** A source that hangs holds these few calls, and no other file of the system waits for it. */
export const callFiles = <Result>(connectionId: number, call: () => Promise<Result>): Promise<Result> =>
  runQueuedTask(queues, connectionId, call, AT_ONCE);

/** The same for somebody who waits for the answer: he is told when the source is silent. */
export async function askFiles<Result>(connectionId: number, call: () => Promise<Result>): Promise<Result> {
  let impatience: NodeJS.Timeout | undefined;
  const silence = new Promise<never>((_, reject) => {
    const failure = new ServiceError('The media folder does not answer', { statusCode: 504 });
    impatience = setTimeout(() => reject(failure), PATIENCE_MS);
  });
  try {
    return await Promise.race([callFiles(connectionId, call), silence]);
  } finally {
    clearTimeout(impatience);
  }
}

/** Reads a file of a source in large pieces, each when it is the source's turn. */
export const readMedia = (
  connectionId: number,
  path: string,
  range: { start?: number; end?: number } = {},
): ReadStream =>
  fs.createReadStream(path, { ...range, highWaterMark: CHUNK_BYTES, fs: callsInTurn(connectionId) as never });

/** Writes a new file of a source in the same way. */
export const writeMedia = (connectionId: number, path: string): WriteStream =>
  fs.createWriteStream(path, { flags: 'wx', highWaterMark: CHUNK_BYTES, fs: callsInTurn(connectionId) as never });

function callsInTurn(connectionId: number) {
  const inTurn =
    <Call extends (...given: never[]) => void>(call: Call) =>
    (...given: unknown[]) => {
      const answer = given.pop() as (...results: unknown[]) => void;
      void callFiles(
        connectionId,
        () =>
          new Promise<void>((done) => {
            const settled = (...results: unknown[]) => {
              done();
              answer(...results);
            };
            Reflect.apply(call, fs, [...given, settled]);
          }),
      );
    };
  return { open: inTurn(fs.open), read: inTurn(fs.read), write: inTurn(fs.write), close: fs.close };
}
