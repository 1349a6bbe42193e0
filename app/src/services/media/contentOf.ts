import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';

export interface Content {
  size: number;
  sha256: string;
}

/** Reads to the end, a piece at a time, and tells what it was. */
export async function contentOf(bytes: Readable, pass: (piece: Buffer) => unknown = () => {}): Promise<Content> {
  const hash = createHash('sha256');
  let size = 0;
  for await (const piece of bytes) {
    hash.update(piece);
    size += piece.length;
    await pass(piece);
  }
  return { size, sha256: hash.digest('hex') };
}
