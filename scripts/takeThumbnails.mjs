// Takes pictures of the shipped graphics for the template browser: node --import tsx scripts/takeThumbnails.mjs [FOLDER...]
import { createReadStream, existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, extname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { launchBrowser } from '../tests/support/launchBrowser.ts';
import { buildGraphics, thumbnailOf } from './buildGraphics.mjs';

const sources = resolve(dirname(fileURLToPath(import.meta.url)), '../app/Templates');
const TYPES = { '.html': 'text/html', '.mjs': 'text/javascript', '.css': 'text/css', '.json': 'application/json' };
const SIZE = { width: 320, height: 180 };

/** What fields show in place of their examples. */
const SAMPLES = {
  'Name here': 'Name Surname',
  'Title here': 'What they do',
  'Headline here': 'What happened',
  'Text here': 'And what it means for everybody who was there',
  'Quotation here': 'Something worth repeating',
  'Place here': 'Harbour',
  'Source here': 'Who counted',
  'Programme here': 'Tonight',
  'Team here': 'Home',
  Station: 'Torva',
};
/**
 * The first name and each third one after it are short: `players(1, 4)` gives 1 Name, 2 Name
 * Surname, 3 Name Surname, 4 Name.
 */
const players = (from, to) =>
  Array.from({ length: to - from + 1 }, (_, i) => `${from + i} ${i % 3 ? 'Name Surname' : 'Name'}`).join('\n');
/** What only one graphic shows. */
const OWN_SAMPLES = {
  Bumper: { f0: 'Tonight' },
  Weather: { f2: 'Sun and clouds' },
  Scoreboard: { f1: '2', f2: 'Away', f3: '1', f4: '67:14', f6: '', f7: '2nd half' },
  Barcode: { f0: 'Ticket', f1: 'For tonight', f2: '1234' },
  'QR-Barcode': { f0: 'Read more', f1: 'On your telephone' },
  BroadcastSchedule: { f1: '19:00 Name\n20:00 Longer name\n21:15 Name\n22:30 The longest name\n23:00 Name' },
  Analytics: { f0: 'How far it is', f1: 62, f5: '' },
  EndCredits: { f1: 'Presented by: Name Surname\n\nCamera: Name\nSound: Name Surname\nEditor: Name\n\nProducer: Name' },
  TeamLineup: { f2: players(1, 11), f3: players(12, 16) },
};
/** What shows nothing of itself where it stands is shown on its way, after so many milliseconds. */
const ON_THE_WAY = {
  SweepEffect: 340,
  SweepEffectRight: 340,
  SweepEffectUp: 340,
  SweepEffectDown: 340,
  EndCredits: 10_000,
};

const built = await mkdtemp(join(tmpdir(), 'torva-thumbnails-'));
/**
 * Port 0 lets the system choose a free one, which `take` reads from `server.address()`.
 */
const server = createServer(({ url }, answer) => {
  const file = join(built, decodeURIComponent(new URL(url, 'http://localhost').pathname));
  if (!existsSync(file)) return answer.writeHead(404).end();
  answer.writeHead(200, { 'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream' });
  createReadStream(file).pipe(answer);
}).listen(0, '127.0.0.1');
const browser = await launchBrowser();
try {
  await buildGraphics(built);
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  // The page's date stands still, so a graphic that shows the time looks the same in each run.
  await page.clock.setFixedTime(new Date(2027, 0, 14, 19, 47, 38));
  const wanted = process.argv.slice(2);
  for (const folder of wanted.length > 0 ? wanted : await readdir(sources)) {
    const manifests = (await readdir(join(built, folder))).filter((file) => file.endsWith('.ograf.json'));
    for (const manifest of manifests) await take(page, folder, manifest);
  }
} finally {
  await browser.close();
  server.close();
  await rm(built, { recursive: true });
}

async function take(page, folder, manifestFile) {
  const manifest = JSON.parse(await readFile(join(built, folder, manifestFile), 'utf8'));
  const entry = manifest.v_torva.legacyEntry ?? 'wrapper.html';
  const fields = Object.entries(manifest.schema.properties).filter(([name]) => name !== 'placement');
  // An example that `SAMPLES` knows is exchanged, another one stands as it is, and a field without
  // examples shows its default: "Name here" becomes "Name Surname".
  const sampleOf = ({ examples: [example] = [], default: initial }) => SAMPLES[example] ?? example ?? initial;
  const samples = Object.fromEntries(fields.map(([name, field]) => [name, sampleOf(field)]));
  // Spread last, so that a graphic's own samples win over the general ones.
  const data = { ...samples, ...OWN_SAMPLES[folder] };

  await page.goto(`http://127.0.0.1:${server.address().port}/${encodeURIComponent(folder)}/${entry}`);
  // `ografReady` has to settle first, because the page sets `ografComponent` just then.
  await page.evaluate(async (values) => {
    await window.ografReady;
    await window.ografComponent.updateAction({ data: values });
    await window.ografComponent.playAction();
  }, data);
  if (ON_THE_WAY[folder]) await page.evaluate(goTo, ON_THE_WAY[folder]);
  const picture = await page.screenshot({ omitBackground: true });
  await writeFile(join(sources, folder, thumbnailOf(manifest)), await closeUp(picture));
  console.log(manifest.name);
}

/**
 * Runs inside the page, so it can't use anything from this module. The graphic is stopped and
 * played anew, and its animations are then halted at `time` milliseconds. Playing isn't awaited,
 * as the picture is wanted from the middle of it; the empty timeout gives the animations a turn to
 * begin.
 */
async function goTo(time) {
  const graphic = window.ografComponent;
  await graphic.stopAction({ skipAnimation: true });
  void graphic.playAction();
  await new Promise((done) => setTimeout(done));
  for (const move of graphic.shadowRoot.getAnimations()) {
    move.pause();
    move.currentTime = time;
  }
}

/** The part of the frame in which something stands, in the frame's shape. */
async function closeUp(picture) {
  // With the alpha channel alone there is one byte for each pixel, so a position in `data` gives
  // column and row by the width.
  const { data, info } = await sharp(picture)
    .ensureAlpha()
    .extractChannel('alpha')
    .raw()
    .toBuffer({ resolveWithObject: true });
  // The bounds begin inside out, so the first visible pixel sets all four.
  let [left, right, top, bottom] = [info.width, 0, info.height, 0];
  for (let at = 0; at < data.length; at++) {
    // What is nearly transparent, below 16 of 255, doesn't count as part of the graphic.
    if (data[at] < 16) continue;
    const [x, y] = [at % info.width, Math.floor(at / info.width)];
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  // A long graphic is recognised by its beginning; whole it would be a thin line.
  const long = Math.min(1000, Math.max(right - left, 300) * 1.16);
  // The height decides where it needs more width than the length does. Something 500 wide and 100
  // high asks for 580 by its length and about 196 by its height, so the part is 580 by 326.
  const tall = (((bottom - top) * 16) / 9) * 1.1;
  const whole = right - left > 1800 && bottom - top > 1000;
  const width = whole ? info.width : Math.min(info.width, Math.round(Math.max(long, tall)));
  const height = Math.round((width * 9) / 16);
  // A part narrower than the graphic begins 4 % of its width before the left edge: from 100 to
  // 1700 the length is capped at 1000, the middle is 560, and the part runs from 60 to 1060.
  const middle = Math.min((left + right) / 2, left + width * 0.46);
  // Keeps the part inside the frame, since `extract` refuses an area that reaches past the
  // picture.
  const within = (at, length, all) => Math.round(Math.min(Math.max(at - length / 2, 0), all - length));
  const part = {
    left: within(middle, width, info.width),
    top: within((top + bottom) / 2, height, info.height),
    width,
    height,
  };
  return sharp(picture).extract(part).resize(SIZE).webp({ quality: 82 }).toBuffer();
}
