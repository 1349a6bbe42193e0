/*
 * Reads the headers of QuickTime atoms and walks from one to the next, without loading what they
 * contain. A search looks through one level only, so callers go down step by step, handing each
 * atom found to the next search. Every atom is checked against the end of its parent before it is
 * handed out.
 */
import { readSync } from 'node:fs';

/** A piece of a QuickTime file. All positions are those of the file. */
export interface Atom {
  type: string;
  start: number;
  size: number;
  headerSize: number;
  payloadStart: number;
  end: number;
}

/** An open file. */
export type Mov = number;

const HEADER_BYTES = 8;
const LONG_HEADER_BYTES = 16;

/**
 * One read may bring fewer bytes than asked for, so it repeats until all are there. The end of the
 * file before that is an error, never a shorter result.
 */
export function readExact(mov: Mov, start: number, length: number, what: string): Buffer {
  const bytes = Buffer.alloc(length);
  for (let done = 0; done < length; ) {
    const count = readSync(mov, bytes, done, length - done, start + done);
    if (count === 0) throw new Error(`Could not read ${what}`);
    done += count;
  }
  return bytes;
}

export function readAtomHeader(mov: Mov, start: number, parentEnd: number): Atom {
  if (parentEnd - start < HEADER_BYTES) throw new Error('Invalid MOV atom header');
  const header = readExact(mov, start, HEADER_BYTES, 'MOV atom header');
  const type = header.toString('latin1', 4);
  const told = header.readUInt32BE(0);
  const headerSize = told === 1 ? LONG_HEADER_BYTES : HEADER_BYTES;
  // A told size of 1 means that the real one follows in 8 bytes, and 0 that the atom reaches to
  // the end of its parent.
  const size = told === 1 ? readLongSize(mov, start + HEADER_BYTES) : told || parentEnd - start;
  const end = start + size;
  // An atom smaller than its own header would let the walk stand still or step into the header
  // again.
  if (size < headerSize || end > parentEnd) throw new Error(`Invalid ${type} MOV atom size`);
  return { type, start, size, headerSize, payloadStart: start + headerSize, end };
}

function readLongSize(mov: Mov, start: number): number {
  const size = Number(readExact(mov, start, 8, 'extended MOV atom header').readBigUInt64BE());
  // Beyond 2^53 - 1 a number can't hold every integer, and positions would be off.
  if (!Number.isSafeInteger(size)) throw new Error('MOV atom is too large to inspect safely');
  return size;
}

/** One after the other, as they fill the place from start to end. */
export function* atomsBetween(mov: Mov, start: number, end: number): Generator<Atom> {
  for (let position = start; position < end; ) {
    const atom = readAtomHeader(mov, position, end);
    yield atom;
    position = atom.end;
  }
}

function findAtomBetween(mov: Mov, start: number, end: number, type: string): Atom | undefined {
  for (const atom of atomsBetween(mov, start, end)) if (atom.type === type) return atom;
  return undefined;
}

/**
 * Without a parent there is no child, so searches can be nested and only the last result needs a
 * look.
 */
export function findChildAtom(mov: Mov, parent: Atom | undefined, type: string): Atom | undefined {
  return parent && findAtomBetween(mov, parent.payloadStart, parent.end, type);
}

export function findMovie(mov: Mov, fileSize: number): Atom {
  const movie = findAtomBetween(mov, 0, fileSize, 'moov');
  if (!movie) throw new Error('Could not locate the MOV movie atom');
  return movie;
}
