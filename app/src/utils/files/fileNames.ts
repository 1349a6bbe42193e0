import { createHash } from 'node:crypto';

/** File systems take 255 bytes; temporary names beside the file need some of them. */
const LONGEST = 160;
const MARK = 8;

/**
 * A name that is safe in any file system and address: what is outside the allowed characters becomes "_".
 * Names of other alphabets, and those cut short, could then replace each other, so these get a mark of their own.
 */
export function plainFileName(name: string, allowed = 'A-Za-z0-9_-'): string {
  const text = name.normalize('NFC');
  const plain = text.replace(new RegExp(`[^${allowed}]`, 'g'), '_');
  if (plain.length <= LONGEST && /^\p{ASCII}*$/u.test(text)) return plain;
  const mark = createHash('sha256').update(text).digest('hex').slice(0, MARK);
  return `${plain.slice(0, LONGEST - MARK - 1)}-${mark}`;
}
