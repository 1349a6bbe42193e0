/**
 * Takes pictures of the built graphics over a picture-like ground, to be looked at:
 *   node --import tsx tests/graphics/gallery.ts FOLDER [texts|motion|rounds|colours|scenes] [Graphic...]
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { colourSchemes, type GraphicColours } from '../../app/shared/graphicColours.ts';
import type { GraphicData } from '../../app/shared/graphicPage.ts';
import { alphabets, translate } from './alphabets.ts';
import { samples } from './samples.ts';
import { openStage } from './stage.ts';

/**
 * An empty third part means that no graphic was named, and then all samples are taken. A name that
 * the samples lack is passed over in silence. The scenes take their graphics by fixed names and so
 * are not narrowed by this list.
 */
const [folder = '/tmp/gallery', what = 'texts', ...names] = process.argv.slice(2);
const wanted = Object.entries(samples).filter(([name]) => !names.length || names.includes(name));
await mkdir(folder, { recursive: true });
/**
 * The stage has to be open before the grounds are painted, since paintGround borrows its browser,
 * and both have to be ready before a kind runs, as the helpers below read them from here.
 */
const stage = await openStage();
const grounds = {
  night: await paintGround(''),
  noon: await paintGround('?noon'),
  red: await paintGround('?red'),
};

type Ground = keyof typeof grounds;

/**
 * Milliseconds after the start of an action at which motion takes a picture. The eight, six and
 * six moments make twenty pictures, which is five rows of four on the sheet.
 */
const MOTION_IN = [60, 140, 220, 300, 400, 520, 700, 1000];
const MOTION_UPDATE = [60, 160, 260, 380, 520, 800];
const MOTION_OUT = [60, 160, 260, 340, 420, 500];

const kinds: Record<string, () => Promise<void>> = {
  /** Usual, changed, long, no and foreign texts, over a dark, a light and a red picture in turn. */
  async texts() {
    for (const [name, { page, data, change, long }] of wanted) {
      const none = Object.fromEntries(Object.keys(data).map((field) => [field, '']));
      const foreign = Object.values(alphabets).map((words) => translate(page, data, words));
      // Each variant is laid over the data itself, not over the one before it. overGrounds deals
      // out the grounds by position, so the usual texts stand on night, the changed ones on noon,
      // the long ones on red and the empty ones on night again.
      const texts = [data, { ...data, ...change }, { ...data, ...long }, none, ...foreign];
      const layers: Buffer[] = [];
      for (const text of texts) layers.push(await stand(page, text));
      await sheet(name, await overGrounds(layers), 2);
    }
  },
  async colours() {
    for (const [name, { page, data }] of wanted) {
      const layers: Buffer[] = [];
      for (const colors of Object.values(colourSchemes)) {
        const layer = await stand(page, { ...data, colors, newsSuitePalette: colors });
        // One layer is pushed three times because the ground follows from the index: 0, 1 and 2
        // give night, noon and red. With three columns each scheme then fills exactly one row.
        layers.push(layer, layer, layer);
      }
      await sheet(`${name}-colours`, await overGrounds(layers), 3);
    }
  },
  /** Several graphics over one picture, as they stand on air, and one that moves: docs/graphics shows them. */
  async scenes() {
    const onAir = ['RU3', 'Headline', 'Ticker', 'Clock', 'Bug'];
    const news = ['NewsHeadline', 'NewsTicker', 'NewsBadge', 'NewsSpotlight'];
    await scene('on-air', 'night', colourSchemes.Harbour, onAir);
    await scene('news', 'noon', colourSchemes.Signal, news);
    await scene('daylight', 'noon', colourSchemes.Daylight, ['RU3-2Row', 'NewsBox', 'Ticker', 'Clock', 'Bug']);
    await scene('weather', 'night', colourSchemes.Harbour, ['Weather', 'NewsBadge']);
    await scene('quotation', 'night', colourSchemes.Signal, ['Spotlight', 'Bug']);
    for (const name of ['Start', 'Bumper', 'End'])
      await scene(name.toLowerCase(), 'night', colourSchemes.Harbour, [name]);
    await film('lower-third', 'RU3');
  },
  async motion() {
    for (const [name, { page: path, data, change }] of wanted) {
      const page = await stage.open(path, data);
      const layers: Buffer[] = [];
      // Only the first moment carries the action. The later ones pass an empty string, so that act
      // just moves the time on within the same action.
      const film = async (action: string, times: number[]) => {
        for (const [i, time] of times.entries()) {
          await act(page, i ? '' : action, time);
          layers.push(await page.screenshot({ omitBackground: true }));
        }
        // Far enough on for the moves of this action to be finished before the next one begins, so
        // that no picture mixes two of them.
        await act(page, '', 9000);
      };
      await film('playAction()', MOTION_IN);
      await film(`updateAction(${JSON.stringify({ data: { ...data, ...change } })})`, MOTION_UPDATE);
      await film('stopAction()', MOTION_OUT);
      await page.close();
      await sheet(`${name}-motion`, await overGrounds(layers, ['night']), 4);
    }
  },
  /** What moves all the time, every ten seconds, in each scheme. */
  async rounds() {
    for (const [name, { page: path, data }] of wanted) {
      const pictures: Buffer[] = [];
      for (const colors of Object.values(colourSchemes)) {
        const page = await stage.open(path, { ...data, colors });
        // Runs from 5000 to 75,000 milliseconds, which is eight pictures and thus two rows of four
        // for each scheme. The graphic is played once, at the first of them, and keeps running
        // through the rest.
        for (let time = 5000; time < 85_000; time += 10_000) {
          await act(page, time === 5000 ? 'playAction()' : '', time);
          pictures.push(await page.screenshot());
        }
        await page.close();
      }
      await sheet(`${name}-rounds`, pictures, 4);
    }
  },
};
await kinds[what]!();
await stage.close();

/** A graphic that has come to rest. */
async function stand(path: string, data: GraphicData): Promise<Buffer> {
  const page = await stage.open(path, data);
  await act(page, 'playAction()', 9000);
  const layer = await page.screenshot({ omitBackground: true });
  await page.close();
  return layer;
}

async function scene(name: string, ground: Ground, colors: GraphicColours, graphics: string[]) {
  const layers: Buffer[] = [];
  // Each graphic is taken alone on a transparent page, and the layers are then stacked in the
  // order of the list, so a later name lies over an earlier one.
  for (const graphic of graphics) {
    const page = await stage.open(samples[graphic]!.page, { ...samples[graphic]!.data, colors });
    await act(page, 'playAction()', graphic === 'Ticker' ? 1500 : 3600);
    layers.push(await page.screenshot({ omitBackground: true }));
    await page.close();
  }
  const picture = sharp(Buffer.from(grounds[ground], 'base64')).composite(layers.map((input) => ({ input })));
  await picture.webp({ quality: 84 }).toFile(join(folder, `${name}.webp`));
}

/** In, a change on air, and out, 25 pictures a second. */
async function film(name: string, graphic: string) {
  const { page: path, data, change } = samples[graphic]!;
  const page = await stage.open(path, data);
  await setGround(page, 'night');
  const pictures: Buffer[] = [];
  const delay: number[] = [];
  // Both ends are included: a length of 1000 gives the times 0, 40 and so on to 1000, which is 26
  // frames. Only the last of them has time + 40 beyond the length, and it is held for the stand
  // instead of 40 milliseconds.
  const run = async (action: string, length: number, stand: number) => {
    for (let time = 0; time <= length; time += 40) {
      await act(page, time ? '' : action, time);
      pictures.push(await page.screenshot({ clip: { x: 48, y: 624, width: 1040, height: 280 } }));
      delay.push(time + 40 > length ? stand : 40);
    }
    await act(page, '', 9000);
  };
  await run('playAction()', 1000, 1600);
  await run(`updateAction(${JSON.stringify({ data: { ...data, ...change } })})`, 960, 1600);
  await run('stopAction()', 600, 600);
  await page.close();
  const frames = await Promise.all(pictures.map((picture) => sharp(picture).resize(780).png().toBuffer()));
  // Joins the stills as frames of one animation. The delays are matched to them by position, so
  // run has to push one delay with each picture; a loop of 0 repeats without end.
  await sharp(frames, { join: { animated: true } })
    .webp({ quality: 74, delay, loop: 0, effort: 6 })
    .toFile(join(folder, `${name}.webp`));
}

/** Starts an action and stands still at a moment after it; animations from before go on from where they were. */
async function act(page: Page, action: string, time: number) {
  // Time is kept by hand in the page. An action begins at the moment last shown, and animations
  // first met after it are born there. When an update follows a play that was taken to 9000, a
  // moment of 60 sets an older animation to 9060 and a new one to 60. The action is not awaited,
  // because its animations are about to be paused. An endless animation has an infinite end and is
  // therefore never finished here, which would throw.
  await page.evaluate(`(async () => {
    const graphic = window.ografComponent;
    const born = (window.born ??= new Map());
    if (${JSON.stringify(action)}) {
      window.begun = window.now ?? 0;
      ${action ? `graphic.${action};` : ''}
      await new Promise((done) => setTimeout(done, 60));
    }
    window.now = window.begun + ${time};
    for (const animation of graphic.shadowRoot.getAnimations()) {
      if (!born.has(animation)) born.set(animation, window.begun);
      animation.pause();
      animation.currentTime = window.now - born.get(animation);
      if (animation.currentTime >= animation.effect.getComputedTiming().endTime) animation.finish();
    }
    await new Promise((done) => setTimeout(done, 30));
  })()`);
}

async function setGround(page: Page, ground: Ground) {
  // The picture has to win over whatever background the page sets for itself, hence the important
  // mark.
  await page.addStyleTag({ content: `html { background: url(data:image/jpeg;base64,${grounds[ground]}) !important }` });
}

async function paintGround(search: string): Promise<string> {
  // As large as the area that overGrounds reckons with, so that layer and ground cover each other
  // point for point.
  const page = await stage.browser.newPage({ viewport: { width: 1920, height: 1080 } });
  await page.goto(`file://${join(import.meta.dirname, 'ground.html')}${search}`);
  const picture = await page.screenshot({ type: 'jpeg', quality: 92 });
  await page.close();
  return picture.toString('base64');
}

/** Graphics over each ground in turn, all cut to the part in which any of them shows something. */
async function overGrounds(layers: Buffer[], names = Object.keys(grounds) as Ground[]): Promise<Buffer[]> {
  const [first, ...others] = layers;
  const all = sharp(first).composite(others.map((input) => ({ input })));
  // The stack is written out and read again before trimming, because sharp trims ahead of
  // compositing within one pipeline and would otherwise measure the first layer alone.
  const { info } = await sharp(await all.png().toBuffer())
    .trim({ background: '#0000' })
    .toBuffer({ resolveWithObject: true });
  // The trim offsets are negative: -100 becomes a left edge of 76, which leaves a margin of 24,
  // while -10 is held at 0. Width and height are capped in the same way, as extract fails on an
  // area that reaches outside the picture.
  const left = Math.max(0, -(info.trimOffsetLeft ?? 0) - 24);
  const top = Math.max(0, -(info.trimOffsetTop ?? 0) - 24);
  const width = Math.min(1920 - left, info.width + 48);
  const height = Math.min(1080 - top, info.height + 48);
  return Promise.all(
    layers.map(async (input, i) => {
      const ground = Buffer.from(grounds[names[i % names.length]!], 'base64');
      const picture = await sharp(ground).composite([{ input }]).png().toBuffer();
      // A second pipeline for the same reason as above: the cut has to come after the ground and
      // the layer are one picture.
      return sharp(picture).extract({ left, top, width, height }).toBuffer();
    }),
  );
}

async function sheet(name: string, pictures: Buffer[], columns: number) {
  // The first picture gives the size for all, so the pictures of a sheet have to be equally large.
  const { width = 1, height = 1 } = await sharp(pictures[0]).metadata();
  // Shrinks but never enlarges. Two columns of pictures 1920 wide get a scale of about 0.498 and
  // tiles of about 956, each followed by a gap of 4 to the right and below.
  const scale = Math.min(1, 1912 / columns / width);
  const [across, down] = [Math.floor(width * scale), Math.floor(height * scale)];
  const tiles = await Promise.all(pictures.map((picture) => sharp(picture).resize(across, down).toBuffer()));
  const rows = Math.ceil(pictures.length / columns);
  await sharp({ create: { width: columns * (across + 4), height: rows * (down + 4), channels: 3, background: '#000' } })
    .composite(
      tiles.map((input, i) => ({
        input,
        left: (i % columns) * (across + 4),
        top: Math.floor(i / columns) * (down + 4),
      })),
    )
    .png()
    .toFile(join(folder, `${name}.png`));
}
