/*
 * Builds the headers and body of a form upload without holding the file in memory. The text around
 * the file is made first, as its length in bytes goes into the headers; the file is opened only
 * when the body is read that far.
 */
import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';

interface SentFile {
  field: string;
  name: string;
  size: number;
  /**
   * Has to deliver exactly `size` bytes, or the announced length is wrong.
   */
  read(): Readable;
}

/** A form with one file, which may be longer than any memory. */
export function multipart(fields: Record<string, string>, { field, name, size, read }: SentFile) {
  const boundary = `torva-${randomUUID()}`;
  const part = (disposition: string, more = '') =>
    `--${boundary}\r\nContent-Disposition: form-data; ${disposition}\r\n${more}\r\n`;
  const texts = Object.entries(fields).map(([key, value]) => `${part(`name="${key}"`)}${value}\r\n`);
  // A quote or line break would end the name early: `a"b` becomes `a%22b`.
  const quoted = name.replace(/["\r\n]/g, (sign) => encodeURIComponent(sign));
  const begin = Buffer.from(
    texts.join('') + part(`name="${field}"; filename="${quoted}"`, 'Content-Type: application/octet-stream\r\n'),
  );
  const end = Buffer.from(`\r\n--${boundary}--\r\n`);
  return {
    headers: {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': String(begin.length + size + end.length),
    },
    body: joined(begin, read, end),
  };
}

async function* joined(begin: Buffer, read: () => Readable, end: Buffer): AsyncGenerator<Uint8Array> {
  yield begin;
  yield* read();
  yield end;
}
