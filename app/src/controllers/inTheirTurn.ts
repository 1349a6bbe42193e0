import type { Request } from 'express';
import { SignInAttempts } from '../services/SignInAttempts.ts';
import { countedAs } from '../utils/web/countedAs.ts';

const attempts = new SignInAttempts();

/** For all that hashes a password or a code: whichever way in somebody tries, his failures count together. */
export const inTheirTurn = <Result>(request: Request, account: string, prove: () => Promise<Result>) =>
  attempts.run(countedAs(request), account, prove);
