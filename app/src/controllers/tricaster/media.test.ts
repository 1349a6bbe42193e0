/*
 * Checks how media is listed, streamed, converted and previewed, by asking a running server for
 * real files, most of them made with ffmpeg during the run. The answers are judged by their
 * headers and by decoding what came back: pixels, sample levels and timestamps. One folder source
 * and one account serve the whole file, and the folder fills up along the way. The first test
 * counts three clips and has to run before others add theirs, and the preview test uses a clip
 * made by the transcoding test.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import sharp from 'sharp';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import type { FileFaultAnswer, MediaClip, MediaListingAnswer } from '../../../shared/media.ts';

const { home, container, url, close } = await openServerHere();
const copies = join(home, 'copies');
// Sends the prepared copies into the home of this run, where the transcoding test can watch them
// appear.
process.env.TORVA_NDI_ALPHA_CACHE_DIR = copies;

/**
 * Spaces, accents and Chinese characters in the path make sure that it survives encoding in
 * addresses and on the way to ffmpeg.
 */
const folder = join(home, 'Média 素材');
const sound = join(folder, 'News/2024/été.wav');
let source: string;
let sources: string;
let operator: TestAccount;
let stranger: TestAccount;

before(async () => {
  for (const path of [join(folder, 'News/2024'), join(folder, '$RECYCLE.BIN'), copies])
    mkdirSync(path, { recursive: true });
  // Two of these names belong in the listing; the text file, the hidden clip and the one in the
  // recycle bin don't. Each holds ten digits, so a byte range can be read off directly, but none
  // can be played.
  for (const name of ['b.MP4', 'a1.2#3.png', 'notes.txt', '.hidden.mov', '$RECYCLE.BIN/$R1.mp4'])
    writeFileSync(join(folder, name), '0123456789');
  writeFileSync(join(home, 'outside.mp4'), 'secret');
  symlinkSync(join(home, 'outside.mp4'), join(folder, 'link.mp4'));
  const tone = ['-f', 'lavfi', '-i', 'sine=frequency=440:duration=2', '-ac', '2', sound];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...tone]);

  sources = `${url}/api/tricaster-connections`;
  operator = await registerAccount(url, 'operator@example.com');
  stranger = await registerAccount(url, 'stranger@example.com');
  const service = container.resolve('tricasterConnectionService');
  // No switcher is expected to answer at this address, so the listing of all sources has to name
  // Desk as a failure and still deliver the clips of the folder.
  service.addConnection(operator.id, null, 'Desk', 'http://127.0.0.2:1', { sourceType: 'tricaster' });
  const { id } = service.addConnection(operator.id, null, 'Clips', folder, { sourceType: 'local_folder' });
  source = `${sources}/${id}`;
});
after(close);

const read = async <Answer>(url: string) => (await (await fetch(url, { headers: operator.headers })).json()) as Answer;
/**
 * Players authenticate with the token in the address instead of headers, so requests made here
 * carry no session. More query parameters are simply appended.
 */
const stream = (path: string, more = '', init: RequestInit = {}) =>
  fetch(`${source}/stream?path=${encodeURIComponent(path)}&renderToken=${operator.render_token}${more}`, init);

test('a folder lists its media from the top, and a test of the source counts them', async () => {
  const { clips, folders } = await read<MediaListingAnswer>(`${source}/media?includeDurations=1`);
  // The name loses just its last extension, so a1.2#3.png becomes a1.2#3. The duration is null for
  // the still and also for b.MP4, whose ten digits are no video.
  assert.deepEqual(
    clips.map(({ name, type, virtualFolder, duration }) => [name, type, virtualFolder, duration]),
    [
      ['a1.2#3', 'image', '', null],
      ['b', 'video', '', null],
      ['été', 'audio', 'News/2024', 2],
    ],
  );
  assert.deepEqual(folders, ['News', 'News/2024']);
  const all = await read<{ clips: MediaClip[]; connections: object[]; failures: { name: string }[] }>(
    `${sources}/media`,
  );
  // Three clips come from one of two connections, and the other is listed as failed.
  assert.deepEqual([all.clips.length, all.connections.length, all.failures.map(({ name }) => name)], [3, 2, ['Desk']]);
  const found = await read<Record<string, unknown>>(`${source}/test`);
  assert.deepEqual([found.ok, found.clipCount, found.folder], [true, 3, folder]);
  const measured = await postJson(`${source}/duration`, { path: sound }, operator.headers);
  assert.equal(((await measured.json()) as { duration: number }).duration, 2);
});

test('a file is read whole or in part, as often as a player asks', async () => {
  const whole = await stream('b.MP4');
  assert.deepEqual(
    [whole.status, whole.headers.get('content-type'), await whole.text()],
    [200, 'video/mp4', '0123456789'],
  );
  // The file has ten bytes, at positions 0 to 9. An end beyond them is cut, so 5-100 gives five
  // bytes, and a suffix longer than the file gives all of it. A start at 10, an empty suffix,
  // several ranges at once and units other than bytes are answered with 416 and no body.
  const cases: [string, number, string][] = [
    ['bytes=0-', 206, '0123456789'],
    ['bytes=5-100', 206, '56789'],
    ['bytes=-3', 206, '789'],
    ['bytes=-20', 206, '0123456789'],
    ['bytes=10-', 416, ''],
    ['bytes=-0', 416, ''],
    ['bytes=-', 416, ''],
    ['bytes=0-1,4-5', 416, ''],
    ['items=0-5', 416, ''],
  ];
  for (const [range, status, text] of cases) {
    const part = await stream('b.MP4', '', { headers: { Range: range } });
    assert.deepEqual([part.status, await part.text()], [status, text], range);
  }
  // The tag of the first answer comes back as a condition: for an unchanged file nothing is sent
  // again.
  const known = { 'If-None-Match': whole.headers.get('etag')! };
  assert.equal((await stream('b.MP4', '', { headers: known })).status, 304);
  const probe = await stream('b.MP4', '', { method: 'HEAD' });
  assert.deepEqual([probe.headers.get('content-length'), probe.headers.get('content-type')], ['10', null]);
});

test('nothing outside the folder is ever read, and nobody else reads in it', async () => {
  // Climbing out, an absolute path, a link, a zero byte and plainly absent files have the same
  // answer, so it doesn't tell whether something exists outside the folder. The name added next
  // has 400 characters, more than common file systems take, and must not turn into a server error.
  const outside = ['../outside.mp4', join(home, 'outside.mp4'), 'link.mp4', 'b\0.mp4', 'missing.mp4', 'News/x.mp4'];
  outside.push(`${'long'.repeat(99)}.mp4`);
  for (const path of outside) assert.equal((await stream(path)).status, 404, path);
  assert.equal((await stream('notes.txt')).status, 415);
  // Without any login the stream is refused; another account is told that the source doesn't
  // exist. The render token opens streams but not the listing.
  assert.equal((await fetch(`${source}/stream?path=b.MP4`)).status, 401);
  assert.equal((await fetch(`${source}/stream?path=b.MP4`, { headers: stranger.headers })).status, 404);
  assert.equal((await fetch(`${source}/media?renderToken=${operator.render_token}`)).status, 401);
});

test('a playlist that is called like a clip shows nothing of the file it names', async () => {
  const secret = join(home, 'secret.mp4');
  const picture = ['-f', 'lavfi', '-i', 'testsrc=size=320x180:duration=1', '-pix_fmt', 'yuv420p', secret];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture]);
  // FFmpeg can recognise a format by its content, so the extension .mov doesn't keep this manifest
  // from being read as a playlist. It points to a real, playable clip outside the folder; if it
  // were followed, a picture would come back.
  const manifest = `<?xml version="1.0"?>
    <MPD xmlns="urn:mpeg:dash:schema:mpd:2011" profiles="urn:mpeg:dash:profile:isoff-on-demand:2011" type="static"
      mediaPresentationDuration="PT1S"><Period><AdaptationSet contentType="video"><Representation id="0" bandwidth="1"
      mimeType="video/mp4"><BaseURL>${pathToFileURL(secret)}</BaseURL></Representation></AdaptationSet></Period></MPD>`;
  writeFileSync(join(folder, 'News/list.mov'), manifest);
  assert.equal((await fetch(`${source}/icon?path=News/list.mov`, { headers: operator.headers })).status, 404);
  assert.equal((await (await stream('News/list.mov', '&ndi=1')).arrayBuffer()).byteLength, 0);
});

test('the sound of a file comes alone, from where it is asked for', async () => {
  const whole = await stream(sound, '&audio=1');
  assert.equal(whole.headers.get('content-type'), 'audio/x-matroska');
  const bytes = async (answer: Response) => (await answer.arrayBuffer()).byteLength;
  const [all, last] = [await bytes(whole), await bytes(await stream(sound, '&audio=1&start=1.5'))];
  // The tone lasts 2 seconds, so from 1.5 a quarter remains. The bytes are compared with some
  // tolerance, because the container has parts that don't shrink with the sound.
  assert.ok(Math.abs(last / all - 0.25) < 0.03, `${last} of ${all} bytes`);
});

test('the sound of a clip keeps its place under the picture, also when it begins late or has a gap', async () => {
  const picture = ['-f', 'lavfi', '-i', 'color=size=64x36:rate=25:duration=6'];
  // The tone begins at 2 and would end at 6, and what lies between 3 and 5 is cut out. It is
  // therefore heard from 2 to 3 and from 5 to 6.
  const tone = ['-itsoffset', '2', '-f', 'lavfi', '-i', 'sine=duration=4', '-af', "aselect='not(between(t,3,5))'"];
  for (const name of ['late.mkv', 'late.mp4', 'late.ts']) {
    execFileSync('ffmpeg', ['-loglevel', 'error', ...picture, ...tone, join(folder, name)]);
    // Start of the request and the moments at which sound must begin, counted from that start:
    // from 1 these are 1 and 4, and from 4 just the second piece is left, after 1 second.
    for (const [start, begins] of Object.entries({ 0: [2, 5], 1: [1, 4], 4: [1] })) {
      const input = Buffer.from(await (await stream(name, `&audio=1&start=${start}`)).arrayBuffer());
      const decode = ['-loglevel', 'error', '-i', 'pipe:0', '-ar', '1000', '-f', 'u8', 'pipe:1'];
      // Decoded to 1000 unsigned bytes a second, where 128 is silence. Small deviations up to 4
      // are taken for noise of the coding.
      const heard = [...execFileSync('ffmpeg', decode, { input })].map((value) => Math.abs(value - 128) > 4);
      // A wave crosses silence all the time, so a value counts as a beginning only when the 100
      // before it, a tenth of a second, were silent. Position 2000 is then rounded to 2 seconds.
      const onsets = heard.flatMap((is, at) =>
        is && !heard.slice(Math.max(0, at - 100), at).includes(true) ? at : [],
      );
      assert.deepEqual(
        onsets.map((at) => Math.round(at / 100) / 10),
        begins,
        `${name} from ${start}`,
      );
    }
  }
});

test('an output gets what its page can show, and both outputs share one transcode', async () => {
  const clip = join(folder, 'News/half.mov');
  // A half-transparent red in ProRes 4444, which keeps the transparency. Without the output
  // parameter it is sent as it is; for an output it is converted.
  const picture = ['-f', 'lavfi', '-i', 'color=red@0.5:size=320x180:rate=25:duration=3,format=yuva444p10le'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture, '-c:v', 'prores_ks', '-profile:v', '4444', clip]);
  const form = async (answer: Response) => {
    const bytes = Buffer.from(await answer.arrayBuffer());
    return [answer.headers.get('x-torva-ndi-transcoded'), answer.headers.get('content-type'), bytes.length > 1024];
  };
  assert.deepEqual(await form(await stream(clip)), [null, 'video/quicktime', true]);
  assert.deepEqual(await form(await stream(clip, '&ndi=1')), ['h264-fast', 'video/mp4', true]);
  const rest = { headers: { Range: 'bytes=4096-' } };
  assert.equal((await stream(clip, '&ndi=1', rest)).status, 410, 'a page whose stream broke off tells that');

  const alpha = '&ndi=1&preserveAlpha=1';
  // Two requests with the same start and one with another run at the same time. Just one of them
  // joins a transcode already running, so sorted the headers read 0, 0, 1, and the two equal
  // requests get identical bytes.
  const trimmed = await Promise.all([1, 1, 2].map((start) => stream(clip, `${alpha}&start=${start}`)));
  const shared = trimmed.map(({ headers }) => headers.get('x-torva-ndi-transcode-shared'));
  assert.deepEqual(shared.sort(), ['0', '0', '1'], 'another start is another transcode');
  const [one, other, later] = await Promise.all(trimmed.map(async (answer) => Buffer.from(await answer.arrayBuffer())));
  assert.ok(one!.equals(other!) && !one!.equals(later!));

  // The preparing request is left unanswered until its copy is complete. Once a file shows up in
  // the folder of copies, a second request asks for the same clip while it may still be growing,
  // and has to receive as many bytes as a reader of the finished copy.
  const preparing = stream(clip, `${alpha}&prepare=1`);
  while (readdirSync(copies).length === 0) await setTimeout(5);
  const growing = await stream(clip, alpha);
  assert.deepEqual(await (await preparing).json(), { success: true, prepared: true, cacheHit: false });
  const ready = await stream(clip, alpha);
  assert.equal(ready.headers.get('x-torva-ndi-alpha-cache'), 'hit');
  const [whileGrowing, finished] = await Promise.all([growing.arrayBuffer(), ready.arrayBuffer()]);
  assert.equal(whileGrowing.byteLength, finished.byteLength);
  // A finished copy can be read in parts, unlike the running transcode above, which answered such
  // a request with 410.
  const part = await stream(clip, alpha, { headers: { Range: 'bytes=0-3' } });
  assert.equal(part.status, 206);
});

test('what a file holds decides how an output gets it, and its row says when nobody can play it', async () => {
  // Both sides are odd on purpose: H.264 with the usual 4:2:0 colours needs even ones, so the
  // conversion has to adapt the size.
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=1281x721:rate=25:duration=1'];
  const tone = ['-f', 'lavfi', '-i', 'sine=duration=1'];
  const make = (name: string, ...args: string[]) => {
    execFileSync('ffmpeg', ['-loglevel', 'error', ...args, join(folder, name)]);
  };
  make('mpeg4.mp4', ...picture, ...tone, '-c:v', 'mpeg4');
  make('h264.mp4', ...picture, ...tone, '-pix_fmt', 'yuv444p');
  make('sound.mp4', ...tone);
  make('sound.ts', ...tone);
  make('sound.aiff', ...tone);
  make('still.tiff', ...picture, '-frames:v', '1');
  make('photo.jpg', ...picture, '-frames:v', '1');
  make('late.aac', ...tone, '-af', 'adelay=4000');
  make('foreign.mov', ...picture, ...tone, '-c:v', 'mpeg4', '-c:a', 'pcm_s16le');
  const clip = readFileSync(join(folder, 'foreign.mov'), 'latin1');
  // Renames the sound format inside the file, so that its picture can be played but its sound
  // can't. The new tag has four letters like the old one and latin1 maps each byte to one
  // character, so no other byte changes or shifts.
  writeFileSync(join(folder, 'foreign.mov'), clip.replace('sowt', 'ac-4'), 'latin1');
  writeFileSync(join(folder, 'empty.mp4'), '');
  writeFileSync(join(folder, 'text.mp3'), 'This is a text, whatever it is called.\n'.repeat(50));
  // The fault told for the file, the value of the transcoding header for an output, where null
  // means sent as it is, and whether a sound of more than 50,000 bytes can be had. foreign.mov
  // shows that a clip without usable sound is no fault.
  const cases: [name: string, fault: string | null, form: string | null, isHeard: boolean][] = [
    ['mpeg4.mp4', null, 'h264-fast', true],
    ['h264.mp4', null, null, true],
    ['foreign.mov', null, 'h264-fast', false],
    ['sound.mp4', null, null, true],
    ['sound.ts', null, 'aac', true],
    ['sound.aiff', null, 'aac', true],
    ['still.tiff', null, 'png', false],
    ['photo.jpg', null, null, false],
    ['b.MP4', 'File can’t be read', 'h264-fast', false],
    ['empty.mp4', 'File is empty', null, false],
    ['text.mp3', 'File can’t be read', 'aac', false],
    ['missing.mp4', 'File is gone', null, false],
    ['../outside.mp4', 'File is gone', null, false],
  ];
  for (const [name, fault, form, isHeard] of cases) {
    const told = await read<FileFaultAnswer>(`${source}/fault?path=${encodeURIComponent(name)}`);
    assert.equal(told.fault, fault, name);
    const { headers } = await stream(name, '&ndi=1', { method: 'HEAD' });
    const answer = await stream(name, '&ndi=1');
    assert.equal(answer.headers.get('x-torva-ndi-transcoded'), form, name);
    const { byteLength } = await answer.arrayBuffer();
    // A converted stream can't be read in parts, and its HEAD answer already has to say so. Files
    // with a fault are left out, since their streams may hold nothing.
    if (!fault)
      assert.deepEqual([headers.get('accept-ranges'), byteLength > 500], [form ? 'none' : 'bytes', true], name);
    // A stream that breaks off counts as no sound here instead of failing the test.
    const sound = await (await stream(name, '&audio=1')).arrayBuffer().catch(() => Buffer.alloc(0));
    assert.equal(sound.byteLength > 50_000, isHeard, name);
  }
  const shown = await fetch(`${source}/icon?path=photo.jpg`, { headers: operator.headers });
  assert.equal(shown.status, 200);
  const made = join(home, 'made.mp4');
  writeFileSync(made, Buffer.from(await (await stream('mpeg4.mp4', '&ndi=1')).arrayBuffer()));
  // framecrc lists one line per packet with stream, decoding time and presentation time. The
  // expression takes the third number, and the header gives the time base. At 25 pictures a second
  // the second picture belongs at 0.04 seconds.
  const told = ['-loglevel', 'error', '-i', made, '-map', '0:v', '-c', 'copy', '-f', 'framecrc', '-'];
  const frames = execFileSync('ffmpeg', told, { encoding: 'utf8' });
  const [, second] = [...frames.matchAll(/^0, +\d+, +(\d+)/gm)].map(([, time]) => Number(time));
  const perSecond = Number(/#tb 0: 1\/(\d+)/.exec(frames)![1]);
  assert.equal(second! / perSecond, 0.04, 'its own sound puts no picture off: the engine sends that of the file');
  const measured = await postJson(`${source}/duration`, { path: 'late.aac' }, operator.headers);
  const { duration } = (await measured.json()) as { duration: number };
  assert.equal(Math.round(duration), 5, 'its silent beginning doesn’t make it longer');
});

test('a scanned TIFF is red and upright on the output and in the list', async () => {
  // Orientation 6 means that the stored picture has to be turned by a quarter: 320 by 180 becomes
  // 180 by 320. The list picture is 96 wide, and 96 × 320 / 180 gives a height of 171.
  const scan = sharp({ create: { width: 320, height: 180, channels: 3, background: 'red' } });
  await scan
    .tiff({ compression: 'jpeg', tile: true })
    .withMetadata({ orientation: 6 })
    .toFile(join(folder, 'scan.tif'));
  // Not awaited yet, so the icon and the output picture are made from the same file at the same
  // time.
  const icon = fetch(`${source}/icon?path=scan.tif&res=96`, { headers: operator.headers });
  for (const [answer, size] of [
    [await stream('scan.tif', '&ndi=1'), [180, 320]],
    [await icon, [96, 171]],
  ] as const) {
    const picture = sharp(await answer.arrayBuffer());
    const { width, height } = await picture.metadata();
    const [red, green] = (await picture.stats()).channels.map(({ mean }) => mean);
    assert.deepEqual([width, height, red! > 240, green! < 15], [...size, true, true]);
  }
});

test('what moves on a tape has no teeth on the output', async () => {
  const tape = ['-f', 'lavfi', '-i', 'color=white:size=320x180:rate=50:duration=0.4', '-vf'];
  // Pictures alternate between a dark bar at columns 0 to 99 and one at 100 to 199. Two of them at
  // a time are woven into one, line by line, so within the bars neighbouring lines differ sharply,
  // as in interlaced recordings.
  const lines = `geq=lum='if(between(X,100*mod(N,2),100*mod(N,2)+99),16,235)':cb=128:cr=128,tinterlace=interleave_top`;
  const coded = ['-pix_fmt', 'yuv420p', '-flags', '+ilme+ildct', '-x264-params', 'tff=1'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...tape, lines, ...coded, join(folder, 'tape.mp4')]);
  const made = join(home, 'tape.mp4');
  writeFileSync(made, Buffer.from(await (await stream('tape.mp4', '&ndi=1')).arrayBuffer()));
  const picture = [
    '-loglevel',
    'error',
    '-ss',
    '0.1',
    '-i',
    made,
    '-frames:v',
    '1',
    '-f',
    'rawvideo',
    '-pix_fmt',
    'gray',
    '-',
  ];
  const levels = execFileSync('ffmpeg', picture);
  const [line, next] = [90, 91].map((y) => levels[y * 320 + 50]!);
  assert.ok(Math.abs(line! - next!) < 30, `${line} and ${next}`);
});

test('a phone’s clip for bright screens is as bright on the output as any other', async () => {
  // 0xBF is 191, about 75 percent of 255, and at 75 percent the HLG curve that the tags below
  // declare has its reference white. On the output this has to come close to full white: a mean
  // between 235 and 245 rounds to 24, while an unconverted 191 would give 19.
  const white = ['-f', 'lavfi', '-i', 'color=0xBFBFBF:size=320x180:duration=0.2', '-pix_fmt', 'yuv420p'];
  const tags = ['-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67', '-colorspace', 'bt2020nc'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...white, ...tags, join(folder, 'phone.mp4')]);
  const answer = await stream('phone.mp4', '&ndi=1');
  const made = join(home, 'phone.mp4');
  writeFileSync(made, Buffer.from(await answer.arrayBuffer()));
  const first = ['-loglevel', 'error', '-i', made, '-frames:v', '1', '-f', 'image2pipe', '-c:v', 'png', '-'];
  const [level] = (await sharp(execFileSync('ffmpeg', first)).stats()).channels;
  assert.equal(Math.round(level!.mean / 10), 24);
});

test('a clip has a picture and a sound its waveform, kept until the file changes', async () => {
  const clip = encodeURIComponent('News/half.mov');
  const preview = async (address: string) => {
    const answer = await fetch(`${source}/${address}`, { headers: operator.headers });
    return { status: answer.status, type: answer.headers.get('content-type'), bytes: await answer.arrayBuffer() };
  };
  // Both requests ask for the same preview at once and have to get the same picture.
  const [first, same] = await Promise.all([preview(`icon?path=${clip}&res=96`), preview(`icon?path=${clip}&res=96`)]);
  assert.deepEqual([first.status, first.type, first.bytes], [200, 'image/jpeg', same.bytes]);
  const drawn = await preview(`waveform?path=${encodeURIComponent(sound)}&width=100`);
  // A PNG has its width at byte 16, behind 8 bytes of signature and the length and name of the
  // first chunk. 100 was asked for and 240 is what comes.
  assert.deepEqual([drawn.status, drawn.type, new DataView(drawn.bytes).getUint32(16)], [200, 'image/png', 240]);
  // A clip that can't be decoded has no picture, a video has no waveform, and a request without a
  // path is refused before any file is looked for.
  const refused: [string, number][] = [
    ['icon?path=b.MP4', 404],
    [`waveform?path=${clip}`, 415],
    ['waveform?path=missing.wav', 404],
    ['icon', 400],
  ];
  for (const [address, status] of refused) assert.equal((await preview(address)).status, status, address);
});
