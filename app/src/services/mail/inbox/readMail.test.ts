/*
 * Runs whole mail sources through `readMail` and compares the text, names and subjects that come
 * out. The sources are built as bytes, since the same letters in UTF-8, Latin-1 or Japanese
 * seven-bit form have to lead to the same words. Between them the cases cover named signs in HTML,
 * undeclared character sets, mails with parts by several writers, and HTML beside plain text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMail } from './readMail.ts';

test('a mail that is only HTML can be read as text, whatever its signs are called', async () => {
  // 1114112 is 0x110000, one past the last code point, so like 0 it ends as U+FFFD, while an
  // unknown name stays as written.
  const html =
    '<p>Gr&uuml;&szlig;e aus K&ouml;ln &ndash; it&#8217;s &#x201c;urgent&rdquo;</p><p>&lt;b&gt; &unknown; &#0; &#1114112;</p>';
  const mail = await readMail(Buffer.from(`From: ann@example.com\r\nContent-Type: text/html\r\n\r\n${html}`));
  assert.equal(mail?.text_body?.trim(), 'Grüße aus Köln – it’s “urgent”\n\n<b> &unknown; \uFFFD \uFFFD');
});

test('what names no character set is read as UTF-8, or else as Windows-1252', async () => {
  const mail = (subject: string, body: string, kind = 'Content-Type: text/plain') =>
    `From: =?utf-8?Q?J=C3=B6rg?= <j@example.com>\r\nSubject: ${subject}\r\n${kind}\r\n\r\n${body}`;
  const quoted = 'Content-Transfer-Encoding: quoted-printable';
  // A U+FFFD that the writer typed must survive: its three UTF-8 bytes read as "ï¿½" in
  // Windows-1252, which tells it from a failed decoding. A declared set wins over both guesses, so
  // byte B1 is "ą" in ISO-8859-2.
  const cases: [source: Buffer, subject: string, body: string][] = [
    [Buffer.from(mail('Müller', 'Grüße')), 'Müller', 'Grüße'],
    [Buffer.from(mail('M\xfcller \x96 \x80 5', 'Gr\xfc\xdfe \x80'), 'latin1'), 'Müller – € 5', 'Grüße €'],
    [Buffer.from(mail('Hi', 'Gr=FC=DFe', quoted)), 'Hi', 'Grüße'],
    [Buffer.from(mail('Hi', 'Grüße, J\uFFFDrg')), 'Hi', 'Grüße, J\uFFFDrg'],
    [Buffer.from(mail('Hi', '\xb1', 'Content-Type: text/plain; charset=iso-8859-2'), 'latin1'), 'Hi', 'ą'],
  ];
  for (const [source, subject, body] of cases) {
    const read = await readMail(source);
    assert.deepEqual([read?.from_name, read?.subject, read?.text_body], ['Jörg', subject, body]);
  }
});

test('texts of several writers are each read in their own character set, also Japanese that names none', async () => {
  const part = (text: Buffer | string, charset = '') =>
    Buffer.concat([
      Buffer.from(`--x\r\nContent-Type: text/plain${charset}\r\n\r\n`),
      Buffer.from(text),
      Buffer.from('\r\n'),
    ]);
  // ESC $ B begins two-byte signs and ESC ( B goes back to ASCII; the six bytes between are three
  // characters.
  const japanese = '\x1b$BF|K\\8l\x1b(B';
  const mail = await readMail(
    Buffer.concat([
      Buffer.from(`From: ${japanese} <a@example.com>\r\nSubject: ${japanese}!\r\n`),
      Buffer.from('Content-Type: multipart/mixed; boundary=x\r\n\r\n'),
      part('Grüße'),
      part(Buffer.from('Gr\xfc\xdfe', 'latin1')),
      part(Buffer.from('Grüße, cut off: ü').subarray(0, -1)),
      part('J\uFFFDrg', '; charset=utf-8'),
      part(`${japanese} - ${japanese}`),
      part(japanese, '; charset=iso-2022-jp'),
      Buffer.from('--x--'),
    ]),
  );
  assert.deepEqual([mail?.from_name, mail?.subject], ['日本語', '日本語!']);
  // The choice is made line by line: the Latin-1 "Grüße" keeps no readable letter beyond ASCII as
  // UTF-8 and is taken from Windows-1252, while the cut one still has its "ü" and "ß" and stays
  // UTF-8.
  const texts = ['Grüße', 'Grüße', 'Grüße, cut off: \uFFFD', 'J\uFFFDrg', '日本語 - 日本語', '日本語'];
  assert.deepEqual(mail?.text_body?.split('\n'), texts);
});

test('whatever stands beside the HTML of a mail, its words are read', async () => {
  // Blank plain text trims to nothing, so the words come from the HTML.
  const cases: [kind: string, beside: string, text: string][] = [
    ['mixed', 'The footer of a list', 'Hello\nThe footer of a list'],
    ['alternative', ' \r\n', 'Hello'],
    ['alternative', 'Hello, without HTML', 'Hello, without HTML'],
  ];
  for (const [kind, beside, text] of cases) {
    const parts = [`Content-Type: text/html\r\n\r\n<p>Hello</p>`, `Content-Type: text/plain\r\n\r\n${beside}`];
    const head = `From: ann@example.com\r\nContent-Type: multipart/${kind}; boundary=x\r\n\r\n`;
    const mail = await readMail(Buffer.from(`${head}${parts.map((part) => `--x\r\n${part}\r\n`).join('')}--x--`));
    assert.equal(mail?.text_body, text);
  }
});
