/*
 * Works the scheduler page in a real browser against one desk server, and checks what people see
 * and what the server holds, also when answers come late or get lost. The helpers open a page in
 * its own browser context, book straight through the API and find the parts of the form. Bookings
 * stay on the server from test to test, so each test uses a name of its own and finds its booking
 * by that text. The bare import stands first because modules are evaluated in the order of their
 * imports.
 */
import '../support/atNoon.ts';
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, Page, Request } from 'playwright-core';
import type { Block } from '../../app/pages/scheduler/model.ts';
import { addDaysToDateKey, formatDateKeyFromDate } from '../../app/shared/calendarDays.ts';
import { WINDOW_HELD } from '../../app/shared/desktop.ts';
import type { PlaylistItem } from '../../app/shared/rundown.ts';
import { postJson } from '../support/accounts.ts';
import { gate } from '../support/gate.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { slowLine } from '../support/slowLine.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';
import { stayOnPage } from '../support/stayOnPage.ts';

let server: TestServer;
let browser: Browser;
before(async () => {
  server = (await startDesk()).server;
  browser = await launchBrowser();
});
after(async () => {
  // If before failed halfway, either may be unset; without the question marks the clean-up would
  // throw an error of its own.
  await browser?.close();
  await server?.stop();
});

/**
 * A context of its own keeps cookies and storage apart, so two pages act as two people. prepare
 * runs before the page is loaded, since routes and a set clock must be in place for its first
 * requests.
 */
async function open(prepare?: (page: Page) => Promise<unknown>): Promise<Page> {
  const page = await (await browser.newContext({ viewport: { width: 1366, height: 768 } })).newPage();
  await prepare?.(page);
  await page.goto(`${server.url}/scheduler.html`);
  await page.locator('.week').waitFor();
  return page;
}

const today = () => formatDateKeyFromDate(new Date());
/**
 * Books past the page, as someone elsewhere would. Given fields override the defaults. The answer
 * is not checked, so a refused booking shows up later as a locator that times out.
 */
const book = (booking: object) =>
  postJson(`${server.url}/api/playlist-scheduler/block`, { dateKey: today(), slot: 20, playlist: [], ...booking });
const get = async <T>(path: string) => (await (await fetch(`${server.url}/api/${path}`)).json()) as T;

/**
 * A booking can be drawn on more than one day, and Playwright refuses to click a locator with
 * several matches, hence first.
 */
const bookingOn = (page: Page, text: string) => page.locator('.booking', { hasText: text }).first();
/**
 * Title and notes are found by position, as first input and last textarea, so a field put before
 * or after them breaks these helpers.
 */
const titleOn = (page: Page) => page.locator('.booking-form input').first();
const notesOn = (page: Page) => page.locator('.booking-form textarea').last();
const peopleOn = (page: Page) => page.getByPlaceholder('Director: Name');
/**
 * Done when the click is, not when the server has answered; tests then wait for something visible.
 */
const store = (page: Page) => page.getByRole('button', { name: 'Store' }).click();

test('two people write into one booking at once: all of it is kept, and its end on another day', async () => {
  const times = { startTime: '10:00', endTime: '12:00', endDateKey: addDaysToDateKey(today(), 2) };
  await book({ name: 'Fair', ...times, playlist: [{ id: 1 }] });
  const [ada, bea] = [await open(), await open()];
  // Both forms are open before either is changed, so the two people start from the same version.
  for (const page of [ada, bea]) await bookingOn(page, 'Fair').click();
  await titleOn(ada).fill('Spring fair');
  await notesOn(bea).fill('Bring lamps');
  await peopleOn(ada).fill('\n'); // a line that is begun takes nobody else's out
  await peopleOn(bea).fill('Camera: Ada\nCamera: Bea\nCamera: Cleo');
  await store(bea);
  // The first textarea is the list of people. Bea's names in it show that her version has reached
  // ada's open form, before ada stores.
  await ada.waitForFunction('document.querySelector(".booking-form textarea").value.includes("Cleo")');
  assert.deepEqual([await titleOn(ada).inputValue(), await notesOn(ada).inputValue()], ['Spring fair', 'Bring lamps']);
  await store(ada);
  await bookingOn(bea, 'Spring fair').waitFor();

  const { blocks } = await get<{ blocks: Block[] }>('playlist-scheduler');
  // Takes the first block, so this test relies on its booking heading the list.
  const { name, notes, teamRoles, playlist, startTime, endTime, endDateKey } = blocks[0]!;
  assert.deepEqual([name, notes, playlist], ['Spring fair', 'Bring lamps', [{ id: 1 }]]);
  // Three lines with the same role become one role with three names, in the order typed.
  assert.deepEqual(teamRoles, { Camera: ['Ada', 'Bea', 'Cleo'] });
  assert.deepEqual({ startTime, endTime, endDateKey }, times);
  await Promise.all([ada, bea].map((page) => page.context().close()));
});

test('a booking tells a screen reader its day, and that it was cancelled', async () => {
  await book({ name: 'Gala', startTime: '08:00', endTime: '09:00', eventStatus: 'cancelled' });
  const page = await open();
  // The label reads like "Gala 08:00–09:00 Mon 4 Jan Cancelled"; the weekday is matched as any
  // word.
  const day = new Date().toLocaleDateString('en-GB', { day: 'numeric', month: 'short' });
  await page.getByRole('button', { name: new RegExp(`^Gala 08:00–09:00 \\w+ ${day} Cancelled$`) }).waitFor();
  await page.context().close();
});

test('who changes what a colleague has just stored is told so before it is replaced', async () => {
  await book({ name: 'Concert', startTime: '16:00', endTime: '17:00' });
  const [ada, bea] = [await open(), await open()];
  for (const page of [ada, bea]) await bookingOn(page, 'Concert').click();
  await titleOn(ada).fill('Matinee');
  await notesOn(ada).fill('Two cameras');
  await notesOn(bea).fill('Four cameras');
  await store(bea);
  // Both changed the notes, so ada is asked, and the click waits for that button. The title was
  // changed by her alone, so taking theirs replaces the notes and leaves Matinee.
  await ada.getByRole('button', { name: 'Take theirs' }).click();
  assert.deepEqual([await titleOn(ada).inputValue(), await notesOn(ada).inputValue()], ['Matinee', 'Four cameras']);
  await Promise.all([ada, bea].map((page) => page.context().close()));
});

test('what was typed into a booking stays until it is stored or discarded, also what comes while it is being stored', async () => {
  await book({ name: 'Regatta', startTime: '14:00', endTime: '15:00' });
  const page = await open();
  const startAnother = () => page.getByRole('button', { name: 'New booking' }).click();
  await bookingOn(page, 'Regatta').click();
  await notesOn(page).fill('Bring lamps');
  await startAnother();
  await page.getByRole('button', { name: 'Not now' }).click();
  assert.equal(await notesOn(page).inputValue(), 'Bring lamps');

  // The request is caught after the page has put it together, so it carries "Bring lamps" while
  // the field already holds the longer text. "Stored" then speaks of the shorter one, and the
  // addition has to count as unsaved.
  await page.route(/block$/, async (route) => {
    await notesOn(page).fill('Bring lamps and tape');
    await route.continue();
  });
  await store(page);
  await page.getByText('Stored').waitFor();
  // Otherwise the handler would fill in the field again at the next storing.
  await page.unroute(/block$/);
  // Store now sends the addition, and the Book button shows that the form for a new booking has
  // come. The name is matched exactly there, as "Book" is also part of "New booking".
  await startAnother();
  await store(page);
  await page.getByRole('button', { name: 'Book', exact: true }).waitFor();
  await bookingOn(page, 'Regatta').click();
  assert.equal(await notesOn(page).inputValue(), 'Bring lamps and tape');

  await titleOn(page).fill('Race');
  await stayOnPage(page);
  await page.getByRole('button', { name: 'Close' }).click();
  await page.getByRole('button', { name: 'Discard it' }).click();
  // After discarding, the stored name is back and the focus rests on the booking that was left.
  await page.locator('.booking:focus', { hasText: 'Regatta' }).waitFor();
  await page.context().close();
});

test('whoever goes on typing while a slow calendar is read is no colleague of himself', async () => {
  await book({ name: 'Fête', startTime: '08:00', endTime: '09:00' });
  const page = await open();
  await bookingOn(page, 'Fête').click();
  // One gate holds the answer to a reading, the other the storing. So a reading begins, Summer is
  // sent, typing goes on, the storing ends, and only then does the old reading arrive.
  const [reading, storing] = [gate(), gate()];
  await page.route(/playlist-scheduler\?/, async (route) => {
    // Fetched before the wait, so the page later gets the calendar as it was before the storing.
    const response = await route.fetch();
    await reading.isOpen;
    await route.fulfill({ response });
  });
  await page.route(/block$/, (route) => storing.isOpen.then(() => route.continue()));
  const read = () => page.waitForResponse(/playlist-scheduler\?/);
  // The focus event makes the page read its calendar; the wait starts first, so that the request
  // is not missed.
  await Promise.all([page.waitForRequest(/playlist-scheduler\?/), page.evaluate(`dispatchEvent(new Event('focus'))`)]);
  await titleOn(page).fill('Summer');
  await store(page);
  await titleOn(page).fill('Summer fête');
  const stored = page.waitForResponse(/block$/);
  storing.open();
  await (await stored).finished();
  // First comes the outdated answer, then a fresh one, and neither may pass for a colleague's
  // change. Both have to be in before the count below, because count does not wait.
  const late = read();
  reading.open();
  await late;
  await read();
  assert.equal(await page.getByRole('button', { name: 'Take theirs' }).count(), 0);
  assert.equal(await titleOn(page).inputValue(), 'Summer fête');
  await page.context().close();
});

test('a booking whose answer was lost is there once when it is booked again', async () => {
  const page = await open();
  await page.getByRole('button', { name: 'New booking' }).click();
  await titleOn(page).fill('Weather');
  // The server receives the booking while the page sees a broken connection. With times at 1 the
  // second attempt goes through.
  await page.route(/block$/, async (route) => [await route.fetch(), await route.abort()], { times: 1 });
  const book = page.getByRole('button', { name: 'Book', exact: true });
  await book.click();
  await page.getByText('▲ The server is away').waitFor();
  await notesOn(page).fill('Rain');
  await book.click();
  await page.getByText('Stored').waitFor();
  const { blocks } = await get<{ blocks: Block[] }>('playlist-scheduler');
  // A duplicate would give a second entry here, and the notes must be those of the second attempt.
  assert.deepEqual(
    blocks.flatMap(({ name, notes }) => (name === 'Weather' ? notes : [])),
    ['Rain'],
  );
  await page.context().close();
});

test('a window whose closing was called off stays when its booking is stored, and asks again for the next', async () => {
  await book({ name: 'Fireworks', startTime: '20:00', endTime: '21:00' });
  const controller = await open();
  // Browsers let a script close a window that a script opened, so the page under test is a popup
  // of another one.
  const [page] = await Promise.all([controller.waitForEvent('popup'), controller.evaluate('void open(location)')]);
  const change = async (notes: string) => {
    await bookingOn(page, 'Fireworks').click();
    await notesOn(page).fill(notes);
    await stayOnPage(page);
  };
  // The test sends this event itself, as no desktop is running around the browser.
  const refuseAsDesktop = () => page.evaluate(`dispatchEvent(new Event('${WINDOW_HELD}'))`);
  await change('Bring lamps');
  await store(page);
  // After storing, the window has to stay and offer its bookings again; in the last round,
  // discarding closes it.
  await page.getByText('Choose a booking').waitFor();
  await change('Bring tape');
  await refuseAsDesktop();
  await store(page);
  await page.getByText('Choose a booking').waitFor();
  await change('Bring nothing');
  await refuseAsDesktop();
  await Promise.all([page.waitForEvent('close'), page.getByRole('button', { name: 'Discard it' }).click()]);
  await controller.context().close();
});

test('a booking is deleted by mouse, and whoever was typing into it books it again', async () => {
  await book({ name: 'Mistake', startTime: '06:00', endTime: '07:00' });
  const [ada, bea] = [await open(), await open()];
  for (const page of [ada, bea]) await bookingOn(page, 'Mistake').click();
  await notesOn(ada).fill('Bring lamps');
  // A double click must get no further than the question: "Delete it" still has to be there to be
  // pressed.
  await bea.getByRole('button', { name: 'Delete' }).dblclick();
  await bea.getByRole('button', { name: 'Delete it' }).click();
  // The booking is gone from ada's week, but her form keeps the text, so storing leads to the
  // offer to book it again.
  await bookingOn(ada, 'Mistake').waitFor({ state: 'detached' });
  await store(ada);
  await ada.getByRole('button', { name: 'Book it again' }).click();
  await bookingOn(bea, 'Mistake').click();
  assert.equal(await notesOn(bea).inputValue(), 'Bring lamps');
  await Promise.all([ada, bea].map((page) => page.context().close()));
});

test('while a calendar is slow to come, people book in the one they see, and it stays when the other one comes too late', async () => {
  const late: Request[] = [];
  // An empty function until the promise hands over its resolver, which happens at once, before the
  // page is opened.
  let release = () => {};
  const isReleased = new Promise<void>((done) => {
    release = done;
  });
  const page = await open(async (opened) => {
    // Holds back the readings of the personal calendar and remembers them, so that their end can
    // be awaited.
    await opened.route(/scope=personal/, async (route) => {
      late.push(route.request());
      await isReleased;
      await route.continue();
    });
  });
  // Mine is chosen but does not come, so the team's calendar is still the one on screen, and the
  // booking must go there.
  await page.getByRole('button', { name: 'Mine' }).click();
  await page.getByRole('button', { name: 'New booking' }).click();
  await titleOn(page).fill('Seen');
  const answered = page.waitForResponse(/block$/);
  await page.getByRole('button', { name: 'Book', exact: true }).click();
  await answered;
  const team = page.getByRole('button', { name: /Team$/ });
  await team.click();
  await bookingOn(page, 'Seen').waitFor();
  release();
  // The late answers must have arrived, and a frame must have passed, before it proves anything
  // that Team is still pressed.
  for (const request of late) await (await request.response())!.finished();
  await page.evaluate('new Promise(requestAnimationFrame)');
  assert.equal(await team.getAttribute('aria-pressed'), 'true');
  await bookingOn(page, 'Seen').waitFor();
  await page.context().close();
});

test('a schedule that stays open on a desktop shows what others book, and begins with the new day after midnight', async () => {
  const page = await open(async (opened) => {
    // Two minutes before midnight: 10 and then 120 seconds lead to 00:00:10 on 1 June.
    await opened.clock.install({ time: new Date('2030-05-31T23:58:00') });
    await opened.routeWebSocket(/socket.io/, () => {}); // no event of a service elsewhere reaches it
  });
  const firstDay = page.locator('.heads b').first();
  assert.equal(await firstDay.innerText(), '31 May');
  await book({ dateKey: '2030-06-01', name: 'From elsewhere' });
  // With the socket cut off, the booking has to come through a reading that the page makes by its
  // own timer.
  await page.clock.runFor(10_000);
  await bookingOn(page, 'From elsewhere').waitFor();
  await page.clock.runFor(120_000);
  await firstDay.getByText('1 Jun').waitFor();
  await page.getByRole('button', { name: 'New booking' }).click();
  assert.equal(await page.locator('input[type=date]').inputValue(), '2030-06-01');
  await page.context().close();
});

test('a booking past midnight that an older version filed under one day is seen on both', async () => {
  const day = '2030-03-03';
  // An end before the start on the same day has to be read as the next morning and split at
  // midnight: 22:30–00:00 on 3 March, 00:00–01:00 on 4 March.
  await book({ name: 'Night', dateKey: day, startTime: '22:30', endTime: '01:00', endDateKey: day });
  // The view begins with today, so from 4 March the first part is seen after going a week back.
  const page = await open((opened) => opened.clock.setFixedTime(new Date('2030-03-04T12:00')));
  await bookingOn(page, 'Night').getByText('00:00–01:00').waitFor();
  await page.getByRole('button', { name: 'A week back' }).click();
  await bookingOn(page, 'Night').getByText('22:30–00:00').waitFor();
  await page.context().close();
});

test('whoever books by keys, and for another week, is shown the booking and stands on it', async () => {
  const page = await open();
  // Thirty days on lies outside the week shown, so the page has to move there before the booking
  // can take the focus.
  const day = addDaysToDateKey(today(), 30);
  await page.getByRole('button', { name: 'New booking' }).press('Enter');
  await titleOn(page).fill('Far away');
  // An arrow key in a radio group selects the neighbour, here Turquoise, which is checked below.
  await page.getByRole('radio', { name: 'Indigo' }).press('ArrowRight');
  await page.getByLabel('End').fill('20.15');
  await page.locator('input[type=date]').fill(day);
  // Enter in the date field sends the form; the next Enter, on the focused booking, opens it.
  await page.keyboard.press('Enter');
  await page.locator('.booking:focus', { hasText: '20:15' }).waitFor();
  await page.keyboard.press('Enter');
  assert.equal(await page.locator('input[type=date]').inputValue(), day);
  assert.ok(await page.getByRole('radio', { name: 'Turquoise' }).isChecked());
  await page.getByRole('button', { name: 'Close' }).press('Enter');
  await page.locator('.booking:focus', { hasText: 'Far away' }).waitFor();
  await page.context().close();
});

test('a rundown that was edited since is not opened anew before the page knows of it', async () => {
  await book({ name: 'Quiz', startTime: '06:00', endTime: '07:00', playlist: [{ id: 1 }] });
  const page = await open();
  const form = page.locator('.booking-form');
  const anew = form.getByRole('button', { name: 'Open in controller' });
  await bookingOn(page, 'Quiz').click();
  await anew.click();
  await form.getByRole('button', { name: 'Open as edited' }).waitFor();
  const countFiles = async () => (await get<string[]>('playlist/files')).length;
  const files = await countFiles();
  await slowLine(page, '**/api/settings/booking-*');
  await page.reload();
  await bookingOn(page, 'Quiz').click();
  // dispatchEvent skips Playwright's check that the button is enabled, so the press does not wait
  // until the page is ready for it. It must not open a second copy, which would show as one more
  // file.
  await anew.dispatchEvent('click');
  await form.getByRole('button', { name: 'Open as edited' }).waitFor();
  assert.equal(await countFiles(), files);
  await page.context().close();
});

test('the spare rundown opens in the controller, and comes back when another one was chosen by mistake', async () => {
  const playlist = [{ id: 1, template: 'RU3/RU3.html', fields: 'f0', f0: 'Good night' }];
  await postJson(`${server.url}/api/playlist/save`, { filename: 'Pause', playlist });
  const page = await open();
  const fallback = page.locator('.fallback');
  await fallback.getByRole('combobox').selectOption({ label: 'Pause' });
  await fallback.getByRole('button', { name: 'Open in controller' }).click();
  await fallback.getByRole('button', { name: 'Open as edited' }).waitFor();
  // Asks the server, since a changed button alone would not prove that the right rows were opened.
  assert.equal((await get<{ playlist: PlaylistItem[] }>('playlist/open')).playlist[0]!.f0, 'Good night');

  // The same row twice, so the row count tells the files apart: 2 rows for Wrong, 1 row for Pause.
  await postJson(`${server.url}/api/playlist/save`, { filename: 'Wrong', playlist: [...playlist, ...playlist] });
  await page.reload();
  await fallback.getByRole('combobox').selectOption({ label: 'Wrong' });
  // Waits until the wrong choice has taken effect before it is taken back; attached is enough, as
  // the text need not be visible.
  await fallback.getByText('2 rows').waitFor({ state: 'attached' });
  await fallback.getByRole('button', { name: 'Take back' }).click();
  await fallback.getByText('1 row;').waitFor({ state: 'attached' });
  await page.context().close();
});
