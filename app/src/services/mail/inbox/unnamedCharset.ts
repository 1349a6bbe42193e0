import { isUtf8 } from 'node:buffer';

/** What Windows-1252 has where Latin-1 has nothing. Node's own decoder leaves it out. */
const BEYOND_LATIN_1 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ';

const readAsWindows = (bytes: Buffer): string =>
  bytes.toString('latin1').replace(/[\x80-\x9f]/g, (sign) => BEYOND_LATIN_1[sign.charCodeAt(0) - 0x80]!);

/** Older mail programs write names and subjects into the head as they are: what isn't UTF-8 there is Windows-1252. */
export function withReadableHead(mail: Buffer): Buffer {
  const blank = mail.toString('latin1').search(/\r?\n\r?\n/);
  const end = blank < 0 ? mail.length : blank;
  const head = mail.subarray(0, end);
  if (isUtf8(head)) return mail;
  const lines: Buffer[] = [];
  for (let at = 0; at < end; ) {
    const next = head.indexOf('\n', at) + 1 || end;
    const line = head.subarray(at, next);
    lines.push(isUtf8(line) ? line : Buffer.from(readAsWindows(line)));
    at = next;
  }
  return Buffer.concat([...lines, mail.subarray(end)]);
}
