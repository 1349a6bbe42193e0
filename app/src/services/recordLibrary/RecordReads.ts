import { connectionError } from './failures.ts';
import type { RecordLine, RecordValue } from './RecordLine.ts';

const ANSWER_MS = 15_000;
const OPTIONAL_MS = 2500;

/** Which value of a record is the answer; what comes before it is still being worked out. */
export type Accepts = (value: RecordValue) => boolean;

export interface ReadOptions {
  /** Without an answer there is nothing, and that soon. */
  optional?: boolean;
  /** Takes as long as the library works on it: when it is late, nothing else has failed. */
  rendered?: boolean;
}

interface PendingRead {
  answer: Promise<RecordValue | undefined>;
  accepts: Accepts;
  settle(answer?: RecordValue): void;
  fail(error: unknown): void;
}

/** Records that somebody waits for. Who asks for the same one gets the same answer. */
export class RecordReads {
  private readonly pending = new Map<string, PendingRead>();

  constructor(
    private readonly line: RecordLine,
    /** The library is silent about something that it has to know. */
    private readonly onSilence: () => void,
  ) {}

  has(name: string): boolean {
    return this.pending.has(name);
  }

  read(name: string, accepts: Accepts, options: ReadOptions): Promise<RecordValue | undefined> {
    const known = this.pending.get(name) ?? this.begin(name, accepts, options);
    return known.answer;
  }

  private begin(name: string, accepts: Accepts, { optional = false, rendered = false }: ReadOptions): PendingRead {
    const late = () => {
      if (optional && this.line.isOpen) return read.settle();
      read.fail(connectionError('Record library request timed out'));
      if (!optional && !rendered) this.onSilence();
    };
    const timer = setTimeout(late, optional ? OPTIONAL_MS : ANSWER_MS);
    const read = { accepts } as PendingRead;
    read.answer = new Promise((settle, fail) => Object.assign(read, { settle, fail }));
    const end = () => {
      clearTimeout(timer);
      this.pending.delete(name);
      // the library keeps no record ready that nobody waits for
      if (this.line.isOpen) this.line.send('R', 'US', name);
    };
    read.answer.then(end, end);
    this.pending.set(name, read);
    try {
      this.line.send('R', 'S', name);
    } catch (error) {
      read.fail(error);
    }
    return read;
  }

  take(name: string, text: string): void {
    const read = this.pending.get(name);
    if (!read) return;
    const value: RecordValue = JSON.parse(text);
    if (read.accepts(value)) read.settle(value);
  }

  failAll(error: Error): void {
    for (const { fail } of this.pending.values()) fail(error);
  }
}
