/*
 * Runs the real ffmpeg and ffprobe on small films and checks what comes out, byte by byte where
 * the marks for Apple are concerned. One ProRes film of three equal frames is made before the
 * tests, and they share it: they read it or copy from it, and the one that marks it again demands
 * that no byte changes. So no test needs another to have run first. What a test damages or makes
 * anew has its own name in the same temporary folder, which goes at the end.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { copyFile, link, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { promisify } from 'node:util';
import sharp from 'sharp';
import { encodeH264, encodeProRes } from './encodeFilm.ts';
import { filmName, framePath } from './filmFile.ts';
import { Pictures } from './Pictures.ts';
import { markProRes4444AsAppleCompatible } from './proRes/markProRes4444AsAppleCompatible.ts';

const run = promisify(execFile);
/**
 * Nobody keeps the controller, so this signal can't be aborted.
 */
const never = new AbortController().signal;
let folder: string;
let film: Parameters<typeof encodeProRes>[0];

before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'films-'));
  const frames = join(folder, 'frames');
  await mkdir(frames);
  // Twice as wide and high as the film, so everything lands at half its coordinates: the circle
  // covers x 7 to 57, the rectangle x 80 to 120 and y 10 to 60.
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="144">
    <circle cx="64" cy="72" r="50" fill="#fff"/><rect x="160" y="20" width="80" height="100" fill="#c81e28"/></svg>`;
  const png = await sharp(Buffer.from(picture)).png().toBuffer();
  await writeFile(framePath(frames, 0), png);
  // Links give three frames without drawing or storing the picture again. The tests below count on
  // exactly three.
  for (const i of [1, 2]) await link(framePath(frames, 0), framePath(frames, i));
  film = { frames, output: join(folder, 'film.mov'), fps: 25, width: 128, height: 72 };
  await encodeProRes(film, never);
});
after(() => rm(folder, { recursive: true, force: true }));

const ffmpeg = (...args: string[]) => run('ffmpeg', ['-v', 'error', '-y', ...args]);

test('a film lies over a picture with clean edges and its own colours', async () => {
  const over = join(folder, 'over.png');
  const white = ['-f', 'lavfi', '-i', 'color=white:s=128x72'];
  await ffmpeg(...white, '-i', film.output, '-filter_complex', 'overlay=format=gbrp', '-frames:v', '1', over);
  // These 70 columns hold the whole white circle and end before the rectangle, which begins at 80.
  // Half-transparent pixels at the rim would turn grey here if their colour had been mixed with
  // black.
  const left = await sharp(over).extract({ left: 0, top: 0, width: 70, height: 72 }).removeAlpha().raw().toBuffer();
  assert.ok(Math.min(...left) >= 250, 'white on white shows no edge');
  const red = await sharp(over).extract({ left: 100, top: 36, width: 1, height: 1 }).removeAlpha().raw().toBuffer();
  // #c81e28 is 200, 30, 40. The way through ProRes and back may shift each channel by 2, but not
  // more.
  for (const [i, value] of [200, 30, 40].entries()) assert.ok(Math.abs(red[i]! - value) <= 2, `${[...red]}`);
});

test('a graphic that gives a playlist in place of its picture gets no other film of this computer', async () => {
  const [frames, other] = [join(folder, 'playlists'), join(folder, 'other.ts')];
  await mkdir(frames);
  // The playlist names a film that really exists, so a missing file can't be the reason for the
  // refusal.
  await ffmpeg('-f', 'lavfi', '-i', 'color=red:s=16x16:d=0.1', other);
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:1,\n${other}\n#EXT-X-ENDLIST\n`;
  await assert.rejects(new Pictures(frames, never, () => {}).add(Buffer.from(playlist)), /something else/);
  // Written straight into the frame's place, past Pictures, so that the encoder has to refuse the
  // playlist by itself.
  await writeFile(framePath(frames, 0), playlist);
  await assert.rejects(encodeProRes({ ...film, frames, output: join(folder, 'stolen.mov') }, never), /whitelist/);
});

test('Apple finds its own marks in every frame and in the movie, once', async () => {
  const bytes = await readFile(film.output);
  // In latin1 each byte is one character, so an index in the text is also a position in the file.
  // The match begins 4 bytes into the frame, and 6 more lead to the version at byte 10.
  const versions = [...bytes.toString('latin1').matchAll(/icpf/g)].map(({ index }) => bytes.readUInt16BE(index + 6));
  assert.deepEqual(versions, [1, 1, 1]);
  // The type ends 8 bytes into the entry and 12 more lead to the vendor at byte 20. The s flag is
  // needed because any of those bytes may be a line break.
  assert.match(bytes.toString('latin1'), /ap4h.{12}appl/s);
  // 0x12 is 18: 8 bytes of header and 10 of payload. The atom closes the user data, the movie and
  // the file at once.
  assert.ok(bytes.toString('latin1').endsWith(`\0\0\0\x12ALFA\x01\x01${'\0'.repeat(8)}`));
  const again = { vendorPatched: 0, alphaAtomAdded: false, frameVersionsPatched: 0 };
  // All three steps find their mark in place, so a second run reports nothing and writes nothing.
  assert.deepEqual(markProRes4444AsAppleCompatible(film.output), again);
  assert.deepEqual(await readFile(film.output), bytes);
});

test('atoms behind the user data move, and a movie without user data gets some', async () => {
  const raw = join(folder, 'raw.mov');
  await ffmpeg('-f', 'lavfi', '-i', 'color=red:s=16x16:d=0.1', '-c:v', 'prores_ks', '-pix_fmt', 'yuva444p10le', raw);
  const made = await readFile(raw);
  // A type stands 4 bytes behind the start of its atom, where the size is.
  const movie = made.indexOf('moov') - 4;
  const userData = made.indexOf('udta') - 4;
  const rest = Buffer.from('\0\0\0\x0cfreerest', 'latin1');
  // Keeps everything before the user data, gives the movie a new size and puts another tail
  // behind. The head is a copy, because both cases below start from the same bytes.
  const sized = (size: number, tail: Buffer) => {
    const head = Buffer.from(made.subarray(0, userData));
    head.writeUInt32BE(size, movie);
    return Buffer.concat([head, tail]);
  };
  const length = made.length - movie;
  // With user data, only the ALFA atom of 18 bytes is added, and the free atom behind must move by
  // as much. Without it, a new udta header of 8 bytes comes on top, which makes 26.
  for (const [before, added] of [
    [sized(length + rest.length, Buffer.concat([made.subarray(userData), rest])), 18],
    [sized(userData - movie, Buffer.alloc(0)), 26],
  ] as const) {
    await writeFile(raw, before);
    const result = { vendorPatched: 1, alphaAtomAdded: true, frameVersionsPatched: 3 };
    assert.deepEqual(markProRes4444AsAppleCompatible(raw), result);
    const patched = await readFile(raw);
    assert.equal(patched.length, before.length + added);
    // The movie has to reach the end of the file again, which shows that its size grew by as much
    // as was inserted.
    assert.equal(patched.readUInt32BE(movie), patched.length - movie);
    assert.ok(added === 26 || patched.subarray(-rest.length).equals(rest));
    await ffmpeg('-i', raw, '-f', 'null', '-');
  }
});

test('a broken film is refused with what is wrong', async () => {
  const fast = join(folder, 'fast.mov');
  // The faststart flag puts the movie before the media data, so it no longer ends the file.
  await ffmpeg('-i', film.output, '-c', 'copy', '-movflags', '+faststart', fast);
  assert.throws(() => markProRes4444AsAppleCompatible(fast), /movie atom is the final atom/);
  const whole = await readFile(film.output);
  const at = (mark: string, offset: number) => whole.indexOf(mark) + offset;
  // Offsets count from the type, 4 bytes into the atom. So 16 behind ap4h is the vendor at byte
  // 20, 12 behind stco is the first chunk offset, and 8 behind stsz is the common size with the
  // count after it. The count 0x00ff0000 asks for over 16 million entries, far more than the atom
  // holds.
  for (const [position, bytes, problem] of [
    [at('ap4h', 0), 'apch', /Could not locate a ProRes 4444/],
    [at('ap4h', 16), 'abcd', /Unexpected ProRes 4444 vendor field: abcd/],
    [at('icpf', 0), 'abcd', /missing its QuickTime frame header/],
    [at('stco', 12), '\xff\0\0\0', /does not point to MOV media data/],
    [at('stsc', 12), '\0\0\0\x02', /Invalid MOV sample-to-chunk entries/],
    [at('stsz', 8), '\0\0\0\0\0\0\0\0', /no video samples/],
    [at('stsz', 8), '\0\0\0\0\0\xff\0\0', /Invalid MOV sample size table/],
    [at('trak', -4), '\xff\0\0\0', /Invalid trak MOV atom size/],
  ] as const) {
    // A fresh copy for each case, so that only one thing is wrong at a time.
    const broken = Buffer.from(whole);
    broken.write(bytes, position, 'latin1');
    await writeFile(fast, broken);
    assert.throws(() => markProRes4444AsAppleCompatible(fast), problem);
  }
});

test('what fills the picture becomes H.264, and a cancel or broken pictures end the work', async () => {
  const output = join(folder, 'film.mp4');
  await encodeH264({ ...film, output }, never);
  // With count_frames ffprobe decodes the film and counts what it gets, instead of trusting a
  // number in the file.
  const asked = ['-v', 'error', '-count_frames', '-show_entries', 'stream=codec_name,pix_fmt,nb_read_frames'];
  const { stdout } = await run('ffprobe', [...asked, '-of', 'csv=p=0', output]);
  assert.equal(stdout.trim(), 'h264,yuv420p,3');
  await assert.rejects(encodeH264({ ...film, output }, AbortSignal.abort()), {
    name: 'AbortError',
    message: 'Export cancelled',
  });
  // The first picture is good and the second is text, so ffmpeg fails in the middle of its work,
  // and its own words must reach the caller.
  const broken = join(folder, 'broken');
  await mkdir(broken);
  await copyFile(framePath(film.frames, 0), framePath(broken, 0));
  await writeFile(framePath(broken, 1), 'no picture');
  await assert.rejects(
    encodeProRes({ ...film, frames: broken }, never),
    /^Error: FFmpeg encoding failed: .*Invalid PNG/s,
  );
});

test('a film is called what the operator wrote, as far as a file can be', () => {
  // Signs a file can't have become underscores, and a name of which nothing is left gets the usual
  // one. Windows keeps Con and lpt1 for devices, even with an ending, but Concert only begins like
  // one. The last cases show two limits: 120 letters fit, yet 語 takes three bytes in UTF-8 and is
  // cut at 78, which is 234 bytes.
  const names = {
    'Show: Intro/Final.': 'Show_ Intro_Final',
    ' .. ': 'torva',
    '../../etc/passwd': '_._.._etc_passwd',
    'Con.': '_Con',
    'lpt1.final': '_lpt1.final',
    Concert: 'Concert',
    ['a'.repeat(200)]: 'a'.repeat(120),
    ['語'.repeat(120)]: '語'.repeat(78),
  };
  for (const [wanted, name] of Object.entries(names)) assert.equal(filmName(wanted), name);
});
