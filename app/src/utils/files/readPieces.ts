import { messageOf, refusal } from '../errors.ts';
import { parseForeignJson } from '../looseValues.ts';

const MOST_VALUES = 1_000_000;

/** The value of a long JSON body in the pieces that came: work for a thread. */
export function readPieces(pieces: Uint8Array[]): unknown {
  if (pieces.length === 0) return {};
  try {
    return parseForeignJson(Buffer.concat(pieces).toString(), MOST_VALUES);
  } catch (error) {
    throw refusal(messageOf(error));
  }
}
