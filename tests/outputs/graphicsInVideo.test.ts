/*
 * Runs the sample graphics on one shared browser stage and checks that they can be turned into
 * video. Each graphic gets a page of its own there. playInSteps gives a function that takes a time
 * in milliseconds and returns the picture for it, and areAlike and difference compare such
 * pictures. The tests use them to ask for the same time twice, to set an exported frame against a
 * live one, and to look around the start of a new round.
 */
import assert from 'node:assert/strict';
import { type EventEmitter, once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import sharp from 'sharp';
import { inPage } from '../graphics/inPage.ts';
import { samples } from '../graphics/samples.ts';
import { openStage, type Stage } from '../graphics/stage.ts';
import { areAlike, difference, playInSteps } from '../graphics/stepping.ts';

let stage: Stage;
before(async () => {
  stage = await openStage();
});
after(() => stage?.close());

test('a video export sees intros of their own length, whatever runs on for ever', async () => {
  // Tickers take one round of their news, credits all of their names.
  const graphics = Object.entries(samples).filter(([name]) => !name.includes('Ticker') && name !== 'EndCredits');
  await Promise.all(
    graphics.map(async ([name, { page: path, data }]) => {
      const page = await stage.open(path, data);
      const devtools = await page.context().newCDPSession(page);
      const ends: number[] = [];
      // Repeats are left out of the sum, so a move that runs for ever counts with its first round
      // only: a delay of 300 and a duration of 900 give 1200, which is below the limit of 2000.
      devtools.on('Animation.animationStarted', ({ animation: { source } }) =>
        ends.push(source!.delay + source!.duration),
      );
      await devtools.send('Animation.enable');
      await inPage(page, 'await graphic.playAction()');
      while (!ends.length) await once(devtools as unknown as EventEmitter, 'Animation.animationStarted'); // told late by a busy browser
      assert.ok(Math.max(...ends) < 2000, `${name}: ${ends}`);
      await page.close();
    }),
  );
});

describe('a video export shows the same picture for the same time', { concurrency: 8 }, () => {
  for (const [name, { page: path, data }] of Object.entries(samples)) {
    test(name, async () => {
      const page = await stage.open(path, data);
      const step = await playInSteps(page);
      const times = [400, 4000, 40_000];
      const first = [];
      for (const time of times) first.push(await step(time));
      // The first pass ends at 40 000 ms, so this one begins by jumping back to 400. A graphic
      // whose picture depends on the times asked for before fails here.
      for (const [i, time] of times.entries()) assert.ok(areAlike(first[i]!, await step(time)), `${time} ms`);
      await page.close();
    });
  }
});

test('the earth in a video is the one on air', async () => {
  const { page: path, data } = samples.EarthAnimation!;
  const page = await stage.open(path, data);
  const inVideo = async (seconds: number) => {
    const picture = await inPage<string>(page, `return graphic.renderFrame(${seconds})`);
    return sharp(Buffer.from(picture.split(',')[1]!, 'base64'))
      .resize(480)
      .greyscale()
      .raw()
      .toBuffer();
  };
  await inPage(page, 'await graphic.prepare()');
  const { seconds } = await inPage<{ seconds: number }>(page, 'return graphic.exportInfo');
  const step = await playInSteps(page);
  for (const time of [0.21 * seconds, 0.68 * seconds]) {
    const onAir = await step(1000 * time);
    // The frame one second later gives the measure for what counts as close: if it differs by 2,
    // the frame for the same time must differ by less than 0.5. step takes milliseconds and
    // renderFrame seconds.
    const [same, later] = [difference(onAir, await inVideo(time)), difference(onAir, await inVideo(time + 1))];
    assert.ok(4 * same < later, `${same}, a second later ${later}`);
  }
  assert.ok(areAlike(await inVideo(0), await inVideo(seconds)));
  await page.close();
});

/** When the pieces that move for ever begin again: the earliest, one between, and the last, after the graphic has come in. */
const NEW_ROUNDS = `
  const rounds = scene.getAnimations().map((move) => move.effect.getTiming()).filter((it) => it.iterations === Infinity);
  const begins = rounds.map(({ delay, duration }) => delay + duration * Math.ceil((3000 - delay) / duration));
  begins.sort((a, b) => a - b);
  return [0, begins.length >> 1, begins.length - 1].map((i) => begins[i])`;

describe('a background moves on all the time, and begins its rounds anew without a jump', { concurrency: 8 }, () => {
  const { buckets } = JSON.parse(
    readFileSync(join(import.meta.dirname, '../../app/config/globalTemplates.json'), 'utf8'),
  );
  const { templates } = buckets.find(({ name }: { name: string }) => name === 'Livinghold´s');
  for (const [name, { page: path, data }] of Object.entries(samples)) {
    if (!templates.includes(path)) continue;
    test(name, async () => {
      const page = await stage.open(path, data);
      const step = await playInSteps(page);
      // Each time is the first start of a round at or after 3000 ms: a delay of 500 and a duration
      // of 4000 give 500 + 4000 * ceil(2500 / 4000) = 4500.
      for (const time of await inPage<number[]>(page, NEW_ROUNDS)) {
        const [earlier, before, after, later] = [
          await step(time - 120),
          await step(time - 40),
          await step(time + 40),
          await step(time + 2000),
        ] as const;
        // This is how much changes in 80 ms within a round, and the next pair spans 80 ms across
        // its start. With a usual change of 0.5 the start may bring up to 1.01, and the following
        // two seconds must bring more than 1. The 0.01 leaves room where hardly anything moves.
        const usual = difference(earlier, before);
        assert.ok(difference(before, after) < 2 * usual + 0.01, `A jump after ${time} ms`);
        assert.ok(difference(after, later) > 2 * usual, `Nothing moves after ${time} ms`);
      }
      await page.close();
    });
  }
});
