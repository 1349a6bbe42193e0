/*
 * Checks the preview code against real files: the test for formats, the cache with its order and
 * limits, stills through ffmpeg, and waveforms while other sounds are still to be downloaded. The
 * last test replaces `execFile` and the platform for the whole process, and has to put both back.
 * It needs the commands `ffmpeg` and `mkfifo`.
 */
import assert from 'node:assert/strict';
import childProcess, { execFileSync } from 'node:child_process';
import { closeSync, mkdirSync, mkdtempSync, openSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import { RecordMediaCache } from '../../mediaCache/RecordMediaCache.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import type { MediaFile } from '../sources/MediaSource.ts';
import { readFfmpegFrameThumbnail } from './frames.ts';
import { MediaPreviews } from './MediaPreviews.ts';
import { isPreview, type PreviewFormat } from './previewFormat.ts';
import { RecordPreviewCache } from './RecordPreviewCache.ts';

const root = mkdtempSync(join(tmpdir(), 'torva-previews-'));
after(() => rmSync(root, { recursive: true }));
const source = { id: 1, user_id: 1, team_id: null, url: '/clips', auth: null };
/**
 * 3 bytes of signature and 97 of filling make 100, which keeps the sums in the cache test simple.
 */
const jpeg = (fill: number) => Buffer.concat([Buffer.from('ffd8ff', 'hex'), Buffer.alloc(97, fill)]);

test('a picture counts only as what it is', () => {
  const svg = (d: string) =>
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path fill="none" stroke="#8ec5ff" d="${d}"/></svg>`,
    );
  // A box of 20 bytes (0x14) whose main brand is `mif1`; `avif` stands only in the list from byte
  // 16. Cut to 16 bytes, it is shorter than it says.
  const avif = Buffer.from('\0\0\0\x14ftypmif1\0\0\0\0avif', 'latin1');
  // The refused ones: a signature with nothing after it, a wrong format, a cut box, a minus sign
  // in the path, and a space before the tag.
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
  // Room for two pictures of 100 bytes, not for three.
  const cache = new RecordPreviewCache(root, { maxBytes: 250 });
  await cache.put(source, 'a', 'jpg', jpeg(1));
  await cache.put(source, 'b', 'jpg', jpeg(2));
  // Reading `a` puts it behind `b`, so `b` is now first to go.
  assert.deepEqual(await cache.get(source, 'a', 'jpg'), jpeg(1));
  // 300 bytes are over 250: `b` goes, and 200 remain.
  await cache.put(source, 'c', 'jpg', jpeg(3));
  assert.equal(await cache.get(source, 'b', 'jpg'), null);
  assert.equal(await cache.get({ ...source, url: '/other' }, 'a', 'jpg'), null);
  // 100 bytes would fit; it is refused because JPEG bytes are no PNG.
  await assert.rejects(cache.put(source, 'd', 'png', jpeg(4)), /Invalid or oversized/);

  // Knows nothing but the folder, so it has to find the pictures there.
  const next = new RecordPreviewCache(root);
  assert.deepEqual(await next.get(source, 'c', 'jpg'), jpeg(3));
  // Changed after the index was read, so only the look at the file itself can notice it.
  writeFileSync(join(root, next.filename(source, 'c', 'jpg')), 'broken');
  // An hour more than the default age of one day.
  const yesterday = new Date(Date.now() - 25 * 60 * 60 * 1000);
  utimesSync(join(root, next.filename(source, 'a', 'jpg')), yesterday, yesterday);
  assert.deepEqual([await next.get(source, 'a', 'jpg'), await next.get(source, 'c', 'jpg')], [null, null]);
  // Both refused files were deleted, and no temporary one was left behind.
  assert.deepEqual(readdirSync(root), []);
});

test('a still has its picture, whatever it and its folder are called', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-stills-'));
  t.after(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'What?'));
  // ffmpeg can take `%03d` for a numbered series, and a question mark begins the query in an
  // address.
  for (const name of ['shot%03d.png', '{3F25}.webp', 'What?/50%.jpg', 'q?.gif']) {
    const path = join(folder, name);
    await sharp({ create: { width: 640, height: 360, channels: 3, background: 'red' } }).toFile(path);
    const picture = await readFfmpegFrameThumbnail(path, { width: 320, quality: 80 });
    assert.ok(picture && isPreview(picture, 'jpg'), name);
  }
});

/** Says of files with `cloud` in their names what macOS says of those that it has yet to fetch. */
function onMac(): () => void {
  const { platform } = process;
  const { execFile } = childProcess;
  // Without the real function's own promisify form, `promisify` resolves to the second callback
  // value, hence an object with `stdout`. 1073741856 is 0x40000000 plus 32, so the flag is found
  // among others.
  const stat = (_stat: string, args: string[], _options: object, done: (error: null, told: object) => void) =>
    done(null, { stdout: args[2]!.includes('cloud') ? '1073741856\n' : '0\n' });
  childProcess.execFile = stat as never;
  // Without this, modules that import `execFile` by name keep the real one.
  syncBuiltinESMExports();
  Object.defineProperty(process, 'platform', { value: 'darwin' });
  return () => {
    Object.defineProperty(process, 'platform', { value: platform });
    childProcess.execFile = execFile;
    syncBuiltinESMExports();
  };
}

test('sounds that have yet to come from the cloud hold up no waveform of others', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-sounds-'));
  const fileAt = (name: string) =>
    ({ path: join(folder, name), input: join(folder, name), size: 1, changedAt: new Date(0) }) as MediaFile;
  const previews = new MediaPreviews(new RecordMediaCache({ stream: () => Promise.reject() }, { root: folder }));
  const connection = { ...source, source_type: 'local_folder' } as TricasterConnection;
  const draw = (name: string) =>
    previews.waveform(connection, name, fileAt(name), { width: 240, height: 48, start: 0, duration: 0 });
  const late = ['cloud 1.wav', 'cloud 2.wav', 'cloud 3.wav'];
  // Opening a pipe to read waits for a writer, much as reading such a file waits for its download.
  for (const name of late) execFileSync('mkfifo', [join(folder, name)]); // nobody writes into them yet
  const tone = ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=duration=0.2'];
  execFileSync('ffmpeg', [...tone, join(folder, 'here.wav')]);
  // The change happens now; what it returns undoes it after the test.
  t.after(onMac());

  let ended = 0;
  const waiting = late.map((name) => draw(name).catch(() => ended++));
  // `ended` is read after the drawing is done: 0 shows that the late ones were still waiting.
  assert.deepEqual([(await draw('here.wav')).format, ended], ['png', 0]);
  // Opened for writing too, the pipes let their waiting readers go on; closing them then ends the
  // input.
  const downloads = late.map((name) => openSync(join(folder, name), 'r+'));
  // Before closing, so that a later attempt finds no file instead of a pipe that blocks again.
  rmSync(folder, { recursive: true });
  downloads.forEach(closeSync);
  await Promise.all(waiting);
});
