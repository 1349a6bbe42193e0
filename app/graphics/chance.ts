/** A number from 0 to 1 for each piece and purpose, the same on every output and in every export. */
export function chance(piece: number, purpose: number): number {
  const value = Math.sin(piece * 127.1 + purpose * 311.7) * 43_758.5;
  return value - Math.floor(value);
}
