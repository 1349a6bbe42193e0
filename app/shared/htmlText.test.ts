/*
 * Feeds markup to stripHtml and compares the text with exact expectations, then runs it on inputs
 * of about a megabyte, where only the length of the result is checked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stripHtml } from './htmlText.ts';

test('the text of an HTML mail reads as it was meant', () => {
  // In the mail to "Hi," the break before `</div>` adds no line, but the one alone in its own div
  // leaves the empty line before "Bye".
  const texts: [html: string | null, text: string][] = [
    [null, ''],
    ['<P class="x">One</P><br><BR />Two<br/>three', 'One\n\nTwo\nthree'],
    ['<style>p > b { color: red }</style>See<script>alert("<p>")</SCRIPT > you<!-- a > b -->!', 'See you!'],
    ['Tom&nbsp;&amp;&nbsp;&quot;Ann&quot; &lt;3 &#39;n&#39; &amp;lt;', 'Tom & "Ann" <3 \'n\' <'],
    ['1 < 2, I <3 you', '1 < 2, I <3 you'],
    [
      'Hi,<div>our licence\n has expired.<br></div><div><br></div><div><div>Bye</div></div>',
      'Hi,\nour licence has expired.\n\nBye',
    ],
    ['<table><tr><td>Plate</td><td>12</td></tr>\n<tr><td>Crawl</td><td>3</td></tr></table>', 'Plate 12\nCrawl 3'],
    ['<title>News</title><pre>One\nTwo</pre><b>T</b>hree\n', 'One\nTwo\n\nThree'],
  ];
  for (const [html, text] of texts) assert.equal(stripHtml(html), text);
});

test('a megabyte of beginnings without an end is gone through once', () => {
  for (const sign of ['<', '<a ', '<style>', '<!--', '</script', '<b>\n', 'x <br>', '&amp;']) {
    // `repeat` drops the fraction: 1,000,000 / 7 gives 142,857 times `<style>`. No time is
    // asserted, so repeated scanning would show only as a very slow run.
    assert.ok(stripHtml(sign.repeat(1_000_000 / sign.length)).length <= 1_000_000);
  }
});
