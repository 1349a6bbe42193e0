/**
 * Encodes short texts as bars: product numbers as EAN-13, others as Code 128. The answer is the width of each bar and
 * gap in turn, without the light margin of ten; none for letters that bars can't say.
 */
export function barCode(text: string): number[] {
  const widths = isProductNumber(text) ? productBars(text.padStart(13, '0')) : textBars(text);
  return [...widths].map(Number);
}

/** Twelve or thirteen digits of which the last one checks the others. */
function isProductNumber(text: string): boolean {
  if (!/^\d{12,13}$/.test(text)) return false;
  const sum = [...text].reverse().reduce((sum, digit, i) => sum + Number(digit) * (i % 2 ? 3 : 1), 0);
  return sum % 10 === 0;
}

/** A gap, a bar, a gap and a bar for each digit; backwards they say another one. */
const DIGITS = ['3211', '2221', '2122', '1411', '1132', '1231', '1114', '1312', '1213', '3112'];
/** The first digit has no bars: it is told by which of the next six stand backwards. */
const FIRST_DIGIT = [
  0b000000, 0b001011, 0b001101, 0b001110, 0b010011, 0b011001, 0b011100, 0b010101, 0b010110, 0b011010,
];

function productBars(number: string): string {
  const [first, ...others] = [...number].map(Number) as [number, ...number[]];
  const digits = others.map((digit, i) => {
    const isBackwards = (FIRST_DIGIT[first]! >> (5 - i)) & 1;
    return isBackwards ? [...DIGITS[digit]!].reverse().join('') : DIGITS[digit]!;
  });
  return `111${digits.slice(0, 6).join('')}11111${digits.slice(6).join('')}111`;
}

/** What a sign means depends on the set: letters, or two digits at once. */
const [TO_DIGITS, TO_LETTERS, START_LETTERS, START_DIGITS] = [99, 100, 104, 105];
const END = '2331112';
const SIGNS =
  `212222 222122 222221 121223 121322 131222 122213 122312 132212 221213 221312 231212 112232 122132 122231 113222
  123122 123221 223211 221132 221231 213212 223112 312131 311222 321122 321221 312212 322112 322211 212123 212321 232121
  111323 131123 131321 112313 132113 132311 211313 231113 231311 112133 112331 132131 113123 113321 133121 313121 211331
  231131 213113 213311 213131 311123 311321 331121 312113 312311 332111 314111 221411 431111 111224 111422 121124 121421
  141122 141221 112214 112412 122114 122411 142112 142211 241211 221114 413111 241112 134111 111242 121142 121241 114212
  124112 124211 411212 421112 421211 212141 214121 412121 111143 111341 131141 114113 114311 411113 411311 113141 114131
  311141 411131 211412 211214 211232`.split(/\s+/);

function textBars(text: string): string {
  if (!/^[ -~]+$/.test(text)) return '';
  const pieces = text.split(/((?:\d\d){2,})/).filter(Boolean);
  const signs = pieces.flatMap((piece, i) => {
    const isDigits = /^(\d\d){2,}$/.test(piece);
    const change = isDigits ? [START_DIGITS, TO_DIGITS] : [START_LETTERS, TO_LETTERS];
    const values = isDigits ? piece.match(/../g)!.map(Number) : [...piece].map((letter) => letter.charCodeAt(0) - 32);
    return [change[i ? 1 : 0]!, ...values];
  });
  const check = signs.reduce((sum, sign, i) => sum + sign * Math.max(i, 1), 0) % 103;
  return [...signs, check].map((sign) => SIGNS[sign]).join('') + END;
}
