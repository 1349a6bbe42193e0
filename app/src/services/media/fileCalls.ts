import fs, { type ReadStream, type WriteStream } from 'node:fs';
import { ServiceError } from '../../utils/errors.ts';
import { within } from '../../utils/turns/within.ts';
import { FileTurns } from './FileTurns.ts';

const FILE_PATIENCE_MS = 10_000;
const CHUNK_BYTES = 1024 * 1024;

const turns = new FileTurns();
/** Calls of each folder that nobody has answered yet, and how many were. */
const calls = new Map<string, { waiting: number; answered: number }>();

const silent = () => new ServiceError('The media folder does not answer', { statusCode: 504 });

/** A folder that hangs holds these few calls, and no other waits for it, not even the one that takes its place. */
export async function callFiles<Result>(root: string, call: () => Promise<Result>): Promise<Result> {
  const known = calls.get(root) ?? { waiting: 0, answered: 0 };
  calls.set(root, known);
  known.waiting += 1;
  try {
    return await turns.run(root, call);
  } finally {
    known.waiting -= 1;
    known.answered += 1;
  }
}

/** Many calls of one source take as long as they take, but fail together once it answers none for ten seconds. */
export async function whileAnswering<Result>(root: string, work: Promise<Result>): Promise<Result> {
  let watch: NodeJS.Timeout | undefined;
  const silence = new Promise<never>((_, reject) => {
    let answered = 0;
    let seconds = 0;
    watch = setInterval(() => {
      const known = calls.get(root);
      seconds = known?.waiting && known.answered === answered ? seconds + 1 : 0;
      answered = known?.answered ?? 0;
      if (seconds * 1000 >= FILE_PATIENCE_MS) reject(silent());
    }, 1000);
  });
  try {
    return await Promise.race([work, silence]);
  } finally {
    clearInterval(watch);
  }
}

/** The same for somebody who waits for the answer: he is told when the source is silent. */
export const askFiles = <Result>(root: string, call: () => Promise<Result>): Promise<Result> =>
  within(FILE_PATIENCE_MS, callFiles(root, call), () => {
    throw silent();
  });

/** Reads a file of a source in large pieces, each when it is the source's turn. */
export const readMedia = (root: string, path: string, range: { start?: number; end?: number } = {}): ReadStream =>
  fs.createReadStream(path, { ...range, highWaterMark: CHUNK_BYTES, fs: callsInTurn(root) as never });

/** Writes a new file of a source in the same way. */
export const writeMedia = (root: string, path: string): WriteStream =>
  fs.createWriteStream(path, { flags: 'wx', highWaterMark: CHUNK_BYTES, fs: callsInTurn(root) as never });

function callsInTurn(root: string) {
  const inTurn =
    <Call extends (...given: never[]) => void>(call: Call) =>
    (...given: unknown[]) => {
      const answer = given.pop() as (...results: unknown[]) => void;
      void callFiles(
        root,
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
