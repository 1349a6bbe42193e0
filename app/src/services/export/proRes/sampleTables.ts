/*
 * Works out where each sample of a track lies, from three tables: the sizes of the samples, how
 * many of them each chunk has, and where the chunks begin. Samples follow one another within a
 * chunk without gaps, so a start is the chunk's offset plus the sizes before it. The tables are
 * read when the first sample is asked for. Whether samples and chunks come out even shows only on
 * the way, after earlier samples have been handed out.
 */
import { type Atom, type Mov, readExact } from './atoms.ts';

/**
 * Holds for the chunks from firstChunk, counted from 1, up to the one before the next entry's.
 */
interface ChunkEntry {
  firstChunk: number;
  samplesPerChunk: number;
  description: number;
}

export interface Sample {
  start: number;
  size: number;
  /** Which description it has, counted from 1. */
  description: number;
}

export interface SampleTables {
  chunks: Atom;
  sizes: Atom;
  offsets: Atom;
}

/** Where each sample of a track lies. */
export function* locateSamples(mov: Mov, tables: SampleTables): Generator<Sample> {
  const sizes = readSampleSizes(mov, tables.sizes);
  const entries = readSampleToChunkEntries(mov, tables.chunks);
  const offsets = readChunkOffsets(mov, tables.offsets);
  let placed = 0;
  let entry = 0;
  for (const [i, offset] of offsets.entries()) {
    if (placed === sizes.length) throw new Error('MOV chunk table contains unused video chunks');
    // With entries for chunk 1 (two samples each) and chunk 3 (one each), three chunks take
    // samples 0 and 1, 2 and 3, then 4. At the third chunk i is 2, and 3 <= 3 moves on to the
    // second entry.
    while (entries[entry + 1] && entries[entry + 1]!.firstChunk <= i + 1) entry += 1;
    const { samplesPerChunk, description } = entries[entry]!;
    // At the end fewer may be left than the entry says. The slice is then shorter, and that is
    // accepted.
    const inChunk = sizes.slice(placed, placed + samplesPerChunk);
    let start = offset;
    for (const size of inChunk) {
      yield { start, size, description };
      start += size;
    }
    placed += inChunk.length;
  }
  if (placed < sizes.length) throw new Error('MOV chunk table does not cover all video samples');
}

/** A table that begins with a head, the last four bytes of which say how many entries follow. */
interface Layout {
  name: string;
  entries: string;
  headBytes: number;
  entryBytes: number;
}

function readTable(mov: Mov, atom: Atom, { name, entries, headBytes, entryBytes }: Layout): Buffer[] {
  const count = readExact(mov, atom.payloadStart, headBytes, name).readUInt32BE(headBytes - 4);
  const start = atom.payloadStart + headBytes;
  // Compared with the atom before anything is read, so a wild count doesn't ask for gigabytes of
  // memory.
  if (start + count * entryBytes > atom.end) throw new Error(`Invalid ${name}`);
  const bytes = readExact(mov, start, count * entryBytes, entries);
  return Array.from({ length: count }, (_, i) => bytes.subarray(i * entryBytes, (i + 1) * entryBytes));
}

function readSampleSizes(mov: Mov, atom: Atom): number[] {
  const head = readExact(mov, atom.payloadStart, 12, 'MOV sample size table');
  const [size, count] = [head.readUInt32BE(4), head.readUInt32BE(8)];
  if (count === 0) throw new Error('ProRes 4444 MOV has no video samples');
  // A common size above 0 holds for all samples, and no list follows. With 0 each sample has its
  // own entry.
  if (size > 0) return Array(count).fill(size);
  const layout = { name: 'MOV sample size table', entries: 'MOV sample sizes', headBytes: 12, entryBytes: 4 };
  return readTable(mov, atom, layout).map((entry) => entry.readUInt32BE());
}

function readSampleToChunkEntries(mov: Mov, atom: Atom): ChunkEntry[] {
  const name = 'MOV sample-to-chunk table';
  const layout = { name, entries: 'MOV sample-to-chunk entries', headBytes: 8, entryBytes: 12 };
  const entries = readTable(mov, atom, layout).map((entry) => ({
    firstChunk: entry.readUInt32BE(0),
    samplesPerChunk: entry.readUInt32BE(4),
    description: entry.readUInt32BE(8),
  }));
  // The first entry must begin at chunk 1, so that every chunk has one, and the later ones must
  // rise, since the search above only goes forward. A chunk without samples is refused.
  const isSound = ({ firstChunk, samplesPerChunk }: ChunkEntry, i: number) =>
    samplesPerChunk > 0 && (i === 0 ? firstChunk === 1 : firstChunk > entries[i - 1]!.firstChunk);
  if (entries.length === 0 || !entries.every(isSound)) throw new Error('Invalid MOV sample-to-chunk entries');
  return entries;
}

function readChunkOffsets(mov: Mov, atom: Atom): number[] {
  const isLong = atom.type === 'co64';
  const layout = {
    name: 'MOV chunk offset table',
    entries: 'MOV chunk offsets',
    headBytes: 8,
    entryBytes: isLong ? 8 : 4,
  };
  const offsets = readTable(mov, atom, layout).map((entry) =>
    isLong ? Number(entry.readBigUInt64BE()) : entry.readUInt32BE(),
  );
  // Offsets of 8 bytes can be larger than a number holds exactly, and a rounded one would point
  // beside the frame.
  if (!offsets.every(Number.isSafeInteger)) throw new Error('MOV chunk offset exceeds the safe integer range');
  return offsets;
}
