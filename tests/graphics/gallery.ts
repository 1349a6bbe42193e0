/**
 * Takes pictures of the built graphics over a picture-like ground, to be looked at:
 *   node --import tsx tests/graphics/gallery.ts FOLDER [hold|motion|long|colours|alphabets|scenes] [Graphic...]
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { colourSchemes, type GraphicColours } from '../../app/shared/graphicColours.ts';
import type { GraphicData } from '../../app/shared/graphicPage.ts';
import { alphabets, samples } from './samples.ts';
import { openStage } from './stage.ts';

const [folder = '/tmp/gallery', what = 'hold', ...names] = process.argv.slice(2);
const wanted = Object.entries(samples).filter(([name]) => !names.length || names.includes(name));
await mkdir(folder, { recursive: true });
const stage = await openStage();
const grounds = { night: await paintGround(''), noon: await paintGround('?noon') };

const MOTION_IN = [60, 140, 220, 300, 400, 520, 700, 1000];
const MOTION_UPDATE = [60, 160, 260, 380, 520, 800];
const MOTION_OUT = [60, 160, 260, 340, 420, 500];

const kinds: Record<string, () => Promise<void>> = {
  async hold() {
    for (const [name, { page, data }] of wanted) await shoot(name, page, data, [['play', 9000]]);
  },
  async long() {
    for (const [name, { page, data, long }] of wanted)
      await shoot(`${name}-long`, page, { ...data, ...long }, [['play', 9000]]);
  },
  async colours() {
    for (const [name, { page, data }] of wanted)
      for (const [scheme, colors] of Object.entries(colourSchemes))
        await shoot(`${name}-${scheme}`, page, { ...data, colors, newsSuitePalette: colors }, [['play', 9000]], 'noon');
  },
  async alphabets() {
    const pictures: Buffer[] = [];
    for (const data of alphabets) {
      const page = await stage.open(samples.RU3!.page, data);
      await setGround(page, 'night');
      await act(page, 'playAction()', 9000);
      pictures.push(await page.screenshot({ clip: { x: 60, y: 620, width: 1200, height: 260 } }));
      await page.close();
    }
    await sheet('alphabets', pictures, 2);
  },
  /** Several graphics over one picture, as they stand on air, and one that moves: docs/graphics shows them. */
  async scenes() {
    await stage.browser.contexts()[0]!.clock.setFixedTime('2027-01-14T19:47:38Z');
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
      await setGround(page, 'night');
      const pictures: Buffer[] = [];
      const film = async (action: string, times: number[]) => {
        for (const [i, time] of times.entries()) {
          await act(page, i ? '' : action, time);
          pictures.push(await page.screenshot());
        }
        await act(page, '', 9000);
      };
      await film('playAction()', MOTION_IN);
      await film(`updateAction(${JSON.stringify({ data: { ...data, ...change } })})`, MOTION_UPDATE);
      await film('stopAction()', MOTION_OUT);
      await page.close();
      await sheet(`${name}-motion`, await cropped(pictures, name), 4);
    }
  },
};
await kinds[what]!();
await stage.close();

async function shoot(
  name: string,
  path: string,
  data: GraphicData,
  [[, time]]: [['play', number]],
  ground: keyof typeof grounds = 'night',
) {
  const page = await stage.open(path, data);
  await setGround(page, ground);
  await act(page, 'playAction()', time);
  await page.screenshot({ path: join(folder, `${name}.png`) });
  await page.close();
}

async function scene(name: string, ground: keyof typeof grounds, colors: GraphicColours, graphics: string[]) {
  const layers: Buffer[] = [];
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
  await sharp(frames, { join: { animated: true } })
    .webp({ quality: 74, delay, loop: 0, effort: 6 })
    .toFile(join(folder, `${name}.webp`));
}

/** Starts an action and stands still at a moment after it; animations from before go on from where they were. */
async function act(page: Page, action: string, time: number) {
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

async function setGround(page: Page, ground: keyof typeof grounds) {
  await page.addStyleTag({ content: `html { background: url(data:image/jpeg;base64,${grounds[ground]}) !important }` });
}

async function paintGround(search: string): Promise<string> {
  const page = await stage.browser.newPage({ viewport: { width: 1920, height: 1080 } });
  await page.goto(`file://${join(import.meta.dirname, 'ground.html')}${search}`);
  const picture = await page.screenshot({ type: 'jpeg', quality: 92 });
  await page.close();
  return picture.toString('base64');
}

/** All pictures cut to the part in which anything differs from the empty ground. */
async function cropped(pictures: Buffer[], name: string): Promise<Buffer[]> {
  const empty = await sharp(Buffer.from(grounds.night, 'base64')).removeAlpha().raw().toBuffer();
  const box = { left: 1920, top: 1080, right: 0, bottom: 0 };
  for (const picture of pictures) {
    const pixels = await sharp(picture).removeAlpha().raw().toBuffer();
    for (let y = 0; y < 1080; y += 4)
      for (let x = 0; x < 1920; x += 4) {
        const at = (y * 1920 + x) * 3;
        if (Math.abs(pixels[at]! - empty[at]!) + Math.abs(pixels[at + 2]! - empty[at + 2]!) < 60) continue;
        box.left = Math.min(box.left, x);
        box.right = Math.max(box.right, x);
        box.top = Math.min(box.top, y);
        box.bottom = Math.max(box.bottom, y);
      }
  }
  const left = Math.max(0, box.left - 24);
  const top = Math.max(0, box.top - 24);
  const area = {
    left,
    top,
    width: Math.min(1920, box.right + 28) - left,
    height: Math.min(1080, box.bottom + 28) - top,
  };
  console.log(name, area);
  return Promise.all(pictures.map((picture) => sharp(picture).extract(area).toBuffer()));
}

async function sheet(name: string, pictures: Buffer[], columns: number) {
  const { width = 1, height = 1 } = await sharp(pictures[0]).metadata();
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
