/*
 * Plays the built graphics in a real browser and checks what they show, how they move and what
 * they leave behind. One stage is opened for all tests, and each test opens its own pages on it,
 * so that tests can run side by side. Most of the checking is code sent into the page as a string
 * through inPage, where graphic and scene are at hand; it pauses animations and sets their time
 * itself instead of waiting for them. Pictures are compared with sharp where the elements alone
 * cannot tell. The last test reads the built folders from disk, so a build has to come first.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { colourSchemes } from '../../app/shared/graphicColours.ts';
import { OgrafValidationService } from '../../app/src/services/templates/OgrafValidationService.ts';
import { alphabets } from './alphabets.ts';
import { inPage, TEXTS_OUTSIDE } from './inPage.ts';
import { samples } from './samples.ts';
import { openStage, type Stage } from './stage.ts';

let stage: Stage;
before(async () => {
  stage = await openStage();
});
// The question mark matters when opening the stage has failed: there is nothing to close then, and
// the first error stays the one that is reported.
after(() => stage?.close());

/** Counts what is torn out of the picture behind a graphic that is on its way out. */
async function holesWhileLeaving(page: Page) {
  // The ground is opaque everywhere, so any point of the picture that is less than opaque has been
  // cut out by the graphic.
  await page.addStyleTag({ content: 'html { background: linear-gradient(#fff, #000) !important }' });
  // The action is not awaited, since its moves are halted in the same breath and it could not come
  // to its end. All of them are then set to 250 milliseconds, in the midst of leaving.
  await inPage(page, `void graphic.stopAction(); for (const move of scene.getAnimations()) move.pause()`);
  await inPage(page, `for (const move of scene.getAnimations()) move.currentTime = 250`);
  const picture = await sharp(await page.screenshot())
    .ensureAlpha()
    .extractChannel('alpha')
    .raw()
    .toBuffer();
  // Lets the halted moves run on, as the caller awaits a stop afterwards and then expects no
  // animation to be left.
  await inPage(page, `for (const move of scene.getAnimations()) move.play()`);
  return picture.filter((alpha) => alpha < 255).length;
}

describe('every graphic comes, changes and goes, keeps its texts on its plate and leaves nothing behind', {
  concurrency: 8,
}, () => {
  for (const [name, { page: path, data, change, long }] of Object.entries(samples)) {
    test(name, async () => {
      const page = await stage.open(path, data);
      // Counted before the first play, as the measure for the count after the stop: elements added
      // for changes have to be gone by then.
      const resting = await inPage<number>(page, 'return scene.querySelectorAll("*").length');

      assert.equal((await inPage<{ currentStep: number }>(page, 'return graphic.playAction()')).currentStep, 1);
      assert.deepEqual(await inPage(page, TEXTS_OUTSIDE), []);
      const moved = { placement: { x: 70, y: 70, origin: 'bottom-right' } };
      // Each state is merged with the original data, not with the state before it. The third keeps
      // the long texts and moves the graphic, so that they are also tried in another corner.
      for (const next of [change, long, { ...long, ...moved }]) {
        const whole = JSON.stringify({ ...data, ...next });
        await inPage(page, `await graphic.updateAction({ data: ${whole} })`);
        assert.deepEqual(await inPage(page, TEXTS_OUTSIDE), []);
      }

      assert.equal(await holesWhileLeaving(page), 0);
      await inPage(page, 'await graphic.stopAction()');
      const left = `return [scene.getAnimations().length, scene.querySelectorAll('*').length, openTimers()]`;
      assert.deepEqual(await inPage(page, left), [0, resting, 0]);
      await page.close();
    });
  }
});

test('the newest of play and stop wins, wherever the graphic is on its way', async () => {
  const page = await stage.open(samples.RU3!.page, samples.RU3!.data);
  const isSeen = () =>
    inPage<boolean>(page, `return scene.querySelector('.name').checkVisibility({ visibilityProperty: true })`);
  // comeHalfway first waits until there are animations at all, then halts them at 200
  // milliseconds. Thus the stop meets a graphic that is still coming, and the second play one that
  // is still going. Nothing would finish by itself from there, so the promises settle only if the
  // newer action takes over from the older.
  const steps = await inPage(
    page,
    `
    const comeHalfway = async () => {
      while (!scene.getAnimations().length) await new Promise((done) => setTimeout(done));
      for (const move of scene.getAnimations()) { move.pause(); move.currentTime = 200; }
    };
    const first = graphic.playAction();
    await comeHalfway();
    const stopped = graphic.stopAction();
    await comeHalfway();
    return [(await Promise.all([first, stopped, graphic.playAction()])).map(({ currentStep }) => currentStep)];`,
  );
  // The play that was overtaken reports step 0, the stop reports no step, and the play that won
  // reports step 1.
  assert.deepEqual(steps, [[0, undefined, 1]]);
  assert.ok(await isSeen());
  await inPage(page, 'await Promise.all([graphic.playAction(), graphic.stopAction()])');
  assert.ok(!(await isSeen()));
  await page.close();
});

test('a graphic with an empty plate goes its way out all the same', async () => {
  for (const path of ['RU3-2Row/RU3-2Row.html', 'RU3-Solid-QR/RU3-Solid-QR.html']) {
    // Only the first text is given, so the fields for the rest of the graphic are missing
    // altogether.
    const page = await stage.open(path, { f0: 'Ada Example' });
    await inPage(page, 'await graphic.playAction()');
    // The moves are counted in the same statement as the call, before anything is awaited. The way
    // out therefore has to begin at once, and a graphic that simply vanished would give 0.
    const gone = 'const gone = graphic.stopAction(), moves = scene.getAnimations().length; await gone; return moves';
    assert.ok((await inPage<number>(page, gone)) > 0, path);
    await page.close();
  }
});

/** What rolling digits show; their time passes only when it is told to. */
const ON_THE_CLOCK = `
  const show = () => [...scene.querySelectorAll('.time > *')].map((cell) => {
    const strip = cell.querySelector('i'), values = strip?.textContent.split('\\n');
    if (!strip) return cell.textContent;
    const [{ top }, { top: from, height }] = [cell, strip].map((part) => part.getBoundingClientRect());
    return values[Math.round((top - from) / height * values.length)].trim();
  }).join('');
  const wait = (seconds) => {
    for (const roll of scene.querySelector('.time').getAnimations({ subtree: true })) {
      roll.pause();
      roll.currentTime += seconds * 1000;
    }
    return show();
  };`;

test('a match clock runs on through a goal and past 100 minutes, stops where it is, goes on from there, and waits for a half that comes', async () => {
  const { page: path, data } = samples.Scoreboard!;
  const match = { ...data, f4: '99:30' };
  const page = await stage.open(path, match);
  // Builds page code for an update. It starts from the original match each time, which is why the
  // later calls repeat the third goal: without it the score would change back as well.
  const change = (news: object) => `await graphic.updateAction({ data: ${JSON.stringify({ ...match, ...news })} });`;
  // From 99:30 a wait of 20.2 seconds shows 99:50, and 20 more after the goal show 100:10. The
  // fifth of a second keeps the reading within a second rather than on its edge. While stopped, 60
  // seconds change nothing; running again, 5 seconds give 100:15. Counting down from 45:00, 60.2
  // seconds give 44:00. The set of widths must hold a single value, so that all digits are equally
  // wide.
  const shown = await inPage(
    page,
    `${ON_THE_CLOCK}
    await graphic.playAction({ skipAnimation: true });
    const seen = [wait(20.2)];
    ${change({ f1: '3' })} seen.push(wait(20));
    const widths = new Set([...scene.querySelectorAll('.digit')].map((digit) => digit.offsetWidth));
    ${change({ f1: '3', f5: 'Stopped' })} seen.push(wait(60));
    ${change({ f1: '3' })} seen.push(wait(5));
    ${change({ f1: '3', f4: '45:00', f5: 'Runs down' })} seen.push(wait(60.2));
    ${change({ f1: '3', f4: '45:00', f6: '19:40:00' })} seen.push(wait(0.2));
    ${change({ f1: '3', f4: '٤٥:٠٠', f6: '١٩:٤٨:٠٠' })} seen.push(wait(0.2), wait(20));
    const begin = scene.querySelector('.time').getAnimations({ subtree: true }).find(({ onfinish }) => onfinish);
    begin.finish();
    await new Promise((done) => begin.addEventListener('finish', done));
    seen.push(wait(60.2));
    const timeZone = 'Pacific/Kiritimati', f6 = new Date(Date.now() - 60_000).toLocaleTimeString('en-GB', { timeZone });
    await graphic.updateAction({ data: { f4: '45:00', f6, studioTimeZone: timeZone } }); seen.push(wait(0.2));
    return [widths.size, ...seen];`,
  );
  // The leading 1 is the number of digit widths. A half begun at 19:40:00 shows 52:38, so 7:38
  // have passed since then. One that begins at 19:48:00, written in Arabic digits, stays at 45:00
  // through both waits and reaches 46:00 a minute after its begin is finished by hand. The last
  // 46:00 comes from a begin one minute ago, told in the time of another zone.
  assert.deepEqual(shown, [
    1,
    '99:50',
    '100:10',
    '100:10',
    '100:15',
    '44:00',
    '52:38',
    '45:00',
    '45:00',
    '46:00',
    '46:00',
  ]);
  await page.close();
});

test('a schedule shows what is on and what follows, also after midnight, and moves on when the next one begins', async () => {
  const { page: path, data } = samples.BroadcastSchedule!;
  // Arabic keyboards have digits of their own.
  const page = await stage.open(path, { ...data, f1: `${data.f1}`.replace('20:15', '٢٠:١٥') });
  // The list waits for the next programme by means of an animation with a finish handler. comeTo
  // sets the clock first and then finishes that wait, so the handler finds the new time. The
  // finish event is sent later, not within the call, so the listener added afterwards still hears
  // it. Plates are sorted by their place in the picture, as their order in the document need not
  // be the same.
  const shown = await inPage(
    page,
    `
    const list = scene.querySelector('.programmes');
    const show = () => [...list.querySelectorAll('.plate:not(.over)')]
      .sort((one, other) => one.offsetTop - other.offsetTop).map((plate) =>
      (plate.classList.contains('now') ? '> ' : '') + plate.querySelector('.time').textContent);
    const comeTo = async (hours, minutes) => {
      setClock(hours, minutes);
      const wait = list.getAnimations().find((wait) => wait.onfinish);
      wait.finish();
      await new Promise((done) => wait.addEventListener('finish', done));
      return show();
    };
    await graphic.playAction({ skipAnimation: true });
    return [show(), await comeTo(20, 15), await comeTo(0, 30), await comeTo(1, 10), await comeTo(12, 0)];`,
  );
  // At 00:30 the programme of 23:10 is still on, although its hour is the greater number, and
  // 01:10 is yet to come. At 12:00 nothing is on: no line is marked, and the whole list is back,
  // with 18:45 in front.
  assert.deepEqual(shown, [
    ['> 19:00', '٢٠:١٥', '21:00', '23:10', '01:10'],
    ['> ٢٠:١٥', '21:00', '23:10', '01:10'],
    ['> 23:10', '01:10'],
    ['> 01:10'],
    ['18:45', '19:00', '٢٠:١٥', '21:00', '23:10', '01:10'],
  ]);
  await page.close();
});

/** Pictures of codes that ZXing and ZBar read, a point for each module: telephones have nothing else to go by. */
const CODES = [
  { name: 'QR-Barcode', f2: 'halvik.example/vote', picture: 'link.png' },
  { name: 'RU3-Solid-QR', f2: `https://halvik.example/${'port/'.repeat(30)}`, picture: 'long-link.png' },
  { name: 'Barcode', f2: '9780201379624', picture: 'product.png' },
  { name: 'Barcode', f2: 'Pier 1234', picture: 'ticket.png' },
];

test('codes stand on air as they are read, also beside a text that is read from the right', async () => {
  // What looks out behind a round corner is as light as the code's margin.
  const colors = { ...colourSchemes.Daylight, primary: '#ffffff' };
  for (const { name, f2, picture } of CODES) {
    const { page: path, data } = samples[name]!;
    const page = await stage.open(path, { ...data, f0: alphabets.Arabic![1], f2, colors });
    await inPage(page, 'await graphic.playAction({ skipAnimation: true })');
    const wanted = await greysOf(join(import.meta.dirname, 'codes', picture));
    const shown = await greysOf(await page.locator('svg').screenshot());
    const { width, height } = wanted.info;
    // Looks at the middle of each module, where blurred edges do not reach. With 25 modules over
    // 200 points, module 2 lies at 2.5 / 25 = 0.1 and is read at point 20. Anything below 128
    // counts as dark.
    const dark = Array.from({ length: width * height }, (_, i) => {
      const [x, y] = [((i % width) + 0.5) / width, (Math.floor(i / width) + 0.5) / height];
      return shown.data[Math.floor(y * shown.info.height) * shown.info.width + Math.floor(x * shown.info.width)]! < 128;
    });
    assert.deepEqual(
      dark,
      [...wanted.data].map((grey) => grey < 128),
      f2,
    );
    await page.close();
  }
});

/**
 * Gives one byte for each point, without transparency, which the index of row times width plus
 * column relies on.
 */
const greysOf = (picture: string | Buffer) =>
  sharp(picture).flatten().toColourspace('b-w').raw().toBuffer({ resolveWithObject: true });

test('a contrast theme changes no colour of a graphic', async () => {
  const { page: path, data } = samples['RU3-Solid']!;
  const page = await stage.open(path, data);
  await inPage(page, 'await graphic.playAction({ skipAnimation: true })');
  const plain = await page.screenshot();
  await page.emulateMedia({ forcedColors: 'active' });
  // Compares the files byte by byte, which works because the graphic was played without animation
  // and stands still between the two pictures.
  assert.ok(plain.equals(await page.screenshot()));
  await page.close();
});

test('a sweep covers the whole picture for the cut, also when it is told to leave on its way in', async () => {
  const page = await stage.open(samples.SweepEffect!.page);
  // Open means that at least one point of the picture lets the ground through when all moves are
  // held at the given time.
  const isOpenAt = async (time: number) => {
    await inPage(page, `for (const move of scene.getAnimations()) { move.pause(); move.currentTime = ${time}; }`);
    const { isOpaque } = await sharp(await page.screenshot({ omitBackground: true })).stats();
    return !isOpaque;
  };
  // Playing is not awaited; the timeout only gives it a turn in which to create the moves that are
  // then halted.
  await inPage(page, 'void graphic.playAction(); await new Promise((done) => setTimeout(done, 0))');
  assert.ok(await isOpenAt(400));
  await inPage(page, 'void graphic.stopAction()');
  // Told to leave while still open at 400, the sweep nevertheless closes first: it is open at 0,
  // covers all at 550 and 1000, and is open again at 1500.
  assert.deepEqual([await isOpenAt(0), await isOpenAt(550), await isOpenAt(1000)], [true, false, false]);
  assert.ok(await isOpenAt(1500));
  await page.close();
});

test('credits roll until everybody was seen and the last line stands, and a correction on the way moves nothing', async () => {
  const { page: path, data } = samples.EndCredits!;
  const names = Array.from({ length: 90 }, (_, i) => `Name ${i}`);
  const inCells = (each: string[]) => each.map((name) => `Camera\t${name}`).join('\n');
  const page = await stage.open(path, { ...data, f1: inCells(names) });
  // Only the last of the 90 names differs and the number of lines stays the same. with gives a
  // copy, so names still holds what was seen before the correction.
  const corrected = { ...data, f1: inCells(names.with(89, 'Eva Novak')) };
  // The roll is looked at every 5 seconds, and a name counts as seen once it lies wholly within
  // the picture. For the correction the roll is held at 30 seconds, and after it the moves are set
  // to 0: the new roll has to start from the place where the old one was.
  const found = await inPage<{ seen: string[]; moved: number; last: number }>(
    page,
    `
    const list = scene.querySelector('.credits');
    const comeTo = (seconds) => {
      for (const move of list.getAnimations({ subtree: true })) { move.pause(); move.currentTime = seconds * 1000; }
    };
    const inPicture = (element) => {
      const { top, bottom } = element.getBoundingClientRect();
      return top > 0 && bottom < 1080 && element.checkVisibility({ visibilityProperty: true });
    };
    await graphic.playAction({ skipAnimation: true });
    const length = list.getAnimations()[0].effect.getComputedTiming().endTime / 1000;
    const seen = new Set();
    for (let time = 0; time < length; time += 5) {
      comeTo(time);
      for (const name of scene.querySelectorAll('.name')) if (inPicture(name)) seen.add(name.textContent);
    }
    comeTo(30);
    const before = list.getBoundingClientRect().top;
    await graphic.updateAction({ data: ${JSON.stringify(corrected)} });
    comeTo(0);
    const moved = list.getBoundingClientRect().top - before;
    comeTo(length);
    const { top, bottom } = scene.querySelector('.last').getBoundingClientRect();
    return { seen: [...seen], moved, last: Math.round((top + bottom) / 2) };`,
  );
  // The names also have to be seen in their order, as a set keeps the order in which they were
  // added. The middle of the last line belongs at 540, half of the picture's 1080.
  assert.deepEqual(found, { seen: names, moved: 0, last: 540 });
  await page.close();
});

test('a ticker of two thousand items has them all, in as few moves as leave the other graphics their time', async () => {
  const items = Array.from({ length: 2000 }, (_, i) => `Item ${i}`);
  const page = await stage.open(samples.Ticker!.page, { f0: items.join('\n') });
  const [moves, shown] = await inPage<[number, string[]]>(
    page,
    `await graphic.playAction({ skipAnimation: true });
    return [scene.getAnimations().length, [...scene.querySelectorAll('.crawl li')].map((item) => item.textContent)];`,
  );
  // A move for each item would make 2000 of them, so the items have to share theirs.
  assert.ok(moves < 200, `${moves} moves`);
  assert.deepEqual(shown, items);
  await page.close();
});

test('what runs on air ends with it, however often a graphic is played', async () => {
  const running = ['Start', 'Clock', 'Ticker', 'Weather', 'NewsTicker', 'NewsBadge', 'TextStripes'];
  await Promise.all(
    running.map(async (name) => {
      const page = await stage.open(samples[name]!.page, samples[name]!.data);
      const devtools = await page.context().newCDPSession(page);
      const playTimes = async (times: number) => {
        await inPage(
          page,
          `for (let i = 0; i < ${times}; i++) {
          await graphic.playAction({ skipAnimation: true });
          await graphic.stopAction({ skipAnimation: true });
        }
        // Until its next picture the browser itself holds on to whatever moved.
        await document.body.animate(null, 1).finished;`,
        );
        await devtools.send('HeapProfiler.collectGarbage');
        return (await devtools.send('Memory.getDOMCounters')).nodes;
      };
      // The first two rounds let the page build what it keeps for good. One element left behind by
      // each of the next 20 plays would already add 20 and fail the test.
      const before = await playTimes(2);
      const afterwards = await playTimes(20);
      assert.ok(afterwards < before + 20, `${name}: ${before} elements, then ${afterwards}`);
      await page.close();
    }),
  );
});

test('a built folder is a strict OGraf graphic, whole by itself', async () => {
  const folders = join(import.meta.dirname, '../../dist/app/Templates');
  const manifests = readdirSync(folders, { recursive: true, encoding: 'utf8' }).filter((file) =>
    file.endsWith('.ograf.json'),
  );
  // Ties the samples to the build: a graphic that is built without a sample would go untested, and
  // the counts would differ.
  assert.equal(manifests.length, Object.keys(samples).length);
  for (const manifest of manifests) {
    const report = await new OgrafValidationService().validatePackage(join(folders, manifest));
    // The manifest stands on both sides only so that a failure tells which graphic it belongs to.
    assert.deepEqual([manifest, report.issues], [manifest, []]);
  }
});
