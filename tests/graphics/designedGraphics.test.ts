/*
 * Plays designed graphics in a browser and checks what can be seen of them while they come, change
 * and leave. One stage serves all tests, and each test opens its own pages on it. Commands are
 * strings that run in the page behind helpers, which freeze its animations at a given time and
 * read the boxes of its layers. The results are compared with fixed numbers, with screenshots, or
 * with a second page that has the same document but is sent to a time instead of being played.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'playwright-core';
import { alphabets } from './alphabets.ts';
import { type DesignStage, everything, GUEST, openDesignStage } from './designed.ts';
import { foreignFonts } from './foreignFonts.ts';
import { inPage } from './inPage.ts';
import { difference, pictureOf, playInSteps } from './stepping.ts';

let stage: DesignStage;
before(async () => {
  stage = await openDesignStage();
});
after(() => stage?.close());

/** What is seen of each layer: its box, or nothing. */
const SEEN = `const seen = () => [...scene.querySelectorAll('.layer')].map((layer) => {
  const { x, width } = layer.getBoundingClientRect();
  const isSeen = width >= 1 && x + width > 0 && getComputedStyle(layer).opacity > 0;
  return isSeen ? [Math.round(x), Math.round(width)] : null;
});
const hold = (time) => { for (const move of scene.getAnimations()) { move.pause(); move.currentTime = time; } };
const goOn = () => { for (const move of scene.getAnimations()) move.play(); };`;

/**
 * The helpers are put before the code on each call, so what one call declares is unknown to the
 * next; a promise that must outlast a call goes on window, as played and stopped do.
 */
const onStage = <T>(page: Page, code: string) => inPage<T>(page, `${SEEN} ${code}`);

test('a name changed on air takes its plate along: on the way in, in the hold, after it and on the way out', async () => {
  const [page, designer] = await Promise.all([stage.open(GUEST), stage.open(GUEST)]);
  // Gives the boxes to expect: the second page takes the same name and is sent straight to a time
  // counted from the beginning of the graphic. The name stands between single quotes in the code,
  // so it may not contain one.
  const drawn = (name: string, time: number) =>
    onStage(
      designer,
      `await graphic.updateAction({ data: { name: '${name}' } }); graphic.picture.goTo(${time}, true); return seen()`,
    );
  const renamed = (name: string) => `await graphic.updateAction({ data: { name: '${name}' } }); const now = seen();`;

  // Held at 300 ms, the moves stand still while the update is awaited, so the boxes belong to
  // exactly that time. The promise of playAction is kept for later, because waiting for it first
  // would end the entrance before the name could change.
  const coming = await onStage(
    page,
    `window.played = graphic.playAction(); hold(300); ${renamed('Philippa')} goOn(); return now`,
  );
  assert.deepEqual(coming, await drawn('Philippa', 300));
  assert.deepEqual(await onStage(page, 'return played'), { statusCode: 200, currentStep: 1 });
  assert.deepEqual(await onStage(page, 'return seen()'), await drawn('Philippa', 600));
  assert.deepEqual(
    await onStage(page, `${renamed('Philippa Thistlewick')} return now`),
    await drawn('Philippa Thistlewick', 3600),
  );

  const leaving = await onStage(
    page,
    `window.stopped = graphic.stopAction(); hold(200); ${renamed('Bo')} goOn(); return now`,
  );
  // The moves of the way out count from 0. Leaving begins at 3600 on the clock of the designer's
  // page, so 200 ms into it is 3800 there.
  assert.deepEqual(leaving, await drawn('Bo', 3800));
  assert.deepEqual(await onStage(page, 'await stopped; return [seen(), scene.getAnimations().length]'), [
    [null, null, null],
    0,
  ]);
});

test('told to stop again, a graphic goes on leaving and stays away', async () => {
  const page = await stage.open(GUEST);
  await onStage(page, 'await graphic.playAction({ skipAnimation: true })');
  // The second stop comes in the middle of leaving. getAnimations gives the same objects while the
  // moves are the same, so comparing them by identity shows that leaving was not started afresh.
  // Both promises must settle, and a third stop after the end must bring nothing back.
  const again = `const first = graphic.stopAction(), moves = scene.getAnimations(); hold(400);
    const second = graphic.stopAction(), isSame = scene.getAnimations().every((move, i) => move === moves[i]);
    goOn(); await Promise.all([first, second]); await graphic.stopAction();
    return [isSame, seen(), scene.getAnimations().length]`;
  assert.deepEqual(await onStage(page, again), [true, [null, null, null], 0]);
});

test('taken out while its hold moves, a graphic leaves from where it is, and what only drifts drifts on', async () => {
  const key = (time: number, state: object) => ({ time, state, properties: Object.keys(state), easing: [0, 0, 1, 1] });
  // The bar drifts from 0 to 1600 between 200 and 4200 ms. Its easing is a straight line, so it
  // covers 0.4 pixels a millisecond. Further keyframes say where it goes on the way out.
  const bar = (y: number, ...ways: object[]) => ({
    type: 'rect',
    states: { hold: { y, width: 100 } },
    timelineKeyframes: [key(200, { x: 0 }), key(4200, { x: 1600 }), ...ways],
  });
  const page = await stage.open({
    durations: { start: 200, hold: 4000, end: 500 },
    layers: [bar(100), bar(300, key(4700, { x: -100 }))],
  });
  const places = `const xs = () => seen().map((one) => one?.[0]);`;
  // Waiting for playAction leaves the moves of the hold in the scene, and their time counts from
  // the beginning of the hold. After the stop, time 0 is the first picture of leaving, which has
  // to follow on the last one of the hold.
  const left = await onStage(
    page,
    `${places} await graphic.playAction(); hold(1000); const before = xs();
    const stopped = graphic.stopAction(); hold(0); const first = xs(); hold(250); const later = xs();
    goOn(); await stopped; return [before, first, later, xs()]`,
  );
  // After 1000 ms both bars are at 1000 × 0.4 = 400 and leave from there. 250 ms later the first
  // has drifted on by 100, and the second is halfway from 400 to -100, at 150. In the end the
  // second, 100 wide, lies just beyond the left edge and counts as not seen.
  assert.deepEqual(left, [
    [400, 400],
    [400, 400],
    [500, 150],
    [600, undefined],
  ]);
  // Played anew, the bars begin at 0 again and not where they left: 2000 × 0.4 = 800.
  const again = `${places} await graphic.playAction(); hold(2000); return xs()`;
  assert.deepEqual(await onStage(page, again), [800, 800]);
});

test('placed at another corner, a graphic reaches it with its own, whatever name it shows', async () => {
  const page = await stage.open({ ...GUEST, sourcePlacement: { x: 60, y: 200, origin: 'bottom-left' } });
  await onStage(page, 'await graphic.playAction({ skipAnimation: true })');
  const rightEnd = (data: object) =>
    `await graphic.updateAction({ data: ${JSON.stringify(data)} }); return Math.max(...seen().map(([x, width]) => x + width))`;
  const placement = { x: 100, y: 90, origin: 'bottom-right' };
  // The distance of 100 counts from the right edge of a picture 1920 wide, which gives 1820. A
  // longer name must then grow to the left.
  assert.equal(await onStage(page, rightEnd({ placement })), 1820);
  assert.equal(await onStage(page, rightEnd({ name: 'Philippa Thistlewick' })), 1820);
});

test('what waits beside the picture to come in is not seen either when the graphic stands elsewhere', async () => {
  const page = await stage.open(GUEST); // its disc comes from the left
  const nothing = await pictureOf(page);
  // With the graphic moved this far to the right, the place beside it where the disc waits lies
  // inside the picture, no longer beyond its edge.
  const placed = `await graphic.updateAction({ data: { placement: { x: 900, y: 0, origin: 'top-left' } } })`;
  await onStage(page, placed);
  assert.ok(nothing.equals(await pictureOf(page)), 'before it comes');
  await onStage(page, 'await graphic.playAction({ skipAnimation: true })');
  assert.ok(!nothing.equals(await pictureOf(page)));
  await onStage(page, 'await graphic.stopAction({ skipAnimation: true })');
  assert.ok(nothing.equals(await pictureOf(page)), 'once it is out');
});

test('without animation it is there and gone at once, and the newest command wins', async () => {
  const page = await stage.open(GUEST);
  // In the order of the page: plate, name, disc. The plate begins 32 before the name, at 168
  // against 200, and ends 32 after it, at 335 against 303.
  const there = [
    [168, 167],
    [200, 103],
    [60, 90],
  ];
  const atOnce = `const answer = graphic.playAction({ skipAnimation: true }); return [seen(), scene.getAnimations().length]`;
  assert.deepEqual(await onStage(page, atOnce), [there, 0]);
  assert.deepEqual(await onStage(page, 'void graphic.stopAction({ skipAnimation: true }); return seen()'), [
    null,
    null,
    null,
  ]);
  // Of two plays at once the first is overtaken and answers with step 0; the second answers with
  // step 1.
  const steps = `const answers = await Promise.all([graphic.playAction(), graphic.playAction()]);
    return [answers.map(({ currentStep }) => currentStep), seen()]`;
  assert.deepEqual(await onStage(page, steps), [[0, 1], there]);
  const cutShort = 'void graphic.playAction(); await graphic.stopAction({ skipAnimation: true }); return seen()';
  assert.deepEqual(await onStage(page, cutShort), [null, null, null]);
  await onStage(
    page,
    'await graphic.dispose(); await graphic.stopAction(); await graphic.playAction({ skipAnimation: true })',
  );
  assert.deepEqual(await onStage(page, 'return seen()'), there);
});

test('the output shows at any time what the designer showed', async () => {
  const nested = new URL((await stage.open(GUEST)).url()).pathname;
  for (const [document, times] of [
    [GUEST, [0, 90, 250, 430, 590, 1600]],
    [everything(nested), [0, 110, 320, 700]],
  ] as const) {
    const [page, designer] = await Promise.all([stage.open(document), stage.open(document)]);
    const output = await playInSteps(page);
    for (const time of times) {
      // The designer's page is sent no further than the end of the start, since the picture is
      // expected to stand still from there on.
      await onStage(designer, `graphic.picture.goTo(${Math.min(time, document.durations.start)}, true)`);
      const apart = difference(await output(time), await pictureOf(designer));
      assert.ok(apart < 0.05, `${apart} apart after ${time} ms`);
    }
  }
});

test('whatever was written into a document, its graphic plays', async () => {
  // The script tag can end a script, the comment opener can hide what follows, U+2028 is a line
  // separator, the backslash and the quote can upset a string, and $& is a pattern in
  // String.replace.
  const odd = '</script><!--\u2028 \\" $&';
  const text = {
    type: 'text',
    name: odd,
    content: odd,
    editableField: true,
    states: { hold: { fontFamily: odd, x: 1e300 } },
  };
  const absurd = {
    opacity: 1e9,
    fontSize: -5,
    x: 'wide',
    rotation: 1e99,
    dropShadowEnabled: true,
    dropShadowBlur: 1e9,
  };
  // Plain objects inherit constructor and toString, so looking up a field of that name finds
  // something even where no value was given. Of the 10,002 layers 100 are expected in the page.
  const page = await stage.open({
    layers: [
      { ...text, fieldName: 'constructor' },
      { ...text, fieldName: 'toString', textAnimation: { by: 'letter' }, content: odd.repeat(300) },
      ...Array(10_000).fill({
        type: 'ellipse',
        motionBlur: true,
        timelineKeyframes: [{}, { time: 300, state: absurd }],
      }),
    ],
    durations: { start: 50, hold: 1e9, end: 50 },
  });
  const played = `const { currentStep } = await graphic.playAction(); const layers = scene.querySelectorAll('.layer');
    const answer = [currentStep, layers.length, layers[0].textContent]; await graphic.stopAction(); return answer`;
  assert.deepEqual(await onStage(page, played), [1, 100, odd]);
});

test('nothing is seen of a nested graphic that is gone', async () => {
  const gone = { type: 'template', templateSrc: '/templates/Gone/gone.html' };
  const page = await stage.open({ layers: [gone, ...GUEST.layers] });
  const words = `await graphic.playAction({ skipAnimation: true });
    return scene.querySelector('iframe').contentDocument.body.textContent`;
  assert.equal(await onStage(page, words), '');
});

test('a plate is measured again when its font has arrived', async () => {
  const [name, plate, disc] = GUEST.layers;
  const look = { fontFamily: 'Noto Sans', fontFile: 'noto-sans.css', fontSize: 80 };
  const keyframes = name!.timelineKeyframes.map((one) => ({ ...one, state: { ...one.state, ...look } }));
  const page = await stage.open({ ...GUEST, layers: [{ ...name, timelineKeyframes: keyframes }, plate, disc] });
  await onStage(page, 'await graphic.playAction({ skipAnimation: true })');
  // Fonts are held back before the Greek name is set, so its plate is first measured without the
  // font it asks for.
  const held = await stage.holdFonts();
  await onStage(page, `await graphic.updateAction({ data: { name: 'Αθηνά' } })`);
  const fits = `const [plate, line] = scene.querySelectorAll('.rect, .text span');
    return plate.offsetWidth - Math.ceil(line.getBoundingClientRect().width)`;
  const before = await onStage<number[][]>(page, 'return seen()');
  assert.equal(await onStage(page, fits), 64);
  held.release();
  // This runs without the helpers and so goes through the shadow root itself. It waits until the
  // plate differs from its width before the font came; measured earlier, the second 64 would prove
  // nothing about the new font.
  const isOther = `ografComponent.shadowRoot.querySelector('.rect').offsetWidth !== ${before[0]![1]}`;
  await page.waitForFunction(isOther, undefined, { polling: 50 });
  assert.equal(await onStage(page, fits), 64);
  await page.close();
});

test('every alphabet can be read where a computer has no fonts for it, and fits its plate', async () => {
  const [name, plate] = GUEST.layers;
  const names = Object.entries(alphabets).map(([alphabet, [, name]]) => [alphabet, name] as const);
  for (const [alphabet, words] of [...names, ['Many', 'ガンバ 张玉宁 김민준 👩🏽‍🚀 🇫🇮'] as const]) {
    const text = { ...name, content: words, timelineKeyframes: [], states: { hold: { x: 100, y: 800 } } };
    const drawn = await stage.open({ layers: [text, plate] });
    const simple = await stage.openSimple({ fields: [{ name: 'title', default: words }] });
    assert.deepEqual([await foreignFonts(drawn), await foreignFonts(simple)], [[], []], alphabet);
    await onStage(drawn, 'await graphic.playAction({ skipAnimation: true })');
    const padding = `const [plate, line] = scene.querySelectorAll('.rect, .text span');
      return plate.offsetWidth - Math.ceil(line.getBoundingClientRect().width)`;
    assert.equal(await onStage(drawn, padding), 64, alphabet);
    const seen = await pictureOf(drawn);
    // Had accents or tails been cut off at the edge of the text, letting it overflow would change
    // the picture.
    await onStage(drawn, `scene.querySelector('.text').style.overflow = 'visible'`);
    assert.ok(seen.equals(await pictureOf(drawn)), `${alphabet} loses its marks`);
    await Promise.all([drawn, simple].map((page) => page.close()));
  }
});
