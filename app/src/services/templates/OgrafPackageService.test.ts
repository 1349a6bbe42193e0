/*
 * Feeds ZIP archives built in memory to the package service and checks what it refuses, how it
 * classifies the rest and what it leaves on the disk. The service unpacks into staging folders
 * below a temporary directory made for these tests. That directory must be empty when the first
 * test ends; the tests whose inspections succeed call `cleanup` themselves.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { after, test } from 'node:test';
import { GRAPHIC_MODULE, graphicFiles, graphicManifest } from '../../../../tests/support/graphicFiles.ts';
import { type RawEntry, rawZip } from '../../../../tests/support/rawZip.ts';
import { OgrafPackageService } from './OgrafPackageService.ts';
import { OgrafValidationService } from './OgrafValidationService.ts';

/**
 * Small enough to be exceeded cheaply: 21 entries or 100,001 bytes are one too many.
 */
const limits = { maxEntries: 20, maxUncompressedBytes: 100_000 };
const service = new OgrafPackageService(new OgrafValidationService(), limits);
// A temporary folder of its own shows what is left there.
process.env.TMPDIR = mkdtempSync(join(tmpdir(), 'torva-packages-'));
// On POSIX systems `tmpdir()` reads TMPDIR anew at each call, so this removes the folder made
// above and not the system's.
after(() => rmSync(tmpdir(), { recursive: true }));
const page: RawEntry = { name: 'page.html' };
const entriesOf = (files: Record<string, string>, folder = ''): RawEntry[] =>
  Object.entries(files).map(([name, data]) => ({ name: folder + name, data }));

test('hostile archives are refused with their own message and leave nothing behind', async () => {
  // Names are reported with forward slashes, whatever the archive had. Both liars declare 9 bytes,
  // far below the limit, but hold 5,000,000 and 5, so the real size has to be compared in both
  // directions. In the last case `a` is already a file when `a/b.html` needs it as a folder.
  const cases: [RawEntry[], string][] = [
    [[], 'Template ZIP is empty.'],
    [Array(21).fill(page), 'Template ZIP contains too many entries (21/20).'],
    [[page, { name: '..\\evil.html' }], 'Unsafe path in template ZIP: ../evil.html'],
    [[{ name: 'a/../../evil.html' }], 'Unsafe path in template ZIP: a/../../evil.html'],
    [[{ name: '/etc/evil' }], 'Unsafe path in template ZIP: /etc/evil'],
    [[{ name: 'C:\\evil' }], 'Unsafe path in template ZIP: C:/evil'],
    [[{ name: '' }], 'Unsafe path in template ZIP: (empty)'],
    [[{ name: 'link', data: '/etc', mode: 0o120777 }], 'Symbolic links are not allowed in template ZIPs: link'],
    [
      [page, { name: 'bomb', data: Buffer.alloc(100_001) }],
      'Template ZIP exceeds the uncompressed size limit (100000 bytes).',
    ],
    [[{ name: 'liar', data: Buffer.alloc(5_000_000), declaredSize: 9 }], 'Wrong size declared in template ZIP: liar'],
    [[{ name: 'liar', data: 'short', declaredSize: 9 }], 'Wrong size declared in template ZIP: liar'],
    [[{ name: 'a' }, { name: 'a/b.html' }], 'Unusable file in template ZIP: a/b.html'],
  ];
  for (const [entries, message] of cases) {
    await assert.rejects(service.inspectBuffer(rawZip(entries)), { message, statusCode: 400 });
  }
  await assert.rejects(service.inspectBuffer(Buffer.from('no archive')));
  // One look at the end is enough, as a staging folder left by an earlier case would still be
  // there.
  assert.deepEqual(readdirSync(tmpdir()), []);
});

test('a package is what its manifests and pages make it', async () => {
  // It has no `$schema` and so doesn't claim to be OGraf v1: the page beside it decides.
  const unclaimed = JSON.stringify({ name: 'Old' });
  // The last column is the content root seen from the staging folder; an empty one means the
  // staging folder itself, as with two folders side by side.
  const cases: [string, RawEntry[], string, string][] = [
    ['one graphic in its folder', entriesOf(graphicFiles(), 'Lower Third/'), 'ograf-v1', 'Lower Third'],
    [
      'two graphics, packed on a Mac',
      [
        ...entriesOf(graphicFiles(), 'a/'),
        ...entriesOf(graphicFiles({ id: 'b' }), 'b/'),
        { name: '__MACOSX/a/._manifest.ograf.json' },
        { name: 'a/.DS_Store' },
      ],
      'ograf-v1',
      '',
    ],
    ['a page with an old manifest', [page, { name: 'old.ograf.json', data: unclaimed }], 'torva-legacy', ''],
    ['a path that only looks unsafe', [{ name: 'a/../b.html' }], 'torva-legacy', ''],
    ['a graphic beside a broken one', [...entriesOf(graphicFiles(), 'a/'), { name: 'b/b.ograf.json' }], 'invalid', ''],
    ['no template at all', [{ name: 'notes.txt' }], 'invalid', ''],
  ];
  for (const [what, entries, mode, contentRoot] of cases) {
    const inspection = await service.inspectBuffer(rawZip(entries));
    assert.deepEqual(
      [inspection.mode, relative(inspection.stagingRoot, inspection.contentRoot)],
      [mode, contentRoot],
      what,
    );
    await inspection.cleanup();
  }
});

test('of thousands of broken graphics so many are looked at as anybody is told of', async () => {
  // The missing module is one error per graphic: after eight of them the loop stops, and the other
  // twelve manifests get no report.
  const data = graphicManifest({ main: 'missing.mjs' });
  const broken = Array.from({ length: 20 }, (_, index) => ({ name: `${index}.ograf.json`, data }));
  const inspection = await service.inspectBuffer(rawZip(broken));
  assert.deepEqual([inspection.mode, inspection.reports.length], ['invalid', 8]);
  await inspection.cleanup();
});

test('names in other alphabets are kept, also where the packer doesn’t say that they are UTF-8', async () => {
  // The archive writes `ü` as two code points where the manifest has one, and the module's entry
  // lacks the UTF-8 flag. No issues means that the module was found all the same.
  const module = 'Графика für 放送.mjs';
  const inspection = await service.inspectBuffer(
    rawZip([
      { name: `Титры/${module.normalize('NFD')}`, data: GRAPHIC_MODULE, utf8Flag: false },
      { name: 'Титры/manifest.ograf.json', data: graphicManifest({ main: module }) },
    ]),
  );
  assert.deepEqual(inspection.reports[0]?.issues, []);
  await inspection.cleanup();
});
