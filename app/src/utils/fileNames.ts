import { createHash } from 'node:crypto';

/**
 * A name that is safe in any file system and address: what is outside the allowed characters becomes "_".
 * Names of other alphabets would then look alike and replace each other, so these also get a mark of their own.
 */
export function plainFileName(name: string, allowed = 'A-Za-z0-9_-'): string {
  const text = name.normalize('NFC');
  const plain = text.replace(new RegExp(`[^${allowed}]`, 'g'), '_');
  if (/^\p{ASCII}*$/u.test(text)) return plain;
  return `${plain}-${createHash('sha256').update(text).digest('hex').slice(0, 8)}`;
}
