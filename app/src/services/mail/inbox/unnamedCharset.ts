import { isUtf8 } from 'node:buffer';

/** What Windows-1252 has where Latin-1 has nothing. Node's own decoder leaves it out. */
const BEYOND_LATIN_1 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ';

const readAsWindows = (bytes: Buffer): string =>
  bytes.toString('latin1').replace(/[\x80-\x9f]/g, (sign) => BEYOND_LATIN_1[sign.charCodeAt(0) - 0x80]!);

/** Seven bits in which older Japanese mail programs write, between the signs that begin and end it. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are those signs
const JAPANESE = /\x1b(?:\$[@B]|\(I)[^\x1b\n]*(?:\x1b\([BJ])?/g;

const readJapanese = (text: string): string =>
  text.replace(JAPANESE, (written) => new TextDecoder('iso-2022-jp').decode(Buffer.from(written)));

/** Older mail programs write names and subjects into the head as they are: what isn't UTF-8 there is Windows-1252. */
export function withReadableHead(mail: Buffer): Buffer {
  const blank = mail.toString('latin1').search(/\r?\n\r?\n/);
  const end = blank < 0 ? mail.length : blank;
  const head = mail.subarray(0, end);
  const lines: Buffer[] = [];
  for (let at = 0; at < end; ) {
    const next = head.indexOf('\n', at) + 1 || end;
    const line = head.subarray(at, next);
    lines.push(Buffer.from(readJapanese(isUtf8(line) ? line.toString() : readAsWindows(line))));
    at = next;
  }
  return Buffer.concat([...lines, mail.subarray(end)]);
}

export const UNREADABLE = '\uFFFD';
/** The same sign, read as Windows-1252: the writer himself had it there. */
const WAS_WRITTEN = 'ï¿½';
const READABLE_LETTER = /[^\0-\x7f\uFFFD]/;

/**
 * A text that was read as UTF-8, with the lines of it that aren't, as they read in Windows-1252. Texts of several
 * writers can stand in one mail, and a single letter that was cut in two makes no other character set of the rest.
 */
export function readableText(text: string, asWindows: string): string {
  const [lines, others] = [text.split('\n'), asWindows.split('\n')];
  // HTML that was made text is folded by its length
  if (lines.length !== others.length) return readJapanese(asWindows);
  const isUtf8 = (line: string, at: number) =>
    !line.includes(UNREADABLE) || READABLE_LETTER.test(line) || others[at]!.includes(WAS_WRITTEN);
  return readJapanese(lines.map((line, at) => (isUtf8(line, at) ? line : others[at]!)).join('\n'));
}
