import bcrypt from 'bcrypt';

const HASH_COST = 10;
const NO_HASH = '$2b$10$EIsHNJToeYEpwb/blq0D5eXmndGkZs52xph4k1n1GQiQ1UAZcjSsy';

/** For recovery codes too. */
export const hashPassword = (password: string): Promise<string> => bcrypt.hash(password, HASH_COST);

/** Whoever guesses at an account that doesn't exist, or has no password, waits as long as at any other. */
export async function isPasswordOf(hash: string | null | undefined, password: string): Promise<boolean> {
  const matches = await bcrypt.compare(password, hash || NO_HASH).catch(() => false);
  return Boolean(hash) && matches;
}
