import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

/** What stands before a sealed text. */
export const NONCE_BYTES = 12;
export const TAG_BYTES = 16;

/** Encrypts a text with AES-256-GCM: nonce, tag and the sealed text in one piece. */
export function seal(text: string, key: Buffer): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
}

/** Fails with another key, and when a bit was changed. */
export function unseal(sealed: Buffer, key: Buffer): string {
  const text = NONCE_BYTES + TAG_BYTES;
  const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
  decipher.setAuthTag(sealed.subarray(NONCE_BYTES, text));
  return decipher.update(sealed.subarray(text), undefined, 'utf8') + decipher.final('utf8');
}
