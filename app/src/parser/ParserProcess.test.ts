import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

const SCRIPT = `
  import { closeSync, openSync } from 'node:fs';
  import { parse } from '${new URL('./parse.ts', import.meta.url)}';
  const read = () => parse('sourcePairs', Buffer.from('<a>x</a>'), 'text/html').then(JSON.stringify, String);
  const open = [];
  try {
    for (;;) open.push(openSync(process.execPath));
  } catch {}
  const full = await read();
  for (const file of open) closeSync(file);
  console.log(full + '\\n' + (await read()));`;

const few = { skip: process.platform === 'win32' && 'no shell that limits open files' };

test('when no more files can be opened the system goes on, and reads again as soon as they can', few, (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-parser-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const script = join(folder, 'script.mjs');
  writeFileSync(script, SCRIPT);
  const command = ['-c', 'ulimit -n 100 && exec "$0" --import tsx "$1"', process.execPath, script];
  const said = execFileSync('sh', command, { encoding: 'utf8', timeout: 60_000 });
  assert.match(said, /too much to do.*\n\{"a":"x"\}\n$/);
});
