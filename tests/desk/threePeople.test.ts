/*
 * Lets two typists and a scheduler work at random on one account at the same time, then checks
 * that nothing they stored was lost. Each person is a page with a list of possible actions, and
 * work picks from it round after round. Meanwhile a diary follows the pages, and a map records the
 * last value sent for each field of a booking. After things have settled, both records are
 * compared with what the server holds.
 */
import '../support/atNoon.ts';
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { errors, type Page } from 'playwright-core';
import { Diary, type SavedRundown } from '../support/Diary.ts';
import { answered, files, openSharedDesk } from '../support/sharedDesk.ts';

const { open, get, book, savedRundowns, settled, close } = await openSharedDesk();
after(close);

/** What each of three people does; ROUNDS=1500 keeps them busy for ten minutes. */
const ROUNDS = Number(process.env.ROUNDS ?? 12);
/**
 * So few titles make people collide on names, and two of them differ only in their accent; the
 * saved rundowns must still end up with distinct titles.
 */
const TITLES = ['News', 'Sport', 'Café', 'Cafè', 'Måndag kväll'];

/**
 * Gives a whole number from 0 to count - 1, and 0 when count is 0, so callers with a possibly
 * empty list check it first.
 */
const chance = (count: number) => Math.floor(Math.random() * count);
const pick = <T>(list: readonly T[]) => list[chance(list.length)]!;
let words = 0;

const addRow = (page: Page) => page.getByRole('button', { name: 'Lower third', exact: true }).click();

async function type(page: Page, field: string): Promise<void> {
  const rows = page.locator('.run li');
  const count = await rows.count();
  if (!count) return addRow(page);
  await rows.nth(chance(count)).click();
  await page.getByLabel('Fields').getByLabel(field, { exact: true }).click({ clickCount: 3 });
  // The counter is shared by both typists, so no word occurs twice in a run. The dot keeps w1.
  // from being found inside w12.
  words += 1;
  await page.keyboard.type(`w${words}.`);
  await page.keyboard.press('Escape');
}

async function deleteRow(page: Page): Promise<void> {
  await page.keyboard.press(pick(['ArrowDown', 'ArrowUp']));
  await page.keyboard.press('Delete');
}

async function openOther(page: Page): Promise<void> {
  await files(page);
  // The open rundown is left out. As count does not wait, the first entry of the list has to be
  // visible before counting, or a list still loading would look empty.
  const others = page.locator('.files li:not(.on) > button:first-child');
  await page.locator('.files li').first().waitFor();
  const count = await others.count();
  if (count) await others.nth(chance(count)).click();
  else await page.keyboard.press('Escape');
}

async function newRundown(page: Page): Promise<void> {
  await files(page);
  await page.locator('.files').getByRole('button', { name: 'New rundown' }).click();
}

async function saveAs(page: Page): Promise<void> {
  await files(page);
  await page.getByRole('button', { name: 'Save as…' }).click();
  await page.getByLabel('Name of the rundown').fill(pick(TITLES));
  await answered(page, /save-as$/, () => page.locator('.files form button').click());
}

/** Types into one field of any row, so that it is known who wrote there last, and does everything else besides. */
const typing = (page: Page, field: string) => {
  // Repeats serve as weights: of 13 entries 5 type, 2 add a row, 1 deletes, 1 undoes and 4 change
  // the rundown. In 12 rounds that is about 4 or 5 words a person.
  const word = () => type(page, field);
  const adding = () => addRow(page);
  const undoing = () => page.keyboard.press('Control+z');
  const switching = [() => openOther(page), () => openOther(page), () => newRundown(page), () => saveAs(page)];
  return [word, word, word, word, word, adding, adding, () => deleteRow(page), undoing, ...switching];
};

/** So long somebody tries to press what a colleague has taken away. */
const PATIENCE_MS = 20_000;

/** Somebody's colleague may take a row or a sheet away under his mouse; most of what he does must work. */
async function work(page: Page, doings: (() => Promise<unknown>)[]): Promise<void> {
  page.setDefaultTimeout(PATIENCE_MS);
  let missed = 0;
  for (let round = 0; round < ROUNDS; round += 1) {
    try {
      await pick(doings)();
    } catch (error) {
      // Only a timeout can be a colleague's doing and is counted; anything else ends the test.
      // Escape then closes what the broken-off action may have left open, so the next round can
      // start.
      if (!(error instanceof errors.TimeoutError)) throw error;
      missed += 1;
      await page.keyboard.press('Escape');
    }
  }
  // With 12 rounds at most 5 may fail; otherwise the final checks could pass merely because hardly
  // anything was done.
  assert.ok(missed < ROUNDS / 2, `${missed} of ${ROUNDS} doings did not work`);
}

/** Books, renames, exchanges and opens rundowns in the schedule. */
const scheduling = (page: Page) => {
  const form = page.locator('.booking-form');
  const booking = async () => {
    if (await form.isVisible()) await form.getByRole('button', { name: 'Close' }).click();
    const bookings = page.locator('.booking');
    await bookings.nth(chance(await bookings.count())).click();
  };
  const store = () => form.getByRole('button', { name: 'Store' }).click();
  const renaming = async () => {
    await booking();
    await form.locator('input').first().fill(pick(TITLES));
    await store();
  };
  const exchanging = async () => {
    await booking();
    const rundowns = form.locator('select').first();
    // Skips the first option: with 4 options the index lies between 1 and 3.
    const index = 1 + chance((await rundowns.locator('option').count()) - 1);
    await answered(page, /playlist.load/, () => rundowns.selectOption({ index }));
    await store();
  };
  const opening = async () => {
    await booking();
    const keys = form.getByRole('button', { name: /^Open/, disabled: false });
    // The keys may appear a little after the form, and count would not wait for them. A timeout is
    // swallowed on purpose, as the count of 0 below then handles it.
    await keys
      .first()
      .waitFor({ timeout: 1000 })
      .catch(() => {});
    const count = await keys.count();
    if (!count) return; // its rundown is empty
    await answered(page, /playlist.open$/, () => keys.nth(chance(count)).click());
  };
  return [renaming, exchanging, opening, opening];
};

test('three people on one account, all at once: each rundown holds what was last put into it', async () => {
  const diary = new Diary();
  const watched = (path: string) => open(path, (page) => diary.follow(page));
  const [first, second] = [await watched('/controller'), await watched('/controller')];
  const scheduler = await watched('/scheduler.html');
  const stored = new Map<string, unknown>();
  const answers: Promise<unknown>[] = [];
  // Notes only the fields a request lists as edited, under a key such as '2 title'. A later
  // request overwrites an earlier one, so the map ends with the last value sent for each field.
  scheduler.on('request', (request) => {
    if (!request.url().endsWith('/block')) return;
    answers.push(request.response());
    const { id, edited, ...booking } = request.postDataJSON();
    for (const field of edited) stored.set(`${id} ${field}`, booking[field]);
  });
  // Gives the first rundown a row, whose saved form then fills both bookings; the scheduler needs
  // these before it can click one.
  await answered(first, /playlist.add$/, () => addRow(first));
  for (const startTime of ['09:00', '11:00']) await book(startTime, (await savedRundowns())[0]!.rows);
  await scheduler.locator('.booking', { hasText: '11:00' }).waitFor();

  await Promise.all([
    work(first, typing(first, 'Name')),
    work(second, typing(second, 'Title')),
    work(scheduler, scheduling(scheduler)),
  ]);
  await settled(first, second);
  // Playwright waits here for route handlers still running, so none of them is cut off while the
  // results are read.
  await Promise.all([first, second, scheduler].map((page) => page.unrouteAll({ behavior: 'wait' })));

  const saved = await savedRundowns();
  assert.equal(new Set(saved.map(({ title }) => title)).size, saved.length);
  const { playlist } = await get<{ playlist: SavedRundown['rows'] }>('playlist/open');
  assert.deepEqual(diary.missingFrom(saved, playlist), []);
  // The schedule is read only after each recorded request has been answered; before that a value
  // could be missing merely because it was still on its way.
  await Promise.all(answers);
  const { blocks } = await get<{ blocks: Record<string, unknown>[] }>('playlist-scheduler');
  for (const [place, value] of stored) {
    // The map's key is taken apart again, and the id turned back into a number to match the
    // blocks. A booking that has vanished gives undefined and fails with its key as the message.
    const [id, field] = place.split(' ');
    assert.deepEqual(blocks.find((block) => block.id === Number(id))?.[field!], value, place);
  }
});
