import { createReadStream, type ReadStream } from 'node:fs';
import { relative, sep } from 'node:path';
import { ZipFile } from 'yazl';

interface ZipOptions {
  /** Stands before every name in the archive. */
  under?: string;
  /** The size past which writing stops, and what it then fails with. */
  limit?: { maxBytes: number; failure: Error };
}

/** A ZIP of these files, named from the folder on, held in memory as the pieces that it was written in. */
export async function zipFiles(folder: string, paths: string[], { under = '', limit }: ZipOptions = {}) {
  const zip = new ZipFile();
  let open: ReadStream | undefined;
  const failed = new Promise<never>((_resolve, reject) => {
    zip.on('error', reject);
    for (const path of paths) {
      const name = `${under}${relative(folder, path).replaceAll(sep, '/')}`;
      zip.addReadStreamLazy(name, { compressionLevel: 6 }, (give) => {
        open = createReadStream(path).on('error', reject);
        give(null, open);
      });
    }
  });
  zip.end();
  try {
    return await Promise.race([collected(zip.outputStream, limit), failed]);
  } finally {
    open?.destroy();
  }
}

async function collected(stream: NodeJS.ReadableStream, limit: ZipOptions['limit']): Promise<Buffer[]> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (limit && size > limit.maxBytes) throw limit.failure;
    chunks.push(chunk);
  }
  return chunks;
}
