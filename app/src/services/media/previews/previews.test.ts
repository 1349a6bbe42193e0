import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import { readFfmpegFrameThumbnail } from './frames.ts';
import { isPreview, type PreviewFormat } from './previewFormat.ts';
import { RecordPreviewCache } from './RecordPreviewCache.ts';

const root = mkdtempSync(join(tmpdir(), 'torva-previews-'));
after(() => rmSync(root, { recursive: true }));
const source = { id: 1, user_id: 1, team_id: null, url: '/clips', auth: null };
const jpeg = (fill: number) => Buffer.concat([Buffer.from('ffd8ff', 'hex'), Buffer.alloc(97, fill)]);

test('a picture counts only as what it is', () => {
  const svg = (d: string) =>
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path fill="none" stroke="#8ec5ff" d="${d}"/></svg>`,
    );
  const avif = Buffer.from('\0\0\0\x14ftypmif1\0\0\0\0avif', 'latin1');
  const cases: [Buffer, PreviewFormat, boolean][] = [
    [jpeg(1), 'jpg', true],
    [jpeg(1).subarray(0, 3), 'jpg', false],
    [jpeg(1), 'png', false],
    [avif, 'avif', true],
    [avif.subarray(0, 16), 'avif', false],
    [svg('M0 1.5 L0 7'), 'svg', true],
    [svg('M0 -1'), 'svg', false],
    [Buffer.concat([Buffer.from(' '), svg('M0 1')]), 'svg', false],
  ];
  for (const [bytes, format, expected] of cases) assert.equal(isPreview(bytes, format), expected, String(bytes));
});

test('the folder keeps what was used last, within its size, over restarts and for one address of a source', async () => {
  const cache = new RecordPreviewCache(root, { maxBytes: 250 });
  await cache.put(source, 'a', 'jpg', jpeg(1));
  await cache.put(source, 'b', 'jpg', jpeg(2));
  assert.deepEqual(await cache.get(source, 'a', 'jpg'), jpeg(1));
  await cache.put(source, 'c', 'jpg', jpeg(3));
  assert.equal(await cache.get(source, 'b', 'jpg'), null);
  assert.equal(await cache.get({ ...source, url: '/other' }, 'a', 'jpg'), null);
  await assert.rejects(cache.put(source, 'd', 'png', jpeg(4)), /Invalid or oversized/);

  const next = new RecordPreviewCache(root);
  assert.deepEqual(await next.get(source, 'c', 'jpg'), jpeg(3));
  writeFileSync(join(root, next.filename(source, 'c', 'jpg')), 'broken');
  const yesterday = new Date(Date.now() - 25 * 60 * 60 * 1000);
  utimesSync(join(root, next.filename(source, 'a', 'jpg')), yesterday, yesterday);
  assert.deepEqual([await next.get(source, 'a', 'jpg'), await next.get(source, 'c', 'jpg')], [null, null]);
  assert.deepEqual(readdirSync(root), []);
});

test('a still has its picture, whatever it and its folder are called', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-stills-'));
  t.after(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'What?'));
  for (const name of ['shot%03d.png', '{3F25}.webp', 'What?/50%.jpg', 'q?.gif']) {
    const path = join(folder, name);
    await sharp({ create: { width: 640, height: 360, channels: 3, background: 'red' } }).toFile(path);
    const picture = await readFfmpegFrameThumbnail(path, { width: 320, quality: 80 });
    assert.ok(picture && isPreview(picture, 'jpg'), name);
  }
});
