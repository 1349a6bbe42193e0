import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';

export interface Content {
  size: number;
  sha256: string;
}

/** Content as far as it was read. Whoever is interrupted goes on with the same one. */
export class ContentSoFar implements Content {
  size = 0;
  private readonly hash = createHash('sha256');

  add(piece: Buffer): void {
    this.hash.update(piece);
    this.size += piece.length;
  }

  get sha256(): string {
    return this.hash.copy().digest('hex');
  }
}

/** Reads to the end, a piece at a time, and tells what it was. */
export async function contentOf(bytes: Readable, pass: (piece: Buffer) => unknown = () => {}): Promise<Content> {
  const content = new ContentSoFar();
  for await (const piece of bytes) {
    content.add(piece);
    await pass(piece);
  }
  return { size: content.size, sha256: content.sha256 };
}
