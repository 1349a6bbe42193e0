import type { Readable } from 'node:stream';

/**
 * What comes in pieces, each put in its place as it comes: to join forty megabytes in the end would take the loop from
 * everybody for a tenth of a second.
 */
export async function inOnePiece(stream: Readable, most: number): Promise<Buffer> {
  const whole = Buffer.allocUnsafeSlow(most);
  let size = 0;
  for await (const piece of stream) size += (piece as Buffer).copy(whole, size);
  return whole.subarray(0, size);
}
