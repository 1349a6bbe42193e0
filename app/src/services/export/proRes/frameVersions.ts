/*
 * Walks from the movie to its video tracks, finds their ProRes 4444 samples through the sample
 * tables and sets the version in the head of each frame. It overwrites two bytes in place, so
 * sizes and offsets in the file stay true. Samples are checked and changed one by one: an error at
 * a later one leaves the earlier ones changed.
 */
import { writeSync } from 'node:fs';
import { type Atom, atomsBetween, findChildAtom, findMovie, type Mov, readExact } from './atoms.ts';
import { readSampleDescriptionIndexes } from './sampleDescriptions.ts';
import { locateSamples, type Sample } from './sampleTables.ts';

const PRORES_FRAME_ATOM = 'icpf';
const FRAME_HEAD_BYTES = 12;
const VERSION_OFFSET = 10;
/** Decoders of Apple look for an alpha channel from this version on. */
const APPLE_PRORES_FRAME_VERSION = 1;

/** Raises the version in every ProRes 4444 frame, and says how many were changed. */
export function patchProResFrameVersions(mov: Mov, fileSize: number): number {
  const media = [...atomsBetween(mov, 0, fileSize)].filter(({ type }) => type === 'mdat');
  const movie = findMovie(mov, fileSize);
  let patched = 0;
  for (const track of atomsBetween(mov, movie.payloadStart, movie.end)) {
    if (track.type === 'trak') patched += patchVideoTrackFrameVersions(mov, track, media);
  }
  return patched;
}

function patchVideoTrackFrameVersions(mov: Mov, track: Atom, media: Atom[]): number {
  const about = findChildAtom(mov, track, 'mdia');
  // Sound and other tracks have sample tables too, but no frames to change.
  if (!isVideo(mov, findChildAtom(mov, about, 'hdlr'))) return 0;
  const table = findChildAtom(mov, findChildAtom(mov, about, 'minf'), 'stbl');
  const descriptions = findChildAtom(mov, table, 'stsd');
  const proRes = descriptions ? readSampleDescriptionIndexes(mov, descriptions) : new Set();
  if (proRes.size === 0) return 0;

  const [chunks, sizes, ...places] = ['stsc', 'stsz', 'stco', 'co64'].map((type) => findChildAtom(mov, table, type));
  // Chunk offsets come in 4 bytes (stco) or in 8 (co64). The first kind found is taken.
  const offsets = places.find((found) => found);
  if (!chunks || !sizes || !offsets) throw new Error('ProRes 4444 MOV is missing required sample tables');
  let patched = 0;
  for (const sample of locateSamples(mov, { chunks, sizes, offsets })) {
    // A track can mix descriptions, so each sample is asked for its own.
    if (proRes.has(sample.description) && patchProResFrameVersion(mov, sample, media)) patched += 1;
  }
  return patched;
}

function isVideo(mov: Mov, handler: Atom | undefined): boolean {
  // The kind of media is in bytes 8 to 11 of the payload, so a shorter handler can't tell it and
  // counts as no video.
  if (!handler || handler.end - handler.payloadStart < 12) return false;
  return readExact(mov, handler.payloadStart, 12, 'MOV media handler').toString('latin1', 8) === 'vide';
}

function patchProResFrameVersion(mov: Mov, { start, size }: Sample, media: Atom[]): boolean {
  // The whole sample has to lie within one mdat atom. Otherwise a wrong offset could lead the
  // write into the movie's own tables.
  if (!media.some(({ payloadStart, end }) => start >= payloadStart && start + size <= end))
    throw new Error('ProRes 4444 sample does not point to MOV media data');
  if (size < FRAME_HEAD_BYTES) throw new Error('Invalid ProRes 4444 frame sample');
  const head = readExact(mov, start, FRAME_HEAD_BYTES, 'ProRes 4444 frame header');
  if (head.toString('latin1', 4, 8) !== PRORES_FRAME_ATOM)
    throw new Error('ProRes 4444 frame is missing its QuickTime frame header');
  // The head has the frame's size in bytes 0 to 3, icpf in 4 to 7, the header's size in 8 and 9
  // and the version in 10 and 11. A header below 12 bytes would not reach as far as the version.
  const [frameSize, headerSize] = [head.readUInt32BE(0), head.readUInt16BE(8)];
  if (frameSize < headerSize || frameSize > size || headerSize < FRAME_HEAD_BYTES)
    throw new Error('Invalid ProRes 4444 frame header size');
  // Only version 0 is raised. A frame with any other keeps it and isn't counted, so a second run
  // changes nothing.
  if (head.readUInt16BE(VERSION_OFFSET) !== 0) return false;
  writeSync(mov, Uint8Array.of(0, APPLE_PRORES_FRAME_VERSION), 0, 2, start + VERSION_OFFSET);
  return true;
}
