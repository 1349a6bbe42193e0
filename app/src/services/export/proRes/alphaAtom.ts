/*
 * Adds the ALFA atom to the movie's user data, or new user data around it, and then corrects the
 * sizes of the atoms that hold it. The file grows, and the size passed in is the one from before,
 * so this has to come after the steps that work with the same number. The movie must be the last
 * atom: then no media data moves, and the chunk offsets, which count from the start of the file,
 * stay right.
 */
import { fstatSync, writeSync } from 'node:fs';
import { type Atom, findChildAtom, findMovie, type Mov, readExact } from './atoms.ts';

const QUICKTIME_ALPHA_PAYLOAD = Buffer.from([1, 1, 0, 0, 0, 0, 0, 0, 0, 0]);
const QUICKTIME_ALPHA_ATOM = makeAtom('ALFA', QUICKTIME_ALPHA_PAYLOAD);
const PIECE_BYTES = 1024 * 1024;
const LARGEST_SHORT_SIZE = 0xffffffff;

/** Says in the movie's user data that the film has an alpha channel; false when that stands there already. */
export function addQuickTimeAlphaAtom(mov: Mov, fileSize: number): boolean {
  const movie = findMovie(mov, fileSize);
  if (movie.end !== fileSize)
    throw new Error('Cannot safely add QuickTime alpha metadata unless the MOV movie atom is the final atom');
  const userData = findChildAtom(mov, movie, 'udta');
  if (findChildAtom(mov, userData, 'ALFA')) return false;
  const added = userData ? QUICKTIME_ALPHA_ATOM : makeAtom('udta', QUICKTIME_ALPHA_ATOM);
  // The new atom goes to the end of the user data, so both the user data and the movie grow by 18
  // bytes. Without user data the movie alone grows, by 26.
  if (userData) {
    insertWithinFile(mov, added, userData.end);
    updateAtomSize(mov, userData, added.length);
  } else insertAtEndOfFile(mov, added, movie.end);
  updateAtomSize(mov, movie, added.length);
  return true;
}

function makeAtom(type: string, payload: Buffer): Buffer {
  const header = Buffer.alloc(8);
  header.writeUInt32BE(header.length + payload.length);
  header.write(type, 4, 'latin1');
  return Buffer.concat([header, payload]);
}

function insertAtEndOfFile(mov: Mov, bytes: Buffer, end: number): void {
  if (fstatSync(mov).size !== end)
    throw new Error('Cannot safely add QuickTime alpha metadata when the movie atom is not at the end of the file');
  writeWhole(mov, bytes, end);
}

/** What lies behind moves back from its end on, so that nothing is written over before it was read. */
function insertWithinFile(mov: Mov, bytes: Buffer, position: number): void {
  // A tail of 12 bytes moves in one pass, a longer one in pieces of 1 MiB. Each piece is in memory
  // before it is written, so its old and new places may overlap.
  for (let end = fstatSync(mov).size; end > position; ) {
    const start = Math.max(position, end - PIECE_BYTES);
    writeWhole(mov, readExact(mov, start, end - start, 'the MOV atoms behind the user data'), start + bytes.length);
    end = start;
  }
  writeWhole(mov, bytes, position);
}

function writeWhole(mov: Mov, bytes: Buffer, position: number): void {
  // One write may take fewer bytes than it was given, so it goes on from where the last one
  // stopped.
  for (let done = 0; done < bytes.length; ) done += writeSync(mov, bytes, done, bytes.length - done, position + done);
}

/**
 * Counts from the size read before the insertion. A size that was told as 0, up to the end,
 * becomes a plain number here.
 */
function updateAtomSize(mov: Mov, { type, start, size, headerSize }: Atom, added: number): void {
  const grown = size + added;
  if (!Number.isSafeInteger(grown)) throw new Error(`${type} MOV atom size exceeds the safe integer range`);
  // A long atom has a 1 in the short field, and its real size in the 8 bytes behind the type.
  const isLong = headerSize === 16;
  if (!isLong && grown > LARGEST_SHORT_SIZE) throw new Error(`${type} MOV atom exceeds the 32-bit atom size limit`);
  const field = Buffer.alloc(isLong ? 8 : 4);
  if (isLong) field.writeBigUInt64BE(BigInt(grown));
  else field.writeUInt32BE(grown);
  writeWhole(mov, field, isLong ? start + 8 : start);
}
