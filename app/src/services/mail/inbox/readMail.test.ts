import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMail } from './readMail.ts';

test('a mail that is only HTML can be read as text, whatever its signs are called', async () => {
  const html =
    '<p>Gr&uuml;&szlig;e aus K&ouml;ln &ndash; it&#8217;s &#x201c;urgent&rdquo;</p><p>&lt;b&gt; &unknown; &#0; &#1114112;</p>';
  const mail = await readMail(Buffer.from(`From: ann@example.com\r\nContent-Type: text/html\r\n\r\n${html}`));
  assert.equal(mail?.text_body?.trim(), 'Grüße aus Köln – it’s “urgent”\n\n<b> &unknown; &#0; &#1114112;');
});
