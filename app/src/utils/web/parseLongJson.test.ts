/*
 * Compares `parseLongJson` with the values that were written as JSON, and checks its refusals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseLongJson } from './parseLongJson.ts';

/**
 * Brackets, commas, quotes and backslashes inside a text must not count as structure.
 */
const entry = { text: 'A "quoted" ], [ { \\ é 素材 \\\\', list: [1, [2, { deep: ',' }]], none: null };
const rows = Array.from({ length: 2000 }, (_, index) => ({ ...entry, index }));

test('a long text reads as it does in one go', async () => {
  // Long lists directly inside the outermost value are cut into slices; `rows` alone or one level
  // deeper is read in one go.
  const values = [{ a: 1, rows, b: [rows], c: rows, last: {} }, [rows, 'x', rows], rows, 'x'.repeat(100_000), null, []];
  for (const value of values) {
    const json = JSON.stringify(value, null, 1);
    assert.deepEqual(await parseLongJson(Buffer.from(json), 1_000_000), value);
  }
});

test('what is no JSON, or too much of it, is refused', async () => {
  const json = JSON.stringify({ rows });
  // In turn: one end missing, both missing, one too many, a comma before the end, and the wrong
  // bracket.
  const broken = [
    json.slice(0, -1),
    json.slice(0, -2),
    `${json}]`,
    json.replace(/]}$/, ',]}'),
    json.replace(/]}$/, '}}'),
  ];
  for (const text of broken) await assert.rejects(parseLongJson(Buffer.from(text), 1_000_000), SyntaxError);
  await assert.rejects(parseLongJson(Buffer.from(json), 5000), /too many values/);
});

test('what can be read in one go only is refused when that would take long', async () => {
  // Neither body has a comma directly in a list of the outermost value, so nothing can be cut. The
  // refusal comes although the million allowed is far off.
  const names = Array.from({ length: 110_000 }, (_, index) => [`name${index}`, 0]);
  for (const body of [Object.fromEntries(names), { list: [Object.fromEntries(names)] }]) {
    await assert.rejects(parseLongJson(Buffer.from(JSON.stringify(body)), 1_000_000), /too many values/);
  }
});
