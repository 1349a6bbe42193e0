/*
 * Runs HiddenPage in a real browser and checks the pixels and events that come out. `before` makes
 * two films, a small web server and one PainterBrowser for the tests to share; the test of a
 * hanging browser starts its own. A test typically loads a page, changes it with `run`, then waits
 * for a fitting picture with `nextPaint` or asks for one with `capture`. Signals to processes
 * bring about crashes and hangs, and mocked intervals shorten the long silences. Listeners go on
 * before the step that sets off their event, because `once` misses what has already passed.
 */
import assert from 'node:assert/strict';
import { execFile, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { promisify } from 'node:util';
import { openSandbox } from '../../../../tests/support/openSandbox.ts';
import { THOROUGHLY } from '../../../shared/cleaning.ts';
import type { Bitmap } from '../DesktopPlatform.ts';
import { HiddenPage } from './HiddenPage.ts';
import { PainterBrowser } from './PainterBrowser.ts';

/**
 * Wide enough for the nine boxes of 40, which take 360 pixels, and equal to the size of
 * `/whole-film`, which must fill the picture.
 */
const SIZE = { width: 640, height: 360 };
const ORANGE_QUARTER = [0, 32, 64, 64]; // rgba(255, 128, 0, 0.25), multiplied and as blue, green, red, alpha
const GREEN = [0, 255, 0, 255];
/**
 * Half of 255 is about 128, in blue as in alpha, because colours come multiplied by their alpha.
 * The WebGL clear colour (0, 0, .5, .5) is already given in that form.
 */
const HALF_BLUE = [128, 0, 0, 128];

// Each box is 40 wide; what it shows in its middle is known.
const CONTENTS: [what: string, html: string, expected: number[]][] = [
  ['nothing', '', [0, 0, 0, 0]],
  ['a transparent colour', '<div style="background:rgba(255,128,0,.25)"></div>', ORANGE_QUARTER],
  ['a drawing', '<canvas width="40" height="40" data-fill="#0f0"></canvas>', GREEN],
  ['a drawing of another size than its box', '<canvas width="400" height="400" data-fill="#0f0"></canvas>', GREEN],
  ['a 3D drawing', '<canvas width="40" height="40" data-gl></canvas>', HALF_BLUE],
  ['a picture', `<img src="data:image/svg+xml,${encodeURIComponent(svg('lime'))}">`, GREEN],
  ['a film with transparency', '<video src="/film" autoplay muted loop></video>', HALF_BLUE],
  ['a frame', '<iframe src="/inner"></iframe>', GREEN],
  ['a shadow root', '<div data-shadow></div>', GREEN],
];

/**
 * Its quotes would end the `src` attribute that it is put into, so the caller encodes it first.
 */
function svg(colour: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><rect width="40" height="40" fill="${colour}"/></svg>`;
}

/**
 * Box i starts at i * 40, so its middle is at i * 40 + 20. The drawings are repeated in each
 * animation frame. The script logs its line last, when the canvases and the shadow root are set
 * up, and with it what `window.open` returned.
 */
const PAGE = `<!doctype html><style>body{margin:0} .box{position:absolute;top:0;width:40px;height:40px}
.box>*{display:block;position:absolute;width:40px;height:40px;border:0}</style>
${CONTENTS.map(([, html], i) => `<div class="box" style="left:${i * 40}px">${html}</div>`).join('')}
<div id="mark" style="position:absolute;top:200px;width:40px;height:40px"></div>
<script>
for (const canvas of document.querySelectorAll('[data-fill]')) {
  const ink = canvas.getContext('2d');
  const draw = () => { ink.fillStyle = canvas.dataset.fill; ink.fillRect(0, 0, canvas.width, canvas.height); requestAnimationFrame(draw); };
  draw();
}
for (const canvas of document.querySelectorAll('[data-gl]')) {
  const gl = canvas.getContext('webgl');
  const draw = () => { gl.clearColor(0, 0, .5, .5); gl.clear(gl.COLOR_BUFFER_BIT); requestAnimationFrame(draw); };
  draw();
}
for (const host of document.querySelectorAll('[data-shadow]')) {
  host.attachShadow({ mode: 'open' }).innerHTML = '<div style="width:40px;height:40px;background:lime"></div>';
}
console.log('[page] ready', window.open('/other'));
</script>`;

const folder = mkdtempSync(join(tmpdir(), 'torva-painter-'));
let server: Server;
let origin: string;
let painter: PainterBrowser;

/** One second of a colour. */
async function makeFilm(colour: string, size: string, format: string): Promise<Buffer> {
  const source = ['-f', 'lavfi', '-i', `color=c=${colour}:s=${size}:d=1,format=${format}`];
  // The film comes out on stdout. Without the `buffer` encoding its bytes would be decoded as text
  // and spoilt.
  const { stdout } = await promisify(execFile)(
    'ffmpeg',
    ['-v', 'error', ...source, '-c:v', 'libvpx-vp9', '-f', 'webm', '-'],
    { encoding: 'buffer' },
  );
  return stdout;
}

before(async () => {
  const films = {
    '/film': await makeFilm('blue@0.5', '40x40', 'yuva420p'),
    '/whole-film': await makeFilm('orange', '640x360', 'yuv420p'),
  };
  // The films are made before this, since the handler looks them up by path. A path that is
  // neither a film nor `/inner` gets PAGE, so `/page` needs no entry. Port 0 lets the system
  // choose a free one, which is known only after `listening`.
  server = createServer((request, response) => {
    const film = films[request.url as keyof typeof films];
    response.setHeader('Content-Type', film ? 'video/webm' : 'text/html');
    response.end(film ?? (request.url === '/inner' ? '<body style="background:lime">' : PAGE));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  openSandbox(folder);
  painter = new PainterBrowser(`test-${process.pid}`, () => {});
});

after(async () => {
  await painter.close();
  // `close` alone lets open connections live on, and one of those would keep the process from
  // ending.
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true });
});

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // it has just ended
  }
}

/**
 * Four bytes a pixel, row after row: in a picture 640 wide, (20, 20) starts at (20 * 640 + 20) * 4
 * = 51280.
 */
const pixel = ({ width, bgra }: Bitmap, x: number, y: number) => [...bgra.subarray((y * width + x) * 4).subarray(0, 4)];

/**
 * Pictures from before a change, or from before a film has started, arrive too, so it passes over
 * them until one is `good`. It sets no time limit.
 */
async function nextPaint(page: HiddenPage, good: (bitmap: Bitmap) => boolean): Promise<Bitmap> {
  for (;;) {
    const [bitmap] = (await once(page, 'paint')) as [Bitmap];
    if (good(bitmap)) return bitmap;
  }
}

/** One that is to stay: else somebody would wait for its pictures for ever. */
function openPage(size: typeof SIZE, fps = 25): HiddenPage {
  const page = new HiddenPage(painter, { ...size, fps });
  page.once('gone', ({ reason }) => {
    throw new Error(`The page is gone: ${reason}`);
  });
  return page;
}

// The nine contents become ready at different moments, yet they must all be right in one and the
// same picture. A difference of 2 in a channel is allowed for rounding.
test('every kind of content is painted where it belongs, with its transparency', async () => {
  const page = openPage(SIZE);
  const line = once(page, 'console');
  const missing = once(page, 'picture-missing');
  await page.load(`${origin}/page`);
  assert.deepEqual(await line, ['[page] ready null'], 'a painted page opens no window');

  const shown = ([, , expected]: (typeof CONTENTS)[number], i: number, bitmap: Bitmap) =>
    pixel(bitmap, i * 40 + 20, 20).every((value, channel) => Math.abs(value - expected[channel]!) <= 2);
  const bitmap = await nextPaint(page, (b) => CONTENTS.every((content, i) => shown(content, i, b))).catch(() => null);
  assert.ok(bitmap);
  // Both names lead to the same server, but to the browser they are different origins. The image
  // therefore counts as foreign, and its address is what the event must carry.
  const elsewhere = `${origin.replace('127.0.0.1', 'localhost')}/film`;
  await page.run(`document.body.append(Object.assign(new Image(), { src: '${elsewhere}' })); 1`);
  assert.deepEqual(await missing, [elsewhere]);
  page.destroy();
});

// Takes four samples with the film as an ordinary element and four more with it painted from
// below, then compares them channel by channel.
test('a film that fills the picture looks the same when it lies under the page', async () => {
  const page = openPage(SIZE);
  await page.load(`${origin}/inner`);
  await page.run(`document.body.style = 'margin: 0; background: none'; document.body.innerHTML =
    '<video src="/whole-film" autoplay muted loop style="position:absolute"></video>' +
    '<div style="position:absolute;width:40px;height:40px;background:rgba(0,0,255,.5)"></div>'; 1`);
  const film = `document.querySelector('video')`;
  // The first spot lies under the half transparent blue box and shows how the two blend; the
  // second shows the film alone.
  const look = (bitmap: Bitmap) => [pixel(bitmap, 20, 20), pixel(bitmap, 600, 340)];
  /** Whole, and halfway out. */
  const looks = async () => {
    const whole = look(await page.capture());
    await page.run(`${film}.style.opacity = '0.5'; 1`);
    const half = look(await page.capture());
    await page.run(`${film}.style.opacity = ''; 1`);
    return [...whole, ...half];
  };
  // Orange has full red, which is channel 2. Until the film plays, that spot is empty and its red
  // is 0.
  await nextPaint(page, (bitmap) => pixel(bitmap, 600, 340)[2]! > 200);
  const before = await looks();

  // The element is hidden, so what still shows of the film can only come from below. `paintUnder`
  // is called on `top` because the page runs in a frame of the painter page.
  assert.equal(await page.run(`${film}.style.visibility = 'hidden'; top.paintUnder(${film})`), true);
  const after = await looks();
  const apart = after.flat().map((value, at) => Math.abs(value - before.flat()[at]!));
  assert.ok(Math.max(...apart) <= 2, `${JSON.stringify(after)} in place of ${JSON.stringify(before)}`);

  await page.run(`${film}.remove(); 1`);
  assert.deepEqual(look(await page.capture())[1], [0, 0, 0, 0], 'it goes with its element');
  await page.run(`document.body.innerHTML = '<video src="/film" autoplay muted loop></video>'; 1`);
  // The small film has to be playing before it is offered, so that its size of 40 by 40 is the
  // reason for the refusal and not a film that has yet to load.
  await nextPaint(page, (bitmap) => pixel(bitmap, 20, 20)[3]! > 0);
  assert.equal(await page.run(`top.paintUnder(${film})`), false, 'a small one is the page’s own');
  page.destroy();
});

test('what a page has let go of is gone as soon as it has the browser clean up', async () => {
  const page = openPage(SIZE);
  await page.load(`${origin}/inner`);
  // The object is made in one script and looked for in a later one, because a WeakRef keeps its
  // target alive until the job that made it is over.
  await page.run('globalThis.left = new WeakRef({}); 1');
  assert.equal(
    await page.run(`collectGarbage(${JSON.stringify(THOROUGHLY)}).then(() => typeof left.deref())`),
    'undefined',
  );
  page.destroy();
});

/**
 * `unshare` gives the command its own view of the mounts, so the small /dev/shm is not seen
 * outside. The first argument after the script becomes `$0`, the program to run. One picture of
 * 640 by 360 already takes 921,600 of the 1,048,576 bytes.
 */
const WITH_SMALL_MEMORY = ['-rm', 'sh', '-c', 'mount -t tmpfs -o size=1m none /dev/shm && exec "$0" "$@"'];
/**
 * Tries the mount with `true` as the program, since some systems do not let an ordinary user do
 * this.
 */
const canMount = process.platform === 'linux' && spawnSync('unshare', [...WITH_SMALL_MEMORY, 'true']).status === 0;

test('all that works in a container without room in its shared memory', { skip: !canMount }, () => {
  // Runs this same file again, but only the test whose name has "every kind" in it. This test's
  // own name does not match, so it does not start itself over and over.
  const again = [...process.execArgv, '--test-name-pattern=every kind', import.meta.filename];
  // Without NODE_TEST_CONTEXT the child is a test run of its own, with a report that can be read
  // in the message below. If the time runs out, the status is null and the assertion fails.
  const { status, stdout } = spawnSync('unshare', [...WITH_SMALL_MEMORY, process.execPath, ...again], {
    env: { ...process.env, NODE_TEST_CONTEXT: undefined },
    timeout: 300_000,
  });
  assert.equal(status, 0, stdout.toString());
});

test('every row of a picture is in its place, whatever its size', async () => {
  // A width of 1001 gives rows of 4004 bytes, so padding left at the end of rows would push the
  // later ones out of place.
  for (const [width, height] of [
    [16, 16],
    [1001, 701],
    [2560, 1440],
  ] as const) {
    const page = openPage({ width, height });
    await page.load(`${origin}/inner`);
    // Each row carries its number in its colour, the high byte in green and the low one in blue.
    // Row 700 is rgb(7 2 188), read back as [188, 2, 7, 255]. Looking at both ends of a row shows
    // a shift to either side.
    await page.run(`document.body.style.margin = 0;
      for (let y = 0; y < ${height}; y++) document.body.append(Object.assign(document.createElement('div'),
        { style: 'height: 1px; background: rgb(7 ' + (y >> 8) + ' ' + (y & 255) + ')' })); 1`);
    const bitmap = await page.capture();
    for (let y = 0; y < height; y += 1) {
      for (const x of [0, width - 1]) assert.deepEqual(pixel(bitmap, x, y), [y & 255, y >> 8, 7, 255]);
    }
    page.destroy();
  }
});

test('whatever moves, moves in the picture too', async () => {
  // Each entry pairs a state in which the box is gone from column 20 with one in which it is
  // there. The box goes back and forth between them for ever, each by another CSS property.
  const ends = {
    'translate: 40px 0': 'translate: 0',
    'opacity: 0': 'opacity: 1',
    'clip-path: inset(0 0 0 100%)': 'clip-path: inset(0)',
    'background-color: #fff0': 'background-color: #fff',
    'filter: opacity(0)': 'filter: opacity(1)',
    'left: 1000px': 'left: 0',
  };
  const page = openPage(SIZE);
  await page.load(`${origin}/inner`);
  const moves = Object.entries(ends).map(
    ([gone, there], i) => `<style>@keyframes m${i} { from { ${gone} } to { ${there} } }</style>
      <b style="position:fixed;top:${i * 40}px;width:40px;height:40px;background:#fff;animation:m${i} .3s infinite alternate"></b>`,
  );
  await page.run(
    `document.body.style.background = 'none'; document.body.innerHTML = ${JSON.stringify(moves.join(''))}`,
  );
  // Box i is looked for in its own row, at i * 40 + 20. It must be seen and then be gone again, so
  // a picture that stands still cannot pass.
  for (const i of moves.keys()) {
    await nextPaint(page, (bitmap) => pixel(bitmap, 20, i * 40 + 20)[3]! > 200);
    await nextPaint(page, (bitmap) => pixel(bitmap, 20, i * 40 + 20)[3]! < 50);
  }
  page.destroy();
});

test('what pictures showed of a drawing that moves is soon let go', async () => {
  const page = openPage({ width: 1920, height: 1080 });
  await page.load(`${origin}/inner`);
  // The registry calls `done` when the browser collects the empty object, which nothing else
  // holds. It is kept on `globalThis`, as a registry that is itself collected may not call back.
  await page.run(`const ink = Object.assign(document.createElement('canvas'), { width: 1920, height: 1080 }).getContext('2d');
    document.body.append(ink.canvas);
    const draw = (now) => { ink.fillStyle = 'hsl(' + now / 50 + ' 90% 50%)'; ink.fillRect(0, 0, 1920, 1080); requestAnimationFrame(draw); };
    requestAnimationFrame(draw);
    globalThis.cleanedUp = new Promise((done) => { globalThis.watch = new FinalizationRegistry(done); watch.register({}); }); 1`);
  let pictures = 0;
  page.on('paint', () => void pictures++);
  await page.run('cleanedUp.then(() => 1)');
  // A picture is 1920 * 1080 * 4 = 8,294,400 bytes, so 400 of them would come to more than 3 GB.
  assert.ok(pictures < 400, `the browser cleaned up after ${pictures} pictures of 8 MB`);
  page.destroy();
});

test('a change that comes between two paints of a slow page is painted all the same', async () => {
  // At two pictures a second, lime and red can both fall between two paints. The last colour has
  // to show even though no further change follows it.
  const page = openPage({ width: 1920, height: 1080 }, 2);
  await page.load(`${origin}/inner`);
  const paint = (colour: string) => page.run(`document.body.style.background = '${colour}'; 1`);
  assert.equal(await paint('blue'), 1);
  await nextPaint(page, (bitmap) => pixel(bitmap, 5, 5)[0] === 255);
  await paint('lime');
  await paint('red');
  await nextPaint(page, (bitmap) => pixel(bitmap, 5, 5)[2] === 255);
  const colours: [string, number[]][] = [
    ['blue', [255, 0, 0, 255]],
    ['lime', GREEN],
  ];
  // Ten rounds, blue and lime in turn. The first capture may be answered with the old colour; the
  // second has a higher number, so a picture taken before it was asked for must not answer it.
  for (const [colour, shown] of Array(5).fill(colours).flat()) {
    void page.capture(); // may still be on its way when the page changes
    await paint(colour);
    assert.deepEqual(pixel(await page.capture(), 5, 5), shown, 'a capture shows the page as it is now');
  }
  page.destroy();
});

test('a page that cannot load, and one whose process dies, say so', async () => {
  // Made directly, since `openPage` throws on `gone`, which is expected here. The browser refuses
  // port 1 by itself, so the failure does not depend on the network.
  const page = new HiddenPage(painter, { ...SIZE, fps: 25 });
  const failed = once(page, 'load-failed');
  await assert.rejects(page.load('http://127.0.0.1:1/'), { code: 'ERR_UNSAFE_PORT' });
  assert.equal((await failed)[0].code, 'ERR_UNSAFE_PORT');

  // A failed load does not use up the page: the same one loads the next address, and only then is
  // its process killed.
  await page.load(`${origin}/inner`);
  const gone = once(page, 'gone');
  assert.ok(page.pid);
  process.kill(page.pid, 'SIGKILL');
  assert.equal((await gone)[0].reason, 'killed');
  page.destroy();
});

test('a page that stops painting without a word is told as gone', async ({ mock }) => {
  // Has to come before `load`, which starts the interval that asks for pictures. Only intervals
  // are mocked; the time limit for loading still runs on the real clock.
  mock.timers.enable({ apis: ['setInterval'] });
  const page = new HiddenPage(painter, { ...SIZE, fps: 25 });
  await page.load(`${origin}/inner`);
  await page.capture();
  // Each tick is one request, and the paint that answers it sets the count back to 0. Ticking on
  // without waiting would pass the limit of five on a healthy page.
  for (let second = 0; second < 20; second += 2) {
    mock.timers.tick(2000);
    await once(page, 'paint'); // what stands still is painted too when it is asked for
  }
  const gone = once(page, 'gone');
  // A stopped process does not end, so no crash is reported and silence is the only sign. Six
  // ticks follow, and the sixth request goes beyond the limit of five. That also rejects the
  // capture still waiting.
  process.kill(page.pid!, 'SIGSTOP');
  const refused = assert.rejects(page.capture(), /painted nothing/);
  for (let second = 0; second <= 10; second += 2) mock.timers.tick(2000);
  assert.match((await gone)[0].reason, /painted nothing/);
  await refused;
  process.kill(page.pid!, 'SIGKILL');
  page.destroy();
});

test('a browser from which no page gets a picture is ended, and one that still paints a page is not', async ({
  mock,
}) => {
  mock.timers.enable({ apis: ['setInterval'] });
  const own = new PainterBrowser(`hanging-${process.pid}`, () => ends.push('ended'));
  const ends: string[] = [];
  const open = async () => {
    const page = new HiddenPage(own, { ...SIZE, fps: 25 });
    await page.load(`${origin}/inner`);
    await page.capture();
    return page;
  };
  const [silent, painted] = [await open(), await open()];
  process.kill(silent.pid!, 'SIGSTOP');
  // For 30 seconds one page is silent while the other delivers a picture after each tick. The
  // silent one may be given up, but the browser has to stay.
  for (let second = 0; second < 30; second += 2) {
    mock.timers.tick(2000);
    await painted.capture();
  }
  assert.deepEqual(ends, []);

  const { pid } = (await own.processes()).find(({ type }) => type === 'browser')!;
  // Now the browser's main process stands still, so no page can get a picture. The page being
  // opened at that moment must be refused too, not left waiting.
  process.kill(pid, 'SIGSTOP');
  const gone = once(painted, 'gone');
  const refused = assert.rejects(open());
  for (let second = 0; second < 20; second += 2) mock.timers.tick(2000);
  await gone;
  await refused;
  assert.deepEqual(ends, ['ended']);
  // The same PainterBrowser must be able to paint again after its browser was ended.
  (await open()).destroy();
  for (const page of [silent, painted]) page.destroy();
  await own.close();
});

test('a page whose process dies while it is made fails, and the next one works', async () => {
  const page = new HiddenPage(painter, { ...SIZE, fps: 25 });
  let isMaking = true;
  const made = page.load(`${origin}/inner`).finally(() => {
    isMaking = false;
  });
  // The load may fail while the loop below is still waiting for the process list. Without this
  // handler that would count as an unhandled rejection.
  made.catch(() => {});
  // When the page's process appears is not known, so the renderers are killed again and again
  // until the load has settled.
  while (isMaking) {
    const renderers = (await painter.processes()).filter(({ type }) => type === 'renderer');
    for (const { pid } of renderers) kill(pid);
  }
  await assert.rejects(made);
  page.destroy();

  // the browser may give it a process that has just ended too
  while (!(await opens()));
});

/**
 * Tells whether a new page gets as far as a picture. A failure becomes false so that the caller
 * can try again, and the page is destroyed either way.
 */
async function opens(): Promise<boolean> {
  const page = new HiddenPage(painter, { ...SIZE, fps: 25 });
  const painted = page.load(`${origin}/inner`).then(() => page.capture());
  return painted
    .then(
      () => true,
      () => false,
    )
    .finally(() => page.destroy());
}
