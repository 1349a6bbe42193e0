import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Response } from 'undici';
import { codeOf, messageOf } from './errors.ts';

/** Hands another server's answer on: these of its headers, and what it holds at the pace of the reader. */
export async function passOn(answer: Response, reader: ServerResponse, headers: string[]): Promise<void> {
  reader.statusCode = answer.status;
  for (const name of headers) {
    const value = answer.headers.get(name);
    if (value !== null) reader.setHeader(name, value);
  }
  if (!answer.body) return void reader.end();
  await pipeline(Readable.fromWeb(answer.body), reader).catch((error) => {
    // a player that has seen enough leaves
    if (codeOf(error) !== 'ERR_STREAM_PREMATURE_CLOSE')
      console.warn('[Media Server] Stream proxy failed:', messageOf(error));
  });
}
