import type { Request, RequestHandler } from 'express';
import { isDesktopRuntime } from '../config/index.ts';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import { callerInTurn } from '../utils/web/countedAs.ts';
import { type Passing, untilAnswered } from './strangersInLine.ts';

const AT_ONCE = 5;
type Lines = Map<string, FairQueue>;
/** A graphic waits for others on their way at most, and never for what is being worked at. */
const [arriving, untilTheirAnswer]: [Lines, Lines] = [new Map(), new Map()];

/**
 * Takes what an account sends into the memory, a few things at once: one account of the hosted service alone could fill
 * it. The next ones wait on their way, where they need none.
 */
export const inOwnLine = (request: Request, take: () => Promise<void>) => inLineOf(arriving, request, take);

async function inLineOf(lines: Lines, request: Request, take: () => Promise<void>): Promise<void> {
  if (isDesktopRuntime()) return take();
  const caller = callerInTurn(request);
  const line = lines.get(caller) ?? new FairQueue({ atOnce: AT_ONCE, ofOne: 1, ofAll: Infinity });
  lines.set(caller, line);
  try {
    await line.run(crypto.randomUUID(), take); // things of one name would come one after the other
  } finally {
    if (line.all === 0) lines.delete(caller);
  }
}

/** Hanging up doesn't end what was begun. */
const LONGEST_WORK_MS = 60_000;

/** The same for what stays in the memory until the request is answered. */
export function inOwnLineUntilAnswered(passing: Passing, take: () => Promise<void>): void {
  const [request, , next] = passing;
  const goOn = () => void take().then(() => next(), next);
  void inLineOf(untilTheirAnswer, request, () => untilAnswered(passing, goOn, LONGEST_WORK_MS));
}

const LONGEST_SILENCE_MS = 60_000;

/** What is cut off on its way without a word would keep its place for ever. */
export async function unlessSilent<Taken>(request: Request, taking: Promise<Taken>): Promise<Taken> {
  request.setTimeout(LONGEST_SILENCE_MS, () => request.destroy());
  try {
    return await taking;
  } finally {
    request.setTimeout(0);
  }
}

export function takeWith(read: RequestHandler, [request, response]: Passing): Promise<void> {
  const taking = new Promise<void>((taken, failed) => {
    read(request, response, (error) => (error ? failed(error) : taken()));
  });
  return unlessSilent(request, taking);
}
