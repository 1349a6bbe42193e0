import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { config } from '../config/index.ts';
import { version } from '../version.ts';

const inDownloads = (file: string) => join(config.paths.base, 'web/public/downloads', file);

/** What page templates say about the files on offer. These come while the server runs, so each page looks again. */
export const downloadValues = {
  /** The release that the site offers. */
  release: version,
  hasDownload: (file: string) => existsSync(inDownloads(file)),
  /** The SHA-256 digest that the publisher laid beside a file, in the form of `shasum -a 256`. */
  digestOf(file: string): string {
    if (!existsSync(inDownloads(`${file}.sha256`))) return '';
    return /^[0-9a-f]{64}(?=\s|$)/i.exec(readFileSync(inDownloads(`${file}.sha256`), 'utf8'))?.[0] ?? '';
  },
};
