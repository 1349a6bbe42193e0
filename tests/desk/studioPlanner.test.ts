/*
 * Plays through planning a studio in a real browser, from the booking form to the planner page it
 * opens and back. `openSchedule`, `startBooking` and `openPlanner` have to run in this order;
 * `done` then closes the planner, and the booking's button counts the things it was given. The
 * tests share one signed-in server and differ in how many schedules and planners are open at once.
 * A small https server in this process supplies the one model that gets loaded.
 */
import '../support/atNoon.ts';
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { drawTlsIdentity } from '../../app/src/desktop/ownService/certificate.ts';
import { portOf } from '../../app/src/listening.ts';
import { registerAccount } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { signInOnDesktop } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { stayOnPage } from '../support/stayOnPage.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-models-'));
const identity = drawTlsIdentity();
const authority = join(folder, 'authority.pem');
/**
 * `TRIANGLE` is declared further down, which works because it is read only once a request comes
 * in. Its 36 bytes are three corners of three 4-byte numbers each.
 */
const models = createServer({ cert: identity.certificate, key: identity.key }, (request, response) => {
  response.writeHead(request.url?.endsWith('/sofa.gltf') ? 200 : 404).end(JSON.stringify(TRIANGLE));
});

/** The smallest model there is, in one file. */
const TRIANGLE = {
  asset: { version: '2.0' },
  scene: 0,
  scenes: [{ nodes: [0] }],
  nodes: [{ mesh: 0 }],
  meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
  accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3', min: [0, 0, 0], max: [1, 1, 0] }],
  bufferViews: [{ buffer: 0, byteLength: 36 }],
  buffers: [
    {
      byteLength: 36,
      uri: `data:application/octet-stream;base64,${Buffer.from(new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]).buffer).toString('base64')}`,
    },
  ],
};

let server: TestServer;
let browser: Browser;
before(async () => {
  // Has to be written before the server starts: Node reads `NODE_EXTRA_CA_CERTS` only at the start
  // of a process, and without it the server would not accept this self-made certificate.
  writeFileSync(authority, identity.certificate);
  // Port 0 lets the system pick a free one, which the test asks for later with `portOf`.
  models.listen(0, '127.0.0.1');
  server = await startTestServer({
    desktop: true,
    env: { TORVA_MODEL_HOST: 'localhost', NODE_EXTRA_CA_CERTS: authority },
  });
  signInOnDesktop(server, await registerAccount(server.url, 'operator@example.com'));
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
  models.close();
  rmSync(folder, { recursive: true });
});

/** The schedule on a computer of its own. */
async function openSchedule(computer?: BrowserContext): Promise<Page> {
  // A new context has cookies and storage of its own, like another computer. Passing an existing
  // context opens a second tab on the same computer instead.
  const page = await (computer ?? (await browser.newContext({ viewport: { width: 1366, height: 768 } }))).newPage();
  await page.goto(`${server.url}/scheduler.html`);
  return page;
}

/**
 * Leaves the form open and the booking unsaved, so a plan can be made for a booking that the
 * server does not know yet.
 */
async function startBooking(schedule: Page, title: string): Promise<void> {
  await schedule.getByRole('button', { name: 'New booking' }).click();
  await schedule.locator('.booking-form input').first().fill(title);
}

async function openPlanner(schedule: Page, title: string): Promise<Page> {
  // Listens before the click, since the new page could otherwise open unnoticed. The button's name
  // depends on whether the booking has a plan, hence both beginnings below. Once the title shows,
  // the planner knows its booking.
  const opened = schedule.context().waitForEvent('page');
  await schedule.getByRole('button', { name: /^(Plan the studio|Open the plan)/ }).click();
  const planner = await opened;
  await planner.getByText(title).waitFor();
  return planner;
}

/**
 * Looks only in the navigation, because things already placed are buttons too, and "Light" would
 * also match "Light 1".
 */
const add = (planner: Page, kind: string) =>
  planner.getByRole('navigation').getByRole('button', { name: kind }).click();

/**
 * Only for a planner that is expected to close. Where the press should be refused, tests click the
 * button themselves, as this would wait for the closing.
 */
const done = async (planner: Page) => {
  const closed = planner.waitForEvent('close');
  const pressed = planner.getByRole('button', { name: 'Done' }).click();
  await Promise.all([closed, pressed.catch(() => {})]); // the page may be gone before the press is reported
};

/** Names, places and turns, as the planner shows them. */
async function readPlan(planner: Page): Promise<string[]> {
  // The fields belong to the selected thing, so each is clicked before they are read. One entry
  // reads like "Crane 6 10.4 195": name, two distances, turn. The last thing stays selected
  // afterwards.
  const things = planner.getByRole('complementary').getByRole('listitem').getByRole('button');
  const plan: string[] = [];
  for (const thing of await things.all()) {
    await thing.click();
    const fields = await planner.getByRole('complementary').getByRole('textbox').all();
    plan.push((await Promise.all(fields.map((field) => field.inputValue()))).join(' '));
  }
  return plan;
}

test('a studio is planned for a booking, and another computer opens the same plan', async () => {
  const schedule = await openSchedule();
  await startBooking(schedule, 'Harbour news');
  const planner = await openPlanner(schedule, 'Harbour news');
  await add(planner, 'Desk');
  await planner.getByRole('button', { name: 'Above' }).click();
  await planner.evaluate('new Promise(requestAnimationFrame)'); // the hand reaches into what is seen
  // Grabs the desk at the middle of the canvas and drags it 100 pixels to the right. How many
  // metres that makes depends on the view, so the result is checked as a range and then reused in
  // the expected plan.
  const { x, y, width, height } = (await planner.locator('canvas').boundingBox())!;
  await planner.mouse.move(x + width / 2, y + height / 2);
  await planner.mouse.down();
  await planner.mouse.move(x + width / 2 + 100, y + height / 2, { steps: 5 });
  await planner.mouse.up();
  const left = Number(await planner.getByLabel('From left').inputValue());
  assert.ok(left > 7 && left < 9, `The desk stands ${left} m from the left`);

  await add(planner, 'Camera');
  await planner.keyboard.press('.');
  // Enter leads into the name, Control+a selects the old one so that typing replaces it, and the
  // second Enter confirms.
  await planner.keyboard.press('Enter');
  await planner.keyboard.press('Control+a');
  await planner.keyboard.type('Crane');
  await planner.keyboard.press('Enter');
  // The person is deleted and the wall undone, so neither may appear in the plan read below.
  await add(planner, 'Person');
  await planner.keyboard.press('Delete');
  await add(planner, 'Wall');
  await planner.keyboard.press('Control+z');
  await add(planner, 'Model');
  const address = planner.getByLabel('Address');
  // Not the host named in `TORVA_MODEL_HOST`, so the same path is refused here and loaded from
  // localhost afterwards.
  await address.fill('https://example.org/dimma/assets/sofa.gltf');
  await planner.getByRole('button', { name: 'Add' }).click();
  await planner.getByText('This server loads no models from there').waitFor();
  await address.fill(`https://localhost:${portOf(models)}/dimma/assets/sofa.gltf`);
  await planner.getByRole('button', { name: 'Add' }).click();
  await planner.getByRole('button', { name: 'sofa' }).waitFor();
  const plan = await readPlan(planner);
  assert.deepEqual(plan, [`Desk 1 ${left} 6 0`, 'Crane 6 10.4 195', 'sofa 8.6 5 0']);
  await done(planner);

  // Waits until the plan has reached the form; booking earlier could store it without the plan.
  await schedule.getByRole('button', { name: 'Open the plan: 3 things' }).waitFor();
  // Without `exact`, "Book" would also match "New booking".
  await schedule.getByRole('button', { name: 'Book', exact: true }).click();
  // A fresh context shares nothing with the first, so the plan can only come from the server.
  const elsewhere = await openSchedule();
  await elsewhere.locator('.booking', { hasText: 'Harbour news' }).click();
  const again = await openPlanner(elsewhere, 'Harbour news');
  assert.deepEqual(await readPlan(again), plan);
  await Promise.all([schedule, elsewhere].map((page) => page.context().close()));
});

test('each plan finds its own booking, also when that was stored and the schedule loaded again meanwhile', async () => {
  const early = await openSchedule();
  // Both schedules are tabs of one context, so their planners could reach either; the counts below
  // show that each plan went to its own booking.
  const late = await openSchedule(early.context());
  await startBooking(early, 'Early show');
  await startBooking(late, 'Late show');
  const [first, second] = [await openPlanner(early, 'Early show'), await openPlanner(late, 'Late show')];
  await add(first, 'Camera');
  await add(second, 'Light');
  await add(second, 'Light');
  await done(second);
  await late.getByRole('button', { name: 'Open the plan: 2 things' }).waitFor();
  await early.getByRole('button', { name: 'Plan the studio…' }).waitFor();

  // Stores the booking while its planner is still open, and the reload then closes the form. Done
  // finds nobody to take the plan, so the planner stays open and says so. Opening the stored
  // booking lets the same planner deliver after all.
  await early.getByRole('button', { name: 'Book', exact: true }).click();
  await early.locator('.booking', { hasText: 'Early show' }).waitFor();
  await early.reload();
  await first.getByRole('button', { name: 'Done' }).click();
  await first.getByText('The booking is closed.').waitFor();
  await early.locator('.booking', { hasText: 'Early show' }).click();
  await done(first);
  await early.getByRole('button', { name: 'Open the plan: 1 thing' }).waitFor();
  await early.context().close();
});

test('a plan that a booking got from somebody else is replaced only once somebody says so', async () => {
  const schedule = await openSchedule();
  await startBooking(schedule, 'Night show');
  const planners = [];
  // All three start from the same booking without a plan. One delivers first, one comes too late,
  // and one changes nothing.
  for (let planner = 0; planner < 3; planner += 1) planners.push(await openPlanner(schedule, 'Night show'));
  const [first, second, untouched] = planners as [Page, Page, Page];
  await add(first, 'Camera');
  await add(second, 'Light');
  await done(second);
  // A planner without changes of its own follows the booking's plan, here and again after the
  // replacement below.
  await untouched.getByRole('complementary').getByRole('button', { name: 'Light 1' }).waitFor();
  // The first press only warns, as the light has arrived since this planner opened. The second
  // press, in `done`, counts as consent and replaces it with the camera.
  await first.getByRole('button', { name: 'Done' }).click();
  await first.getByText('The booking has got another plan meanwhile.').waitFor();
  await done(first);
  await untouched.getByRole('complementary').getByRole('button', { name: 'Camera 1' }).waitFor();
  await schedule.context().close();
});

test('a planner asks at each closing for as long as its booking lacks the plan', async () => {
  const schedule = await openSchedule();
  await startBooking(schedule, 'Morning show');
  const planner = await openPlanner(schedule, 'Morning show');
  await add(planner, 'Camera');
  // Two rounds, because having stayed once must not silence the question at the next closing.
  // Delivering the plan with Done afterwards still closes the page.
  for (let closing = 0; closing < 2; closing += 1) await stayOnPage(planner);
  await done(planner);
  await schedule.getByRole('button', { name: 'Open the plan: 1 thing' }).waitFor();
  await schedule.context().close();
});
