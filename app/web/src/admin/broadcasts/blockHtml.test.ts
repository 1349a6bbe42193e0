/*
 * Checks the HTML that blockToHtml and blockPreview make of a block: typed text is escaped,
 * unsuitable addresses are dropped, and values that are missing or too large are replaced. Each
 * case starts from the defaults of makeBlock and changes only the fields it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blockPreview, blockToHtml } from './blockHtml.ts';
import { type EmailBlock, makeBlock } from './emailBlocks.ts';

const SITE = 'https://torva.test';
/**
 * `changes` is spread last, so that even an empty string given there replaces the default.
 */
const row = (type: string, changes: Partial<EmailBlock> = {}) => blockToHtml({ ...makeBlock(type, SITE), ...changes });

test('an e-mail says what was typed, and nothing that was typed becomes markup', () => {
  const typed = `<b onclick="x">'&`;
  const shown = '&lt;b onclick=&quot;x&quot;&gt;&#39;&amp;';
  const block = { heading: typed, text: `${typed}\nHi {{name}}`, label: typed, eyebrow: typed, alt: typed };
  // These three go into attributes, so they try to close the quotes and the tag.
  const hostile = { ...block, color: '"><script>', background: '"><script>', align: '"><script>' };
  for (const type of ['hero', 'text', 'image', 'button', 'divider', 'spacer', 'footer']) {
    for (const html of [row(type, hostile), blockPreview({ ...makeBlock(type, SITE), ...hostile })]) {
      // The space after `<b` matters: `<br>` is proper output and must not count. The last
      // argument names the block type when a check fails.
      assert.doesNotMatch(html, /<b |<script/, type);
    }
  }
  assert.ok(row('text', block).includes(`>${shown}<br>Hi {{name}}</p>`));
  // Arabic and English stand in one e-mail, each with its full stop where it ends.
  assert.equal(row('text', block).match(/<(p|h1) dir="auto"/g)?.length, 3);
});

test('links and pictures lead to addresses only', () => {
  assert.ok(row('image').includes(`src="${SITE}/images/screenshot-controller-current.png"`));
  // Empty, relative, script and data addresses: a link falls back to '#', while an image loses its
  // whole row.
  for (const url of ['', '/downloads', 'javascript:alert(1)', 'data:text/html,x']) {
    assert.match(row('button', { url }), /href="#"/);
    assert.match(row('hero', { url }), /href="#"/);
    assert.equal(row('image', { url }), '');
  }
  for (const url of ['HTTPS://torva.test', 'mailto:ann@example.com', 'tel:112', '#top']) {
    // The spaces around the address are trimmed, but its capitals stay as typed.
    assert.ok(row('button', { url: ` ${url} ` }).includes(`href="${url}"`));
  }
});

test('what a stored block lacks or overdoes is put right', () => {
  assert.match(row('text', { padding: 80 }), /padding:72px/);
  // 'wide' is no number and counts as 0, and 'justify' isn't one of the three alignments, so it
  // becomes left.
  assert.match(row('text', { padding: 'wide' as never, align: 'justify' }), /align="left" style="padding:0px/);
  assert.match(row('text', { color: '', background: '' }), /background:#ffffff;color:#111827/);
  assert.match(row('spacer', { padding: 0 }), /height="12"/);
  assert.match(row('button', { label: '' }), />Learn more</);
  assert.doesNotMatch(row('hero', { label: '' }), /<a /);
  assert.match(row('footer', { heading: '', text: '' }), /href="\{\{unsubscribe_url\}\}"/);
  // The canvas doesn't share the e-mail's limits: 80 stays 80 here but became 72 above.
  assert.match(blockPreview({ ...makeBlock('text', SITE), padding: 80 }), /padding:80px/);
  assert.match(blockPreview({ ...makeBlock('spacer', SITE), padding: 0 }), /height:20px/);
  assert.match(blockPreview({ ...makeBlock('image', SITE), url: '' }), /Choose an image URL in properties\./);
});
