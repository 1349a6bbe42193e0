import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { crc32 } from 'node:zlib';
import { type Entry, fromBufferPromise, getFileNameLowLevel, type ZipFile } from 'yauzl';
import { codeOf, refusal, ServiceError } from '../../utils/errors.ts';
import { inside } from '../../utils/files/paths.ts';

/** One file or folder of an archive, as far as the rules for packages look at it. */
export interface ArchiveEntry {
  fileName: string;
  uncompressedSize: number;
  externalFileAttributes: number;
}

export interface ArchiveLimits {
  maxEntries: number;
  maxUncompressedBytes: number;
}

type NamedEntry = Entry & ArchiveEntry;

const UTF8_NAME = 0x800;
const [FILE_TYPE, SYMBOLIC_LINK] = [0o170000, 0o120000];
const JUNK = /^(__MACOSX|\.DS_Store|\._.*)$/;

export const isJunk = (name: string) => JUNK.test(name);

/** Unpacks a template package below a folder, after every entry has passed the rules. */
export async function unpackTemplate(
  archive: Buffer,
  folder: string,
  check: (entries: ArchiveEntry[]) => void,
  maxEntries: number,
): Promise<void> {
  // Sizes are checked while unpacking, where the answer can say which entry is at fault.
  const reading = fromBufferPromise(archive, { decodeStrings: false, validateEntrySizes: false });
  const zip = await reading.catch((cause) => {
    throw new Error('This file is no ZIP, or it is damaged', { cause });
  });
  if (zip.entryCount > maxEntries) throw tooManyEntries(zip.entryCount, maxEntries);
  const entries: NamedEntry[] = [];
  for await (const entry of zip.eachEntry()) entries.push(Object.assign(entry, { fileName: nameOf(entry) }));
  check(entries);
  for (const entry of entries) await unpackEntry(zip, entry, folder);
}

export function checkEntries(entries: ArchiveEntry[], { maxEntries, maxUncompressedBytes }: ArchiveLimits): void {
  if (entries.length === 0) throw refusal('Template ZIP is empty.');
  if (entries.length > maxEntries) throw tooManyEntries(entries.length, maxEntries);
  let total = 0;
  for (const entry of entries) {
    const name = entry.fileName.replaceAll('\\', '/');
    if (isUnsafe(name)) throw refusal(`Unsafe path in template ZIP: ${name || '(empty)'}`);
    if (((entry.externalFileAttributes >>> 16) & FILE_TYPE) === SYMBOLIC_LINK) {
      throw refusal(`Symbolic links are not allowed in template ZIPs: ${name}`);
    }
    total += entry.uncompressedSize;
    if (total > maxUncompressedBytes) {
      throw refusal(`Template ZIP exceeds the uncompressed size limit (${maxUncompressedBytes} bytes).`);
    }
  }
}

function tooManyEntries(count: number, maxEntries: number): ServiceError {
  return refusal(`Template ZIP contains too many entries (${count}/${maxEntries}).`);
}

function isUnsafe(name: string): boolean {
  if (name === '' || name.includes('\0') || /^([A-Za-z]:)?\//.test(name)) return true;
  const path = posix.normalize(name);
  return path === '..' || path.startsWith('../');
}

/** Some packers write UTF-8 without saying so, and decomposed letters that no manifest spells that way. */
function nameOf({ generalPurposeBitFlag, fileNameRaw, extraFields }: Entry): string {
  const isUtf8 = Buffer.from(fileNameRaw.toString('utf8')).equals(fileNameRaw);
  const flags = isUtf8 ? generalPurposeBitFlag | UTF8_NAME : generalPurposeBitFlag;
  return getFileNameLowLevel(flags, fileNameRaw, extraFields, true).normalize('NFC');
}

async function unpackEntry(zip: ZipFile, entry: NamedEntry, folder: string): Promise<void> {
  const name = posix.normalize(entry.fileName.replaceAll('\\', '/'));
  const path = inside(folder, name);
  if (!path || name.split('/').some(isJunk)) return;
  try {
    await mkdir(name.endsWith('/') ? path : dirname(path), { recursive: true });
    if (name.endsWith('/')) return;
    const content = await zip.openReadStreamPromise(entry);
    await pipeline(content, (bytes) => asDeclared(bytes, entry), createWriteStream(path));
  } catch (error) {
    if (error instanceof ServiceError || isOurFault(error)) throw error;
    throw refusal(`Unusable file in template ZIP: ${name}`);
  }
}

/** Passes an entry's bytes on as long as they keep to its declared size and checksum. */
async function* asDeclared(content: AsyncIterable<Buffer>, entry: NamedEntry) {
  let size = 0;
  let checksum = 0;
  for await (const chunk of content) {
    size += chunk.length;
    if (size > entry.uncompressedSize) break;
    checksum = crc32(chunk, checksum);
    yield chunk;
  }
  if (size !== entry.uncompressedSize) throw refusal(`Wrong size declared in template ZIP: ${entry.fileName}`);
  if (checksum !== entry.crc32) throw refusal(`Unusable file in template ZIP: ${entry.fileName}`);
}

/** A full disk, say; but not a name that no file can have, or data that can't be unpacked. */
function isOurFault(error: unknown): boolean {
  const namesAtFault = ['EEXIST', 'ENOTDIR', 'EISDIR', 'ENAMETOOLONG', 'EINVAL'];
  return error instanceof Error && 'syscall' in error && !namesAtFault.includes(codeOf(error) ?? '');
}
