import { randomUUID } from 'node:crypto';

export const READ = 0;
export const CUT = 1;

/** How far a look at a whole file has come. The thread that takes it sees it as well, and whether it shall end. */
export class LookProgress {
  readonly id = randomUUID();
  readonly marks = new Float64Array(new SharedArrayBuffer(2 * Float64Array.BYTES_PER_ELEMENT));
  /** Bytes of the file; 0 where no look is needed. */
  expected = 0;

  /** An interrupted look goes on where it was. */
  begin(size: number): void {
    this.expected = size;
    this.marks[CUT] = 0;
  }

  cut(): void {
    this.marks[CUT] = 1;
  }

  get read(): number {
    return this.marks[READ]!;
  }
}
