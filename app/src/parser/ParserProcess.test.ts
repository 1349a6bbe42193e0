/*
 * Runs the catalog in a Node process that has used up its file descriptors, and again after they
 * are free. The first read must fail with a message, the second must give the graphic's name,
 * which shows that the failure wasn't remembered.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

const SCRIPT = `
  import { closeSync, openSync } from 'node:fs';
  import { OgrafCatalogService } from '${new URL('../services/templates/OgrafCatalogService.ts', import.meta.url)}';
  import { OgrafValidationService } from '${new URL('../services/templates/OgrafValidationService.ts', import.meta.url)}';
  const catalog = new OgrafCatalogService(new OgrafValidationService());
  const read = () => catalog.describeManifest('app/Templates/RU3/RU3.ograf.json').then(({ name }) => name, String);
  const open = [];
  try {
    for (;;) open.push(openSync(process.execPath));
  } catch {}
  const full = await read();
  for (const file of open) closeSync(file);
  console.log(full + '\\n' + (await read()));`;

const few = { skip: process.platform === 'win32' && 'no shell that limits open files' };

test('when no more files can be opened the system goes on, and knows its graphics as soon as they can', few, (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-parser-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const script = join(folder, 'script.mjs');
  writeFileSync(script, SCRIPT);
  // After `-c` and its command, `sh` numbers arguments from `$0`: here Node, then the script.
  // `exec` puts Node in the shell's place with the lowered limit still in force.
  const command = ['-c', 'ulimit -n 100 && exec "$0" --import tsx "$1"', process.execPath, script];
  const said = execFileSync('sh', command, { encoding: 'utf8', timeout: 60_000 });
  assert.match(said, /too much to do.*\nLower third\n$/);
});
