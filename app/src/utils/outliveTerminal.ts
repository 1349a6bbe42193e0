import { constants, openSync, writeSync } from 'node:fs';
import { isatty } from 'node:tty';
import { stripVTControlCharacters } from 'node:util';

const { O_NOCTTY, O_NONBLOCK, O_WRONLY } = constants;

/**
 * What this process prints never decides whether the programme goes on: a reader that has gone, or a terminal that was
 * told to hold its output, misses what is printed meanwhile.
 */
export function outliveTerminal(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  const terminal = process.platform === 'win32' ? undefined : openTerminal();
  if (terminal === undefined) return;
  for (const stream of [process.stdout, process.stderr]) {
    if (isatty(stream.fd)) stream.write = writer(terminal);
  }
}

/** The standard output of a terminal waits until the terminal takes it; opened anew like this it never does. */
function openTerminal(): number | undefined {
  try {
    return openSync('/dev/tty', O_WRONLY | O_NONBLOCK | O_NOCTTY);
  } catch {
    return undefined; // there is none: it runs in the background
  }
}

/** Some lines quote strangers, whose control characters would steer the terminal, and with some its clipboard. */
const harmless = (text: string) => stripVTControlCharacters(text).replace(/[^\P{Cc}\n\t]/gu, '');

function writer(terminal: number): typeof process.stdout.write {
  return (text: string | Uint8Array, encoding?: unknown, done?: () => void) => {
    try {
      writeSync(terminal, typeof text === 'string' ? Buffer.from(harmless(text)) : text);
    } catch {
      // it takes nothing at the moment
    }
    (typeof encoding === 'function' ? encoding : done)?.();
    return true;
  };
}
