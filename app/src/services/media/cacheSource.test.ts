/*
 * Checks openMediaCacheSource against real files in a temporary folder: status, headers and bytes
 * of whole and partial reads, and the refusals. A last test swaps in a stream that fails before it
 * is read.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { after, mock, test } from 'node:test';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { openMediaCacheSource } from './cacheSource.ts';
import { localFolder } from './sources/localFolder.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-source-'));
const source = { id: 1, url: folder, source_type: 'local_folder' } as TricasterConnection;
after(() => rmSync(folder, { recursive: true }));

test('a file is opened from its start or from any byte on, and a changed one has another tag', async () => {
  const clip = join(folder, 'clip.mp4');
  writeFileSync(clip, '0123456789');
  const whole = await openMediaCacheSource(source, 'clip.mp4');
  assert.deepEqual([whole.statusCode, whole.headers['content-length'], await text(whole)], [200, '10', '0123456789']);
  // From byte 4 of 10 up to the last, byte 9, leaves 6 bytes.
  const rest = await openMediaCacheSource(source, 'clip.mp4', { range: 'bytes=4-' });
  assert.deepEqual(
    [rest.statusCode, rest.headers['content-range'], rest.headers['content-length'], await text(rest)],
    [206, 'bytes 4-9/10', '6', '456789'],
  );
  assert.equal(rest.headers.etag, whole.headers.etag);
  // The first starts behind the last byte, the second names an end and the third has no start.
  // Only an open range from an existing byte is accepted.
  for (const range of ['bytes=10-', 'bytes=0-5', 'bytes=-3']) {
    await assert.rejects(openMediaCacheSource(source, 'clip.mp4', { range }), /Invalid media download range/);
  }
  // Contents and size stay the same, so the new tag can only come from the changed time.
  utimesSync(clip, 1, 1);
  const touched = await openMediaCacheSource(source, 'clip.mp4', { method: 'HEAD' });
  assert.notEqual(touched.headers.etag, whole.headers.etag);

  writeFileSync(join(folder, 'empty.mp4'), '');
  mkdirSync(join(folder, 'folder.mp4'));
  await assert.rejects(openMediaCacheSource(source, 'empty.mp4'), /invalid size/);
  await assert.rejects(openMediaCacheSource(source, 'folder.mp4'), /not available/);
});

test('a source that breaks before anybody reads it tells whoever reads it, and ends nothing else', async () => {
  const bytes = new PassThrough();
  // Replaces the method on the shared object and isn't undone here, so a test added below would
  // meet it too.
  mock.method(localFolder, 'open', async () => ({ size: 3, version: async () => 'v', read: () => bytes }));
  const answer = await openMediaCacheSource(source, 'clip.mp4');
  const closed = new Promise((resolve) => bytes.once('close', resolve));
  bytes.destroy(new Error('The share is gone'));
  // The stream has failed and closed before anyone reads. The error must neither surface as an
  // unhandled event, which would end the process, nor get lost before text asks for the bytes.
  await closed;
  await assert.rejects(text(answer), /The share is gone/);
});
