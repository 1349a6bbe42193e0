import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMail } from './readMail.ts';

test('a mail that is only HTML can be read as text, whatever its signs are called', async () => {
  const html =
    '<p>Gr&uuml;&szlig;e aus K&ouml;ln &ndash; it&#8217;s &#x201c;urgent&rdquo;</p><p>&lt;b&gt; &unknown; &#0; &#1114112;</p>';
  const mail = await readMail(Buffer.from(`From: ann@example.com\r\nContent-Type: text/html\r\n\r\n${html}`));
  assert.equal(mail?.text_body?.trim(), 'Grüße aus Köln – it’s “urgent”\n\n<b> &unknown; \uFFFD \uFFFD');
});

test('whatever stands beside the HTML of a mail, its words are read', async () => {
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
