import { serializeError } from '../utils/errors.ts';

const EXIT_DELAY_MS = 25;

export interface ParentChannel<Out> {
  post(message: Out): void;
  /** Tells the parent why this process can't go on, and ends it. */
  fatal(error: unknown, fallbackCode: string): void;
  /** Ends the process once the last message is on its way. */
  exitSoon(code: number): void;
}

/**
 * The helper's side of its channel to the engine. Whatever goes wrong unhandled is told as `fatal` before the
 * process ends, after what must be done before; and the process never outlives its parent.
 */
export function openParentChannel<In extends { type: string }, Out>(
  codes: { uncaught: string; rejection: string },
  receive: (message: In) => void,
  beforeFatal = () => {},
): ParentChannel<Out> {
  if (!process.send) {
    process.stderr.write('This script runs as a helper process of Torva Graphics only.\n');
    process.exit(1);
  }
  const post = (message: unknown) => {
    if (process.connected) process.send?.(message, undefined, undefined, () => {});
  };
  const exitSoon = (code: number) => void setTimeout(() => process.exit(code), EXIT_DELAY_MS);
  const fatal = (error: unknown, fallbackCode: string) => {
    beforeFatal();
    post({ type: 'fatal', error: serializeError(error, fallbackCode) });
    exitSoon(1);
  };
  process.on('uncaughtException', (error) => fatal(error, codes.uncaught));
  process.on('unhandledRejection', (error) => fatal(error, codes.rejection));
  process.on('disconnect', () => process.exit(0));
  if (!process.connected) process.exit(0); // the parent went while this process was still loading
  process.on('message', (message) => {
    if (typeof message === 'object' && message !== null) receive(message as In);
  });
  return { post, fatal, exitSoon };
}
