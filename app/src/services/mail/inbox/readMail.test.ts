import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMail } from './readMail.ts';

test('a mail that is only HTML can be read as text, whatever its signs are called', async () => {
  const html =
    '<p>Gr&uuml;&szlig;e aus K&ouml;ln &ndash; it&#8217;s &#x201c;urgent&rdquo;</p><p>&lt;b&gt; &unknown; &#0; &#1114112;</p>';
  const mail = await readMail(Buffer.from(`From: ann@example.com\r\nContent-Type: text/html\r\n\r\n${html}`));
  assert.equal(mail?.text_body?.trim(), 'Grüße aus Köln – it’s “urgent”\n\n<b> &unknown; \uFFFD \uFFFD');
});

test('the footer of a mailing list takes nothing from the HTML above it', async () => {
  const parts = [
    'Content-Type: text/html\r\n\r\n<p>Hello</p>',
    'Content-Type: text/plain\r\n\r\nTo leave, write to us',
  ];
  const body = parts.map((part) => `--x\r\n${part}\r\n`).join('');
  const head = 'From: ann@example.com\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n';
  const mail = await readMail(Buffer.from(`${head}${body}--x--`));
  assert.equal(mail?.text_body?.trim(), 'Hello\nTo leave, write to us');
});
