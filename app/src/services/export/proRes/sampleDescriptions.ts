/*
 * Finds the sample descriptions of a film, changes the vendor in those of ProRes 4444, and tells
 * the frame step which descriptions of a track are of that kind. Both ways read the entries of a
 * table as atoms, one behind the other. The vendor is replaced by one of the same length, so
 * nothing moves.
 */
import { writeSync } from 'node:fs';
import { type Atom, atomsBetween, type Mov, readAtomHeader, readExact } from './atoms.ts';

const PRORES_4444_SAMPLE_ENTRY = 'ap4h';
const FFMPEG_VENDOR = 'FFMP';
const APPLE_VENDOR = 'appl';
const VENDOR_OFFSET = 20;
/**
 * Only these are searched for description tables. The payload of other atoms isn't made of atoms
 * the search needs, and media data could be taken for headers.
 */
const CONTAINER_ATOMS = ['moov', 'trak', 'mdia', 'minf', 'stbl', 'edts', 'dinf', 'moof', 'traf', 'udta'];

/** Names Apple as the maker of every ProRes 4444 description, and says how many were changed. */
export function patchVendors(mov: Mov, fileSize: number): number {
  // All entries are read before the first is changed, so a broken table stops the work while the
  // film is still as it was.
  const entries = [...descriptionTables(mov, 0, fileSize)]
    .flatMap((table) => readSampleEntries(mov, table).entries)
    .filter(isProRes4444);
  if (entries.length === 0) throw new Error('Could not locate a ProRes 4444 MOV sample entry');
  return entries.filter((entry) => patchVendor(mov, entry)).length;
}

/** Which descriptions of a track are ProRes 4444, counted from 1. */
export function readSampleDescriptionIndexes(mov: Mov, table: Atom): Set<number> {
  const { entries, end } = readSampleEntries(mov, table);
  if (end !== table.end) throw new Error('MOV sample description table has an invalid boundary');
  // Other kinds keep their place in the count: ap4h, apch, ap4h gives 1 and 3.
  return new Set(entries.flatMap((entry, i) => (isProRes4444(entry) ? i + 1 : [])));
}

const isProRes4444 = ({ type }: Atom) => type === PRORES_4444_SAMPLE_ENTRY;

function* descriptionTables(mov: Mov, start: number, end: number): Generator<Atom> {
  for (const atom of atomsBetween(mov, start, end)) {
    if (atom.type === 'stsd') yield atom;
    else if (CONTAINER_ATOMS.includes(atom.type)) yield* descriptionTables(mov, atom.payloadStart, atom.end);
  }
}

function readSampleEntries(mov: Mov, table: Atom): { entries: Atom[]; end: number } {
  if (table.payloadStart + 8 > table.end) throw new Error('Invalid MOV sample description table');
  const count = readExact(mov, table.payloadStart, 8, 'MOV sample description table').readUInt32BE(4);
  const entries: Atom[] = [];
  let end = table.payloadStart + 8;
  // A count larger than the table ends in an error, because the next header no longer fits before
  // the table's end.
  while (entries.length < count) {
    const entry = readAtomHeader(mov, end, table.end);
    entries.push(entry);
    end = entry.end;
  }
  return { entries, end };
}

function patchVendor(mov: Mov, entry: Atom): boolean {
  const position = entry.start + VENDOR_OFFSET;
  if (position + 4 > entry.end) throw new Error('Invalid ProRes 4444 sample entry');
  const vendor = readExact(mov, position, 4, 'ProRes 4444 vendor field').toString('latin1');
  if (vendor === APPLE_VENDOR) return false;
  // A vendor that is neither of the two is left as it is, and the work stops.
  if (vendor !== FFMPEG_VENDOR) throw new Error(`Unexpected ProRes 4444 vendor field: ${vendor}`);
  writeSync(mov, APPLE_VENDOR, position, 'latin1');
  return true;
}
