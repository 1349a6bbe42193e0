/**
 * Encodes texts as QR codes (ISO/IEC 18004) of the second level: a seventh of them may be spoilt. For each size from 1 to
 * 40 these are the check bytes of a block, and the number of blocks.
 */
const CHECKS = [
  10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26, 26, 28, 28, 28, 28, 28, 28, 28, 28,
  28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28,
];
const BLOCKS = [
  1, 1, 1, 2, 2, 4, 4, 4, 5, 5, 5, 8, 9, 9, 10, 10, 11, 13, 14, 16, 17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33, 35,
  37, 38, 40, 43, 45, 47, 49,
];

/** Rows of modules, true for dark ones; undefined ones are free for the text. */
type Grid = (boolean | undefined)[][];

/** The code's modules, true for dark ones, without the light margin of four; none for more than any code can hold. */
export function qrCode(text: string): boolean[][] {
  const bytes = new TextEncoder().encode(text);
  for (let size = 1; size <= 40; size++) {
    const grid = drawPatterns(size);
    const room = grid.flat().filter((module) => module === undefined).length >> 3;
    const message = messageOf(bytes, size);
    const [checks, blocks] = [CHECKS[size - 1]!, BLOCKS[size - 1]!];
    if (message.length <= room - checks * blocks) return write(grid, withChecks(message, room, checks, blocks));
  }
  return [];
}

/** What all codes of a size have in common. */
function drawPatterns(size: number): Grid {
  const side = 17 + 4 * size;
  const grid: Grid = Array.from({ length: side }, () => Array(side).fill(undefined));
  const corners = [
    [3, 3],
    [side - 4, 3],
    [3, side - 4],
  ] as const;
  for (const [x, y] of corners) drawRings(grid, x, y, 4, [2, 4]);
  const places = alignmentPlaces(size, side);
  for (const x of places) for (const y of places) if (grid[y]![x] === undefined) drawRings(grid, x, y, 2, [1]);
  for (let i = 8; i < side - 8; i++) grid[6]![i] = grid[i]![6] = i % 2 === 0;
  writeFormat(grid, 0);
  if (size >= 7) writeSize(grid, size);
  return grid;
}

function drawRings(grid: Grid, x: number, y: number, reach: number, light: number[]) {
  for (let down = -reach; down <= reach; down++)
    for (let across = -reach; across <= reach; across++) {
      const row = grid[y + down];
      if (row && x + across in row) row[x + across] = !light.includes(Math.max(Math.abs(down), Math.abs(across)));
    }
}

function alignmentPlaces(size: number, side: number): number[] {
  if (size === 1) return [];
  const count = Math.floor(size / 7) + 2;
  const step = Math.floor((size * 8 + count * 3 + 5) / (count * 4 - 4)) * 2;
  return [6, ...Array.from({ length: count - 1 }, (_, i) => side - 7 - i * step)];
}

/** Where the mask is told, bit by bit, twice: in column 8 and in row 8, counted from either end. */
const FORMAT_DOWN = [0, 1, 2, 3, 4, 5, 7, 8, -7, -6, -5, -4, -3, -2, -1];
const FORMAT_ACROSS = [-1, -2, -3, -4, -5, -6, -7, -8, 7, 5, 4, 3, 2, 1, 0];

function writeFormat(grid: Grid, mask: number) {
  const side = grid.length;
  const bits = withRemainder(mask, 0x537, 10) ^ 0x5412;
  for (const [i, down] of FORMAT_DOWN.entries())
    grid[(down + side) % side]![8] = grid[8]![(FORMAT_ACROSS[i]! + side) % side] = isSet(bits, i);
  grid[side - 8]![8] = true;
}

function writeSize(grid: Grid, size: number) {
  const bits = withRemainder(size, 0x1f25, 12);
  for (let i = 0; i < 18; i++) {
    const [far, near] = [grid.length - 11 + (i % 3), Math.floor(i / 3)];
    grid[far]![near] = grid[near]![far] = isSet(bits, i);
  }
}

const isSet = (bits: number, place: number) => ((bits >> place) & 1) === 1;

function withRemainder(value: number, divisor: number, digits: number): number {
  let rest = value;
  for (let i = 0; i < digits; i++) rest = (rest << 1) ^ ((rest >> (digits - 1)) * divisor);
  return (value << digits) | rest;
}

/** The text with its length before it. */
function messageOf(bytes: Uint8Array, size: number): number[] {
  const length = bytes.length.toString(16).padStart(size < 10 ? 2 : 4, '0');
  const text = [...bytes].map((byte) => byte.toString(16).padStart(2, '0'));
  return `4${length}${text.join('')}0`.match(/../g)!.map((byte) => Number.parseInt(byte, 16));
}

/** Fills up the room, and deals message and check bytes out in blocks, so that a stain hurts each of them only a little. */
function withChecks(message: number[], room: number, checks: number, count: number): number[] {
  const bytes = [...message];
  while (bytes.length < room - checks * count) bytes.push(bytes.length % 2 === message.length % 2 ? 0xec : 0x11);

  const short = Math.floor(room / count) - checks;
  const longOnes = room % count;
  const blocks = Array.from({ length: count }, (_, i) => {
    const length = i < count - longOnes ? short : short + 1;
    return bytes.splice(0, length);
  });
  const dealt = (piles: number[][]) => piles.at(-1)!.flatMap((_, i) => piles.flatMap((pile) => pile[i] ?? []));
  return [...dealt(blocks), ...dealt(blocks.map((block) => checksOf(block, checks)))];
}

/** Reed and Solomon's: what is left when the block, as a polynomial, is divided. */
function checksOf(block: number[], count: number): number[] {
  const divisor = divisorOf(count);
  let rest: number[] = Array(count).fill(0);
  for (const byte of block) {
    const factor = byte ^ rest[0]!;
    rest = divisor.map((part, i) => multiply(part, factor) ^ (rest[i + 1] ?? 0));
  }
  return rest;
}

function divisorOf(degree: number): number[] {
  let parts: number[] = [...Array(degree - 1).fill(0), 1];
  for (let i = 0, root = 1; i < degree; i++, root = multiply(root, 2))
    parts = parts.map((part, place) => multiply(part, root) ^ (parts[place + 1] ?? 0));
  return parts;
}

/** In the field of 256 numbers. */
function multiply(one: number, other: number): number {
  let product = 0;
  for (let i = 7; i >= 0; i--) product = (product << 1) ^ ((product >> 7) * 0x11d) ^ (((other >> i) & 1) * one);
  return product;
}

/** Writes the bytes where there is room, under the mask that leaves the fewest shapes that readers stumble over. */
function write(grid: Grid, bytes: number[]): boolean[][] {
  const free = freePlaces(grid);
  const codes = MASKS.map((mask, number) => {
    const code = grid.map((row) => row.map(Boolean));
    for (const [i, [x, y]] of free.entries())
      code[y]![x] = isSet(bytes[i >> 3] ?? 0, 7 - (i & 7)) !== (mask(x, y) === 0);
    writeFormat(code, number);
    return { code, flaws: flawsOf(code) };
  });
  return codes.reduce((best, one) => (one.flaws < best.flaws ? one : best)).code;
}

/** Up and down in columns of two, from the right. */
function freePlaces(grid: Grid): [x: number, y: number][] {
  const places: [number, number][] = [];
  const rows = [...grid.keys()];
  // The column of the time pattern isn't counted.
  for (let right = grid.length - 1; right > 0; right -= right === 8 ? 3 : 2) {
    rows.reverse();
    for (const y of rows) for (const x of [right, right - 1]) if (grid[y]![x] === undefined) places.push([x, y]);
  }
  return places;
}

const MASKS: ((x: number, y: number) => number)[] = [
  (x, y) => (x + y) % 2,
  (_, y) => y % 2,
  (x) => x % 3,
  (x, y) => (x + y) % 3,
  (x, y) => (Math.floor(x / 3) + Math.floor(y / 2)) % 2,
  (x, y) => ((x * y) % 2) + ((x * y) % 3),
  (x, y) => (((x * y) % 2) + ((x * y) % 3)) % 2,
  (x, y) => (((x + y) % 2) + ((x * y) % 3)) % 2,
];

/** Long runs, blocks, what looks like a corner, and more of one colour than of the other. */
function flawsOf(code: boolean[][]): number {
  const columns = code.map((_, x) => code.map((row) => row[x]!));
  const lines = [...code, ...columns].map((line) => line.map(Number).join(''));
  const found = (shape: RegExp) => lines.flatMap((line) => line.match(shape) ?? []);
  const runs = found(/0{5,}|1{5,}/g).reduce((sum, run) => sum + run.length - 2, 0);
  const corners = found(/(?=10111010000|00001011101)/g).length;
  const blocks = code.flatMap((row, y) =>
    row.filter((dark, x) => [row[x + 1], code[y + 1]?.[x], code[y + 1]?.[x + 1]].every((other) => other === dark)),
  ).length;
  const dark = code.flat().filter(Boolean).length / code.length ** 2;
  return runs + 3 * blocks + 40 * corners + 10 * Math.floor(20 * Math.abs(dark - 0.5));
}
