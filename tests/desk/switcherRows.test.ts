/*
 * Plays a four-row timeline from an ordinary browser page and checks which commands arrive at two
 * simulated switchers. The desktop, both browsers and both switchers are started once, and the
 * single test walks them through one continuous story: rehearsal, live, one switcher off, that
 * switcher back, then lost requests. Each stage relies on the state the previous one left, so the
 * stages can't be reordered. Results are read from the outcomes in the polled show, from the text
 * on the controller's rows and from the commands the switchers received.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import type { Outcome, Show } from '../../app/shared/show.ts';
import { postJson } from '../support/accounts.ts';
import { pressKey } from '../support/atController.ts';
import { type AtemStandIn, startAtem } from '../support/devices/atem.ts';
import { startTricaster, type TricasterStandIn } from '../support/devices/tricaster.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { makeSpeakingBrowser, pageAt, windowsOf } from '../support/speakingBrowser.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// Rows that cut switchers, played in any controller and sent by the desktop's own window.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
let desktop: WholeDesktop;
let url: string;
let browser: Browser;
let windows: Browser;
let tricaster: TricasterStandIn;
let atem: AtemStandIn;

before(async () => {
  const [PORT, windowsPort] = [await freePort(), await freePort()];
  url = `http://127.0.0.1:${PORT}`;
  desktop = startDesktop(home, { PORT, TORVA_BROWSER: makeSpeakingBrowser(home, windowsPort) });
  [tricaster, atem, browser] = await Promise.all([startTricaster(), startAtem(), launchBrowser()]);
  // The desktop's windows are looked up on windowsPort only after this message has come; both
  // connections are then stored in a fixed order, which the ids 1 and 2 in ROWS rely on.
  await desktop.says(/Native output streams started/);
  windows = await windowsOf(windowsPort);
  const sources = `${url}/api/tricaster-connections`;
  await postJson(sources, { name: 'Truck desk', url: tricaster.url, sourceType: 'tricaster', showOnSwitcher: true });
  await postJson(sources, { name: 'Van', url: atem.address, sourceType: 'blackmagic_atem' });
});
after(async () => {
  // Optional calls let this run even when before failed halfway and left some of these unset. The
  // home folder goes last, after the desktop that works in it has stopped.
  await browser?.close();
  await windows?.close();
  await desktop?.stop();
  tricaster?.close();
  atem?.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * The extra properties are spread last, so they win over the defaults: row 1 ends with duration 2
 * and fields 'f0,f1' instead of 0 and ''.
 */
const timed = (id: number, startOffset: number, more: object) => ({
  id,
  startOffset,
  duration: 0,
  renderTarget: 1,
  bucketId: 'quay',
  placement: '96,242,bottom-left',
  fields: '',
  ...more,
});
const cut = (id: number, startOffset: number, name: string, switcher: object, input: object) =>
  timed(id, startOffset, {
    template: '__info__',
    rowName: name,
    action: 'switcher',
    switcher,
    destination: 'program',
    choice: { kind: 'input', ...input },
    sources: {},
    output: '',
  });
const ROWS = [
  timed(1, 0, { template: 'RU3/RU3.html', fields: 'f0,f1', f0: 'Ada', rowName: 'Ada', duration: 2 }),
  timed(2, 0, { template: '__info__', rowName: 'Tides', action: 'web', url: 'about:blank', priority: -1, duration: 1 }),
  cut(3, 1, 'To the quay', { id: 1, name: 'Truck desk' }, { id: 'input3', name: 'Guest' }),
  cut(4, 2, 'To the van', { id: 2, name: 'Van' }, { id: '4', name: 'Harbour crane' }),
];

const lineOf = (controller: Page, name: string) => controller.locator('.run .row', { hasText: name });

const show = async () => (await (await fetch(`${url}/api/show`)).json()) as Show;

/** What came of both cuts since that moment. */
async function outcomesSince(moment: number): Promise<Outcome[]> {
  // A row without an outcome yet contributes nothing, and one from an earlier run is too old to
  // count. With moment 1000 and outcomes at 900 and 1200 only one counts, so it polls again after
  // 50 ms. The loop has no limit of its own.
  for (;;) {
    const { desktop } = await show();
    const outcomes = [3, 4].flatMap((row) => desktop?.outcomes[row] ?? []);
    if (outcomes.filter(({ at, state }) => at > moment && state !== 'building').length === 2) return outcomes;
    await pause(50);
  }
}

/** What both switchers were told since the timeline began. */
const told: string[] = [];

/** Plays the whole timeline from a plain browser; again when the computer was too busy to cut at the right moment. */
async function playGroup(controller: Page, ...until: [name: string, says: string][]): Promise<void> {
  // Emptied in place because the listeners of the test push into this same array; a replay thus
  // also starts from nothing.
  told.length = 0;
  // The moment comes from the show and not from this process's clock, and is read before F1, so
  // that neither cut of this run can be older than it.
  const { now } = await show();
  await controller.getByText('4 rows on one timeline').click();
  await pressKey(controller, 'F1');
  const outcomes = await outcomesSince(now);
  // F1 has to offer the start again first, or the next press, here in a replay or later in the
  // test, would not begin a new run.
  await controller.getByRole('button', { name: /^F1 In Start/ }).waitFor();
  if (outcomes.some(({ says = '' }) => /came too late|window does not answer/.test(says)))
    return playGroup(controller, ...until);
  for (const [name, says] of until) await lineOf(controller, name).getByText(says).waitFor();
}

test('rows cut from any controller once the desktop is live, and each only its own switcher', async () => {
  await postJson(`${url}/api/playlist/import`, { playlist: ROWS });
  const own = await pageAt(windows, '/controller');
  const controller = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await controller.goto(`${url}/controller`);
  await controller.getByText('Only the desktop changes it').waitFor();
  await playGroup(controller, ['To the quay', 'Rehearsed'], ['To the van', 'Rehearsed']);
  // A rehearsed cut has an outcome like a real one, so the proof that nothing was sent is that
  // both switchers received nothing.
  assert.deepEqual([tricaster.received, atem.received], [[], []]);

  await own.getByRole('button', { name: 'Live', exact: true }).click();
  await controller.getByText('Switcher rows cut for real').waitFor();
  // Attached only after the rehearsal and kept to the end, so from here on told fills during each
  // run.
  tricaster.events.on('shortcut', (command) => told.push(command));
  atem.events.on('command', (command) => told.push(command));
  await playGroup(controller, ['To the quay', 'Sent'], ['To the van', 'Sent']);
  // Sorted into a copy, since this check is about what each switcher was told and not about which
  // was first.
  assert.deepEqual(told.toSorted(), ['main_a_row_named_input=input3', 'program 4']);

  // With atem off the other cut must still go out. The failure notice found here is kept as a
  // locator, because the later successful cut has to make it disappear.
  atem.isOff = true;
  await playGroup(controller, ['To the van', 'Not sent'], ['To the quay', 'Sent']);
  const failure = controller.locator('.foot', { hasText: 'To the van was not sent' });
  await failure.waitFor();
  assert.deepEqual(told, ['main_a_row_named_input=input3']);

  atem.isOff = false;
  const van = lineOf(controller, 'To the van');
  await van.click();
  await pressKey(controller, 'F1');
  await van.getByText(/^Sent/).waitFor();
  await failure.waitFor({ state: 'detached' });

  // The computer slept while its window and its server spoke of a row.
  await own.route('**/desktop/take', (asked) => asked.fetch().then(() => asked.abort()), { times: 1 });
  // The take above does reach the server and only its answer is lost, whereas these reports never
  // arrive. Playwright drops a route once its count is used up, so nothing has to be unrouted for
  // the last F1 to succeed.
  await own.route('**/desktop/outcome', (told) => told.abort(), { times: 2 });
  await pressKey(controller, 'F1');
  await van.getByText('Not sent').waitFor();
  await pressKey(controller, 'F1');
  await van.getByText(/^Sent/).waitFor();
  await controller.close();
});
