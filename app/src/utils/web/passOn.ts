import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { codeOf, messageOf } from '../errors.ts';

/** What another server answers for a file, whichever client has asked. */
export interface OutsideFile {
  status: number;
  headers: { get(name: string): string | null };
  body: Readable | ReadableStream | null;
}

/** Hands another server's answer on: these of its headers, and what it holds at the pace of the reader. */
export async function passOn(
  answer: OutsideFile,
  reader: ServerResponse,
  headers: string[],
  from: string,
): Promise<void> {
  reader.statusCode = answer.status;
  for (const name of headers) {
    const value = answer.headers.get(name);
    if (value !== null) reader.setHeader(name, value);
  }
  if (!answer.body) return void reader.end();
  const body = answer.body instanceof Readable ? answer.body : Readable.fromWeb(answer.body);
  await pipeline(body, reader).catch((error) => {
    // a player that has seen enough leaves
    if (codeOf(error) !== 'ERR_STREAM_PREMATURE_CLOSE')
      console.warn(`[${from}] Stream proxy failed:`, messageOf(error));
  });
}
