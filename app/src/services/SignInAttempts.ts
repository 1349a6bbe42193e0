import { codeOf, ServiceError } from '../utils/errors.ts';
import { LatestMap } from '../utils/kept/LatestMap.ts';
import { FairQueue } from '../utils/turns/FairQueue.ts';

const MOST_FAILURES = 10;
const WITHIN_MS = 5 * 60_000;
const REMEMBERED = 10_000;
/** No account has a longer address. */
const LONGEST_ADDRESS = 320;

const WRONG_PROOF = 'WRONG_PROOF';

/** A refusal that counts as a failed attempt. */
export const wrongProof = (message: string, statusCode = 400) =>
  new ServiceError(message, { statusCode, code: WRONG_PROOF });

/**
 * Lets people prove who they are. Each proof costs a tenth of a second of a processor that pictures and files need as
 * well, so it waits for its turn; and who fails ten times with one account has to wait, he alone and for that account.
 */
export class SignInAttempts {
  private readonly queue = new FairQueue({ atOnce: 2, ofOne: 20, ofAll: 100 });
  private readonly failures = new LatestMap<string, number[]>(REMEMBERED);

  async run<Result>(caller: string, account: string, prove: () => Promise<Result>): Promise<Result> {
    const who = `${caller} ${account.trim().toLowerCase().slice(0, LONGEST_ADDRESS)}`;
    this.refuseTired(who);
    return this.queue.run(caller, async () => {
      this.refuseTired(who);
      try {
        const result = await prove();
        this.failures.delete(who);
        return result;
      } catch (error) {
        if (codeOf(error) === WRONG_PROOF) this.note(who);
        throw error;
      }
    });
  }

  private refuseTired(who: string): void {
    const failures = this.failures.get(who) ?? [];
    const oldest = failures.at(-MOST_FAILURES);
    const wait = oldest === undefined ? 0 : Math.ceil((oldest + WITHIN_MS - performance.now()) / 1000);
    if (wait <= 0) return;
    const message = `Too many failed attempts. Try again in ${Math.ceil(wait / 60)} min`;
    throw new ServiceError(message, { statusCode: 429, retryAfter: wait });
  }

  private note(who: string): void {
    const failures = [...(this.failures.get(who) ?? []), performance.now()].slice(-MOST_FAILURES);
    this.failures.set(who, failures);
  }
}
