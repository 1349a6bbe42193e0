/*
 * Sends real work through the shared `parse`: its loop must stay free, and an input too big for
 * memory must not spoil the next one. The last test calls the validation service on files written
 * to a temporary folder and looks at the fault it reports.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { OgrafValidationService } from '../services/templates/OgrafValidationService.ts';
import { parse } from './parse.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-parser-'));
after(() => rmSync(folder, { recursive: true }));

const pairs = (text: string) => parse('sourcePairs', Buffer.from(text), 'text/html');

test('the loop goes on while something is read', async () => {
  let turns = 0;
  // Ends the chain of `setImmediate` calls, which would otherwise keep this process alive.
  let isReading = true;
  const turn = () => {
    turns += 1;
    if (isReading) setImmediate(turn);
  };
  turn();
  const many = '<a>x</a>'.repeat(130_000);
  const answers = await Promise.all([pairs('<a>first</a>'), pairs(many), pairs('<a>last</a>')]);
  isReading = false;
  assert.deepEqual(answers, [{ a: 'first' }, { a: 'x' }, { a: 'last' }]);
  assert.ok(turns > 100, `${turns}`);
});

test('what no memory holds is refused, and what waits behind it is read', async () => {
  // 18 MB of text, but six million separate arrays once parsed. The final 0 follows the last comma
  // and keeps the JSON valid.
  const lists = Buffer.from(`[${'[],'.repeat(6_000_000)}0]`);
  const refused = assert.rejects(parse('sourcePairs', lists, 'application/json'), { statusCode: 413 });
  assert.deepEqual(await pairs('<a>x</a>'), { a: 'x' });
  await refused;
});

test('graphics that would burden every list of templates are refused', async () => {
  const manifest = join(folder, 'manifest.ograf.json');
  const faultOf = async (content: unknown) => {
    writeFileSync(manifest, JSON.stringify(content));
    return (await new OgrafValidationService().examine(manifest)).fault;
  };
  assert.match((await faultOf({ v_text: 'x'.repeat(1_100_000) })) ?? '', /manifest.ograf.json is larger/);
  assert.match((await faultOf({ v_list: Array(30_000).fill(0) })) ?? '', /too many values/);
  assert.equal(await faultOf({ v_text: 'x'.repeat(900_000) }), undefined);

  writeFileSync(join(folder, 'graphic.mjs'), '');
  // Stretches the empty file to 70,000,000 bytes without writing them, above the module limit of
  // 67,108,864.
  truncateSync(join(folder, 'graphic.mjs'), 70_000_000);
  assert.match((await faultOf({ main: 'graphic.mjs' })) ?? '', /module is larger than/);
});
