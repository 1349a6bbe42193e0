/*
 * Puts texts of many alphabets and of extreme length into the graphics and measures in the browser
 * whether they stay readable. The checks are pieces of page code kept as strings, each returning
 * the texts that break a rule, so an empty list means success. Most tests play without animation
 * and measure the graphic at rest; the last group instead steps through a change moment by moment.
 * All share one stage, while each test has a page of its own.
 */
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import { alphabets, translate } from './alphabets.ts';
import { inPage, TEXTS_OUTSIDE } from './inPage.ts';
import { samples } from './samples.ts';
import { openStage, type Stage } from './stage.ts';

let stage: Stage;
before(async () => {
  stage = await openStage();
});
after(() => stage?.close());

/** Texts that would be seen in a looking glass: an odd number of mirrors stands around them. */
const MIRRORED_TEXTS = `
  const mirrors = (element) => element instanceof Element
    ? mirrors(element.parentNode) + getComputedStyle(element).scale.startsWith('-') : 0;
  return [...scene.querySelectorAll('.stage *')].filter((element) =>
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.data.trim()) && mirrors(element) % 2,
  ).map((element) => element.textContent)`;

/** Texts whose letters or marks touch those of another text, or the edge of their plate. */
const CRAMPED_TEXTS = `
  const ink = document.createElement('canvas').getContext('2d');
  const inkOf = (text) => {
    const { fontWeight, fontSize, fontFamily, paddingTop, paddingBottom } = getComputedStyle(text);
    ink.font = fontWeight + ' ' + fontSize + ' ' + fontFamily;
    const reach = ink.measureText(text.textContent), capitals = ink.measureText('H').actualBoundingBoxAscent;
    const { left, right, top, bottom } = text.getBoundingClientRect();
    return {
      text, left, right,
      top: top + parseFloat(paddingTop) + capitals - reach.actualBoundingBoxAscent,
      bottom: bottom - parseFloat(paddingBottom) + reach.actualBoundingBoxDescent,
    };
  };
  const texts = [...scene.querySelectorAll('[data-fit]')].filter((text) => text.offsetWidth && text.textContent).map(inkOf);
  return texts.filter((one) => {
    const plate = (one.text.closest('.plate') ?? graphic).getBoundingClientRect();
    return one.top < plate.top || one.bottom > plate.bottom || texts.some((other) => other !== one &&
      one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom);
  }).map(({ text }) => text.textContent)`;

describe('every alphabet has the room that its marks need, and what is read from the right is mirrored, but no text', {
  concurrency: 4,
}, () => {
  for (const [name, { page: path, data }] of Object.entries(samples)) {
    test(name, async () => {
      const page = await stage.open(path, data);
      await inPage(page, 'await graphic.playAction({ skipAnimation: true })');
      // All alphabets go through the same page one after another, so a graphic that was turned for
      // one has to turn back for the next.
      for (const [alphabet, words] of Object.entries(alphabets)) {
        const translated = JSON.stringify(translate(path, data, words));
        await inPage(page, `await graphic.updateAction({ data: ${translated}, skipAnimation: true })`);
        // The mirror check adds up the negative scales on the way from a text to the top. A text
        // in a mirrored graphic is mirrored once more for itself, which makes two, and only an odd
        // number is reported. The cramped check measures ink rather than boxes: with a top of 100,
        // a padding of 10, capitals of 35 and marks reaching 42, the ink begins at 103, and that
        // may not lie above the plate.
        const found = {
          alphabet,
          turned: await inPage(
            page,
            `return graphic.matches('[mirrored]') && Boolean(scene.querySelector('.stand, .full'))`,
          ),
          texts: await Promise.all([MIRRORED_TEXTS, TEXTS_OUTSIDE, CRAMPED_TEXTS].map((code) => inPage(page, code))),
        };
        // A graphic is expected to turn only if its sample has a first text and the alphabet is
        // read from the right. Without such a text it stays as it is in any alphabet.
        const turned = Boolean(data.f0) && ['Arabic', 'Hebrew'].includes(alphabet);
        assert.deepEqual(found, { alphabet, turned, texts: [[], [], []] });
      }
      await page.close();
    });
  }
});

test('a long word is written in narrow letters rather than broken', async () => {
  const headline = 'Karlsruhe kippt Rundfunkbeitragsstaatsvertrag';
  const page = await stage.open('NewsBox/NewsBox.html', { f0: headline });
  await inPage(page, 'await graphic.playAction({ skipAnimation: true })');
  // The range spans the last word alone. It has one rectangle for each line that it touches, so 1
  // means unbroken, and the text itself must be unchanged, without hyphens put in.
  const lines = await inPage(
    page,
    `const { firstChild: text } = scene.querySelector('[data-field="f0"]'), word = document.createRange();
    word.setStart(text, text.data.lastIndexOf(' ') + 1);
    word.setEnd(text, text.data.length);
    return [text.data, word.getClientRects().length];`,
  );
  assert.deepEqual(lines, [headline, 1]);
  await page.close();
});

test('also the longest text with tall marks leaves the others in the picture', async () => {
  const long = 'أَعْلَنَ المُحَافِظُ إِغْلَاقَ العَبَّارَاتِ '.repeat(10);
  for (const name of ['Bumper', 'End', 'NewsBox', 'Spotlight']) {
    const page = await stage.open(samples[name]!.page, { ...samples[name]!.data, f0: long });
    await inPage(page, 'await graphic.playAction({ skipAnimation: true })');
    assert.deepEqual([name, await inPage(page, TEXTS_OUTSIDE)], [name, []]);
    await page.close();
  }
});

test('a whole script that was pasted into a name is cut as any other text', async () => {
  // 300,000 letters without a single space, so there is no gap between words at which the text
  // could be cut.
  const page = await stage.open('RU3/RU3.html', { f0: 'script'.repeat(50_000) });
  // What remains is 5 to 30 whole repeats, perhaps a part of one more, and the ellipsis, which is
  // between 31 and 186 characters.
  assert.match(
    await inPage(page, `return scene.querySelector('[data-field="f0"]').textContent`),
    /^(script){5,30}s?c?r?i?p?…$/,
  );
  await page.close();
});

/** Everything that can be read or has the spark's form, at each moment of a change; gives what lies on a text. */
const COVERED_TEXTS = `
  const opacityOf = (it) => it instanceof Element ? getComputedStyle(it).opacity * opacityOf(it.parentNode) : 1;
  const boxOf = (it) => {
    const { left, right, top, bottom } = it.getBoundingClientRect(), free = it.matches('li') ? (bottom - top) * 0.3 : 1;
    return { it, left, right, top: top + free, bottom: bottom - free };
  };
  const found = new Set();
  for (let time = 0; time <= 1000; time += 40) {
    for (const move of scene.getAnimations().filter((it) => !known.has(it))) {
      move.pause();
      move.currentTime = time;
      if (time >= move.effect.getComputedTiming().endTime) move.finish();
    }
    await new Promise((done) => setTimeout(done));
    const texts = [...scene.querySelectorAll('[data-fit], li, .number')]
      .filter((it) => it.offsetWidth && it.textContent && opacityOf(it) > 0.12).map(boxOf);
    const sparks = [...scene.querySelectorAll('.spark')].map((it) => it.getBoundingClientRect());
    for (const { it, left, right, top, bottom } of texts) {
      const onText = texts.some((other) => other.it !== it &&
        left < other.right && other.left < right && top < other.bottom && other.top < bottom);
      const onSpark = sparks.some((spark) => right > spark.left && bottom > spark.top &&
        Math.hypot(Math.max(0, left - spark.left), Math.max(0, top - spark.top)) < spark.width - 1);
      if (onText || onSpark) found.add(it.textContent + ' at ' + time);
    }
  }
  return [...found]`;

describe('what changes on air is at no moment printed over another text, nor covered', { concurrency: 4 }, () => {
  const named = [
    'Headline',
    'NewsBadge',
    'NewsBox',
    'NewsSpotlight',
    'NewsTicker',
    'QR-Barcode',
    'TeamLineup',
    'Weather',
  ];
  for (const name of named) {
    test(name, async () => {
      const { page: path, data, change } = samples[name]!;
      const page = await stage.open(path, data);
      // Moves that already run at rest are remembered first, so that only those of the change are
      // stepped through. The update is not awaited, and the loop waits until its first new move
      // exists. Then 26 moments from 0 to 1000 are looked at, 40 milliseconds apart, and moves
      // that are added on the way are caught as well.
      const covered = await inPage(
        page,
        `await graphic.playAction();
        await settled();
        const known = new Set(scene.getAnimations());
        void graphic.updateAction({ data: ${JSON.stringify({ ...data, ...change })} });
        while (scene.getAnimations().every((it) => known.has(it))) await new Promise((done) => setTimeout(done));
        ${COVERED_TEXTS}`,
      );
      // A text of an opacity up to 0.12 does not count as seen. List items lose 30 percent of
      // their height above and below, so that one of 50 is measured as the 20 in its middle. The
      // spark is taken as a quarter circle around its upper left corner with its width as the
      // radius, less 1 for a mere touch.
      assert.deepEqual(covered, []);
      await page.close();
    });
  }
});
