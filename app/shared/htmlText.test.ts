import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stripHtml } from './htmlText.ts';

test('the text of an HTML mail reads as it was meant', () => {
  const texts: [html: string | null, text: string][] = [
    [null, ''],
    ['<P class="x">One</P><br><BR />Two<br/>three', 'One\n\nTwo\nthree'],
    ['<style>p > b { color: red }</style>See<script>alert("<p>")</SCRIPT > you<!-- a > b -->!', 'See you!'],
    ['Tom&nbsp;&amp;&nbsp;&quot;Ann&quot; &lt;3 &#39;n&#39; &amp;lt;', 'Tom & "Ann" <3 \'n\' <'],
    ['1 < 2, I <3 you', '1 < 2, I <3 you'],
  ];
  for (const [html, text] of texts) assert.equal(stripHtml(html), text);
});

test('a megabyte of beginnings without an end is gone through once', () => {
  for (const sign of ['<', '<a ', '<style>', '<!--', '</script', '<b>\n']) {
    assert.ok(stripHtml(sign.repeat(1_000_000 / sign.length)).length <= 1_000_000);
  }
});
