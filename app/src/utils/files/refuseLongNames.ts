import { refusal } from '../errors.ts';

/** As long as an e-mail address can be. */
const LONGEST = 254;

/** Names stand in lists of everybody, and those of an account in its session's cookie, of which browsers keep 4 KB. */
export function refuseLongNames(...names: string[]): void {
  if (names.some(({ length }) => length > LONGEST))
    throw refusal(`Names and addresses can have at most ${LONGEST} characters`);
}
