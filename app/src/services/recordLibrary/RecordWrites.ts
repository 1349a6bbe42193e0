import { randomBytes } from 'node:crypto';
import { EventEmitter, on } from 'node:events';
import { refusal } from '../../utils/errors.ts';
import { connectionError } from './failures.ts';
import type { RecordLine, RecordValue } from './RecordLine.ts';

const WRITE_MS = 15_000;

export interface WriteOptions {
  signal?: AbortSignal | undefined;
  /** Nobody may have written the record before. */
  isNew?: boolean;
}

/** Changes of records. Each is based on the version that was read just before, and holds only when nobody came between. */
export class RecordWrites {
  /** Hear every version of their record that the library tells, or why there will be none. */
  private readonly active = new Map<string, EventEmitter>();

  constructor(private readonly line: RecordLine) {}

  has(name: string): boolean {
    return this.active.has(name);
  }

  async change(
    name: string,
    transform: (current: RecordValue) => RecordValue,
    { signal, isNew = false }: WriteOptions,
  ): Promise<void> {
    signal?.throwIfAborted();
    const record = new EventEmitter();
    record.on('error', () => {}); // several can come at once, and only the first is waited for
    const versions = on(record, 'version') as AsyncIterator<[version: string, text: string]>;
    const fail = (error: unknown) => record.emit('error', error);
    const cancel = () => fail(signal?.reason);
    const timer = setTimeout(() => fail(connectionError('Record library write timed out')), WRITE_MS);
    signal?.addEventListener('abort', cancel);
    this.active.set(name, record);
    try {
      this.line.send('R', 'S', name);
      const [version, text] = (await versions.next()).value;
      if (!/^\d/.test(version) || (isNew && text !== '{}')) {
        throw connectionError('Record library upload asset already exists');
      }
      const value = JSON.stringify(transform(JSON.parse(text)));
      if (!isNew && value === text) return;
      const next = `${Number.parseInt(version, 10) + 1}-${randomBytes(8).toString('hex')}-${this.line.userId}`;
      this.line.send('R', 'U', name, next, value, version);
      const [stored] = (await versions.next()).value;
      if (stored !== next) throw refusal('Record library record changed concurrently; reload and try again', 409);
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      this.active.delete(name);
      if (this.line.isOpen) this.line.send('R', 'US', name);
    }
  }

  /** False when nobody here changes that record. */
  take(name: string, version: string, text: string): boolean {
    return this.active.get(name)?.emit('version', version, text) ?? false;
  }

  failAll(error: Error): void {
    for (const record of this.active.values()) record.emit('error', error);
  }
}
