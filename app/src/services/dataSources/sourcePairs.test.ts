import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseSourceToPairs } from './sourcePairs.ts';

const pairs = (body: string, type: string) => parseSourceToPairs(Buffer.from(body), type);
const nested = (names: string[]) => names.reduceRight<unknown>((inner, name) => ({ [name]: inner }), 1);

test('JSON is flattened along its paths, within limits', () => {
  const cases: [string, Record<string, string>][] = [
    ['42', { value: '42' }],
    ['null', {}],
    ['{"a":{"b":[1,{"c":true}]}}', { 'a.b.0': '1', 'a.b.1.c': 'true' }],
    ['{"a.b":"first","a":{"b":"second"}}', { 'a.b': 'first' }],
    ['{"x":1e21,"y":-0,"z":1.5e-7}', { x: '1e+21', y: '0', z: '1.5e-7' }],
    [JSON.stringify(nested([...'abcdef'])), { 'a.b.c.d.e.f': '1' }],
    [JSON.stringify(nested([...'abcdefg'])), {}],
    ['{"cut":"of', {}],
    ['\uFEFF{"a":1}', {}],
  ];
  for (const [body, expected] of cases) assert.deepEqual(pairs(body, 'application/vnd.api+json'), expected, body);

  const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`n${i}`, i]));
  assert.equal(Object.keys(pairs(JSON.stringify(Array(30).fill('x')), 'json')).length, 25);
  assert.deepEqual(Object.keys(pairs(JSON.stringify(many(100)), 'json')), Object.keys(many(80)));
  assert.equal(Object.keys(pairs(JSON.stringify(Array(25).fill(many(80))), 'json')).length, 800);
});

test('markup gives its simple elements', () => {
  const cases: [string, Record<string, string>][] = [
    ['<html><head><title lang="en"> Results </title></head></html>', { title: 'Results' }],
    ['<a> </a><a>one</a><a>two</a><b/><c></c>', { a: 'one' }],
    ['<a>x<b>&amp;</b></a><A>y</a><ns:t-1.x>z</ns:t-1.x>', { b: '&amp;', 'ns:t-1.x': 'z' }],
    ['<a <b>x</b>', { b: 'x' }],
    [`<a>${'x'.repeat(500)}</a><b>${'x'.repeat(501)}</b>`, { a: 'x'.repeat(500) }],
    ['<ab>x</a><a\u2011b\tc>y</a\u2011b>', { 'a\u2011b': 'y' }],
    ['{"a":1}', {}],
  ];
  for (const [body, expected] of cases) assert.deepEqual(pairs(body, 'text/html'), expected, body);
});

test('markup that never ends is read in one pass', () => {
  const million = 1024 * 1024;
  for (const body of ['<a '.repeat(million / 3), `${'<a '.repeat(million / 6)}>${'x'.repeat(million / 2)}`]) {
    assert.deepEqual(pairs(body, 'text/html'), {});
  }
});
