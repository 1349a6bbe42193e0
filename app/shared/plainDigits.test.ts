/*
 * Runs a table of typed texts through `numberIn` and compares all the results at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { numberIn } from './plainDigits.ts';

test('a number is read as it is written in many countries, and what is none gives none', () => {
  // "1,234" is grouped thousands, but "-0,125" a decimal, as no grouped number begins with 0.
  const cases: [string, number][] = [
    ['47,3', 47.3],
    ['-0,125', -0.125],
    ['−12.5', -12.5],
    ['1 234,5', 1234.5],
    ['1,234', 1234],
    ['12,345,678.9', 12_345_678.9],
    ['٤٧٫٣', 47.3],
    ['４７', 47],
    [' ', Number.NaN],
    ['-', Number.NaN],
    ['1.234,5', Number.NaN],
    ['12 %', Number.NaN],
  ];
  // Strict `deepEqual` holds NaN equal to NaN, so refused texts fit the same table.
  assert.deepEqual(
    cases.map(([typed]) => numberIn(typed)),
    cases.map(([, number]) => number),
  );
});
