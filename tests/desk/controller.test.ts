/*
 * Drives the controller page in a real browser against a started desk, and checks both what the
 * page shows and which commands reach output 1 over a socket. The tests share one server, one
 * browser and one operator, and run in the order in which they stand: several play or wait for the
 * row "Ada Example" that the first one adds, until a later one imports its own playlist. What a
 * test leaves on air or in the settings meets the next one, so many end by clearing the outputs or
 * putting a setting back. Direct requests to the server play the part of a colleague at another
 * controller.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import sharp from 'sharp';
import type { Socket } from 'socket.io-client';
import { WINDOW_HELD } from '../../app/shared/desktop.ts';
import { colourSchemes } from '../../app/shared/graphicColours.ts';
import type { Show } from '../../app/shared/show.ts';
import { ask, connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { keepOnAir, lengthOn, pressKey } from '../support/atController.ts';
import { FAKE_TEAM } from '../support/fakeTeam.ts';
import { gate } from '../support/gate.ts';
import { graphicFiles } from '../support/graphicFiles.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { rawZip } from '../support/rawZip.ts';
import { ON_SLOW_LINE, slowLine } from '../support/slowLine.ts';
import { startDesk } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { untilAnswered } from '../support/untilAnswered.ts';
import { freePort } from '../support/wholeDesktop.ts';

/**
 * Filled by `before`. The restart test puts a second server in the place of the first, so the
 * address has to be read from `server.url` when it is needed, and `after` stops whichever one is
 * there.
 */
let server: TestServer;
let browser: Browser;
let output: Socket;
let operator: TestAccount;
let renderToken: string;

before(async () => {
  const desk = await startDesk({ PORT: await freePort() });
  server = desk.server;
  operator = desk.operator;
  renderToken = operator.render_token;
  // Joins with the render token, as an output does, and so hears `update:render1`.
  output = await connectPage(server.url, { renderToken });
  browser = await launchBrowser();
});
// If `before` fails halfway, some of these were never set; the question marks let the rest still
// be closed, so that no browser or server stays behind.
after(async () => {
  await browser?.close();
  output?.close();
  await server?.stop();
});

/** The next command that reaches output 1. */
const nextCommand = () => new Promise<Record<string, unknown>>((heard) => output.once('update:render1', heard));

test('a new user adds a lower third, types a name, plays it, corrects it on air and takes it out', async () => {
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Lower third', exact: true }).click();
  // Typing may begin only when the field has the focus: before that the same keys would go to the
  // desk, where letters and digits are commands or nothing.
  await page.getByLabel('Name', { exact: true }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Ada Ex');
  // Another controller's change arrives in the middle of a word.
  await postJson(`${server.url}/api/playlist/uncouple`, { bucketId: 'none' });
  // With what was typed before the interruption this makes "Ada Exmaple", the slip that is
  // corrected on air below. A field that took over the server's state in between would have lost
  // its beginning.
  await page.keyboard.type('maple');
  await keepOnAir(page);
  await page.keyboard.press('Enter'); // back into the name

  // The listener has to be there before the key is pressed, because `once` hears nothing that came
  // earlier. The same order is kept wherever a command is awaited.
  const played = nextCommand();
  await pressKey(page, 'F1');
  // `itemId` is kept apart, to be compared with the one in the command that takes the graphic out.
  const { itemId, ...shown } = await played;
  assert.equal(shown.animation, 'animate-in');
  assert.equal(shown.f0, 'Ada Exmaple');
  const tally = page.getByLabel('Output 1', { exact: true });
  // The picture is a page within the page, and the graphic is a frame within that one; a frame
  // that is still marked as waiting is passed over.
  const picture = page.frameLocator('iframe[title="Picture of output 1"]').frameLocator('iframe:not(.waiting)');
  await picture.getByText('Ada Exmaple').waitFor();
  await tally.getByText('ON AIR').waitFor();

  // Escape leaves the field and Enter goes back into it. What is typed then replaces the old name
  // instead of following it, as the command below proves.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Ada Example');
  // Corrections of a graphic on air are held back and counted by field: the name is the first, the
  // title the second. F4 then sends both, and a single command has to carry them, since one
  // listener hears one.
  await page.getByText('1 not sent').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.type('Keeper of maps');
  await page.getByText('2 not sent').waitFor();
  const corrected = nextCommand();
  await pressKey(page, 'F4');
  const { f0, f1 } = await corrected;
  assert.deepEqual([f0, f1], ['Ada Example', 'Keeper of maps']);
  await page.getByText('2 not sent').waitFor({ state: 'detached' });
  await picture.getByText('Ada Example').waitFor();

  const gone = nextCommand();
  await page.getByRole('button', { name: /^F2 Out/ }).hover();
  // The button stays down until the command has come, because a short click isn't enough for this
  // key. The command that takes a graphic out names the row, its template and the animation, and
  // no fields: `deepEqual` would fail on any more.
  await page.mouse.down();
  assert.deepEqual(await gone, { itemId, template: 'RU3/RU3.html', animation: 'animate-out' });
  await page.mouse.up();
  await tally.getByText('Clear').waitFor();

  // After loading again the page has nothing of its own left, so the corrected name must have been
  // stored with the row.
  await page.reload();
  await page.getByText('Ada Example').first().waitFor();
  await page.close();
});

test('a controller that comes later knows what is on air, and a restarted output shows it again', async () => {
  // Each page gets a context of its own, without storage in common, so what one knows of another's
  // doings can have come through the server alone.
  const open = async (path: string) => {
    const page = await (await browser.newContext()).newPage();
    await page.goto(server.url + path);
    return page;
  };
  const [first, shown] = [await open('/controller'), await open(`/1/${renderToken}`)];
  await pressKey(first, 'F1');
  await shown.frameLocator('iframe:not(.waiting)').getByText('Ada Example').waitFor();
  await first.close();

  // The controller that put the graphic on air is closed by now; this one was opened later and
  // still has to show it.
  const second = await open('/controller');
  const tally = second.getByLabel('Output 1', { exact: true });
  await tally.getByText('ON AIR').waitFor();
  // The output starts from an empty page, and nobody plays the graphic again.
  await shown.reload();
  await shown.frameLocator('iframe:not(.waiting)').getByText('Ada Example').waitFor();

  // Beside it a third one: a key of a remote control is obeyed by one of them.
  const third = await open('/controller');
  // Awaiting this command keeps it out of the list that is begun below.
  const out = nextCommand();
  await pressKey(third, 'F2');
  await out;
  await tally.getByText('Clear').waitFor();
  // Counts what the output hears from here on, with two controllers open. If both obeyed the
  // remote key, or the brief touch further down took the graphic out, there would be more than the
  // three commands that are expected at the end.
  const commands: unknown[] = [];
  output.on('update:render1', ({ animation }) => commands.push(animation));
  // The same key plays and takes out in turn: the first press leads to "ON AIR", the second to
  // "Clear".
  const pressRemote = () => fetch(`${server.url}/api/streamdeck/play?token=${renderToken}`);
  await untilAnswered(pressRemote);
  await tally.getByText('ON AIR').waitFor();
  await untilAnswered(pressRemote);
  await tally.getByText('Clear').waitFor();
  await pressKey(second, 'F1');
  await shown.frameLocator('iframe:not(.waiting)').getByText('Ada Example').waitFor();
  await tally.getByText('ON AIR').waitFor();

  // Two fingers touch a key, too briefly for each.
  const { x, y } = (await second.getByRole('button', { name: /^F2 Out/ }).boundingBox())!;
  // Two fingers at once need the browser's own protocol. Start and end are sent without waiting
  // between them, so that the touch is far shorter than a hold; the empty list of points at the
  // end lifts both fingers.
  const fingers = await second.context().newCDPSession(second);
  const touchPoints = [10, 30].map((away, id) => ({ id, x: x + away, y: y + 10 }));
  await Promise.all([
    fingers.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints }),
    fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] }),
  ]);

  // F12 is held until the output is clear, and released only then.
  await second.keyboard.down('F12');
  await tally.getByText('Clear').waitFor();
  await second.keyboard.up('F12');
  await shown.frameLocator('iframe:not(.waiting)').getByText('Ada Example').waitFor({ state: 'detached' });
  // In and out by the remote key, then in by F1. Neither the touch nor F12 has added an
  // "animate-in" or "animate-out" to the list.
  assert.deepEqual(commands, ['animate-in', 'animate-out', 'animate-in']);
  // Without a listener as its second argument `off` removes whatever listens for this event.
  output.off('update:render1');
  await Promise.all([second.close(), third.close(), shown.close()]);
});

test('a click on a key of the bottom row is not enough, and a timed graphic goes out by itself', async () => {
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const heard: unknown[] = [];
  // Settles at the first "animate-out", while the list goes on collecting what comes before and
  // after it.
  const gone = new Promise<void>((done) => {
    output.on('update:render1', ({ animation }) => {
      heard.push(animation);
      if (animation === 'animate-out') done();
    });
  });
  const length = lengthOn(page);
  // One second, so that the graphic ends within the test.
  await length.fill('0:01');
  await length.press('Enter');
  // Nothing may come of this click. If it played the graphic, the list would hold a second
  // "animate-in" and the pattern at the end wouldn't match.
  await page.getByRole('button', { name: /^F1 In/ }).click();
  await page.keyboard.press('Escape');
  await pressKey(page, 'F1');
  // Somebody sets the computer's clock back, and the graphic ends in time all the same.
  await page.evaluate('{ const { now } = Date; Date.now = () => now() - 7_200_000; }');
  // The clock was set back by 7,200,000 milliseconds, two hours. A length that was reckoned by
  // `Date.now` in the page would be over two hours late, and this would wait in vain.
  await gone;
  await page.getByText(/^Played/).waitFor();
  // An out that isn't heard in time is told again.
  assert.match(heard.join(), /^animate-in(,animate-out)+$/);
  await page.close();
});

test('every output of the studio gets the logo’s address, and those of a team the logo itself', async () => {
  const form = new FormData();
  // Eight white pixels are enough of a logo for the server to take.
  const logo = await sharp({ create: { width: 8, height: 8, channels: 4, background: '#fff' } }).png();
  form.append('logo', new File([new Uint8Array(await logo.toBuffer())], 'logo.png'));
  await fetch(`${server.url}/api/logos/upload`, { method: 'POST', body: form });
  const page = await browser.newPage();
  // Runs before the page's own scripts, so the controller finds the fake team when it starts. What
  // is sent to the team can then be read from `hosted` in the page.
  await page.addInitScript(FAKE_TEAM);
  await page.goto(`${server.url}/controller`);
  const team = page.getByRole('switch');
  // A click merely shows how the switch is used. It is then held with the mouse until it is on, so
  // the button may not be released before.
  await team.click();
  await team.getByText('Press and hold').waitFor();
  await page.mouse.down();
  await page.getByRole('switch', { checked: true }).waitFor();
  await page.mouse.up();
  await lengthOn(page).waitFor();
  const played = nextCommand();
  await pressKey(page, 'F1');
  const address = String((await played).standardLogoWhiteUrl);
  // The studio's outputs get an address on the server, and fetching it below proves that a picture
  // lies there.
  assert.match(address, /^\/Logos\/user_\d+\/logo_white\.png/);
  assert.equal((await fetch(server.url + address)).headers.get('content-type'), 'image/png');
  await page.waitForFunction('hosted.length > 0');
  // The first command for the team has the same name in it but no logo at all, neither an address
  // nor a picture: the pattern looks through the whole command for the word.
  const [told] = (await page.evaluate('hosted')) as Record<string, unknown>[];
  assert.equal(told!.f0, 'Ada Example');
  assert.doesNotMatch(JSON.stringify(told), /[Ll]ogo/);
  // A graphic that is played from elsewhere, with the logo's address in its command. What the team
  // gets for it has to hold the picture itself, as a data address.
  const bug = { itemId: 'bug', template: 'Bug/bug.html', standardLogoWhiteUrl: address };
  await postJson(`${server.url}/api/update`, { ...bug, animation: 'animate-in' });
  await page.waitForFunction(`hosted.some(({ standardLogoWhiteUrl: logo }) => logo?.startsWith('data:image/'))`);
  // Takes the bug out again, so that the next test finds the output clear of it.
  await postJson(`${server.url}/api/update`, { ...bug, animation: 'animate-out' });
  await page.close();
});

test('the camera that lies under the graphics is the chosen one in its list, wherever it is', async () => {
  const setting = `${server.url}/api/settings/render-background`;
  // The setting names a camera that the test never gives the browser, as if it stood at another
  // computer. The list has to show it as chosen all the same, by the label that was stored with
  // it.
  const camera = { mode: 'video-input', deviceId: 'c1', deviceLabel: 'Desk camera', renderTarget: '1' };
  await postJson(setting, { ...camera, scope: 'individual' });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'Background' }).click();
  // It is enough that the option is in the page; the entries of a closed list needn't be visible.
  await page.getByRole('option', { name: 'Desk camera', selected: true }).waitFor({ state: 'attached' });
  // Puts the background back to transparent for the tests that follow.
  await postJson(setting, { ...camera, mode: 'transparent', scope: 'individual' });
  await page.close();
});

test('whoever is removed from a team, or from the service, reads it soon, also when he plays nothing', async () => {
  // Two ways to be shut out: 403 for one who is no longer in the team, 401 for an account that is
  // refused altogether. The first is met by the stage timer's message, without any graphic; the
  // second by a broadcast, so that round has to play something.
  for (const [asked, statusCode] of [
    ['sendTeamStageTimerUpdate', 403],
    ['sendTeamBroadcastUpdate', 401],
  ] as const) {
    const page = await browser.newPage();
    await page.addInitScript(FAKE_TEAM);
    await page.goto(`${server.url}/controller`);
    await page.getByRole('switch', { name: 'Team broadcast off' }).press('Space');
    await page.getByRole('switch', { name: 'On air for Crew too' }).waitFor();
    // Changes the fake team's answer while the page is running, after the switch has been turned
    // on successfully.
    await page.evaluate(`answers.${asked} = { success: false, error: 'Refused', statusCode: ${statusCode} }`);
    const bug = { itemId: 'bug', template: 'Bug/bug.html' };
    if (statusCode === 401) await postJson(`${server.url}/api/update`, { ...bug, animation: 'animate-in' });
    // Nobody touches the switch: the refusal alone must turn it off.
    await page.getByRole('switch', { name: 'Team broadcast off' }).waitFor();
    await page.getByText('this account is no longer in that team').waitFor();
    // Also sent in the round that played nothing, so both end alike.
    await postJson(`${server.url}/api/update`, { ...bug, animation: 'animate-out' });
    await page.close();
  }
});

test('an output says how its ways out fare, and has a key for what can be mended', async () => {
  const page = await browser.newPage();
  // Stands in for the desktop around the page. Asking it for a name that begins with "on" gives a
  // function that keeps the listener under that name on `window`, so the test can call
  // `onNdiStatus(...)` as the desktop would. Any other name gives a function that notes in `asked`
  // that it was called and answers from `answers`, or with an empty object. `sound` changes output
  // 2 and leaves output 1 as it was; `speak` does so for one microphone.
  await page.addInitScript(`{
    const output = { connectedReceivers: 1, sentFps: 25, music: [], microphone: { inputs: [] }, lastError: null };
    const status = { available: true, outputs: { render1: output, render2: output } };
    window.sound = (of) => onNdiStatus({ available: true, outputs: { render1: output, render2: { ...output, ...of } } });
    window.speak = (microphone) => sound({ microphone: { inputs: [microphone] } });
    const answers = { getNdiStatus: status, listNdiSources: [] };
    window.asked = [];
    window.torvaDesktop = new Proxy({}, { get: (_, name) => name.startsWith('on')
      ? (hear) => { window[name] = hear; return () => {}; }
      : async () => { window.asked.push(name); return answers[name] ?? {}; } });
  }`);
  await page.goto(`${server.url}/controller`);
  const output = page.getByLabel('Output 2', { exact: true });
  await output.getByText('NDI on', { exact: true }).waitFor();
  // No graphic is on air here. An open microphone alone makes the output "ON AIR", muting it makes
  // it "Clear", and music that plays makes it "ON AIR" again.
  await page.evaluate(`speak({ name: 'Desk microphone', muted: false })`);
  await output.getByText('ON AIR').waitFor();
  await output.getByRole('button', { name: 'Desk microphone' }).waitFor();
  // Only a desk that hears of the air asks.
  await page.getByText('Ada Example').first().waitFor();
  await page.getByText('nothing is heard').waitFor({ state: 'detached' });
  const asked = page.waitForEvent('dialog');
  await page.mouse.click(1, 1); // the browser asks only who has used the page
  // Leaves the page from a timeout, so that `evaluate` has returned before the question about
  // leaving holds everything up.
  await page.evaluate(`setTimeout(() => { location.href = 'about:blank'; })`);
  // Dismissing the question stays on the page, which the rest of the test needs.
  await (await asked).dismiss();
  // The desktop's own way of telling that the window was kept open, by an event instead of a
  // question of the browser.
  await page.evaluate(`dispatchEvent(new Event('${WINDOW_HELD}'))`);
  await page.getByText('Closing this window ends the outputs').waitFor();
  await page.evaluate(`speak({ name: 'Desk microphone', muted: true })`);
  await output.getByText('Clear').waitFor();
  await page.evaluate(`sound({ music: [{ name: 'Low tide' }] })`);
  await output.getByText('ON AIR').waitFor();
  // Tells the page the state of the stream from output 2, as the desktop would.
  const stream = (state: string, message = '') =>
    page.evaluate(`onRtmpStatus(${JSON.stringify({ state, message, outputId: 'render2' })})`);
  await stream('live', 'Live');
  await output.getByText('streaming').waitFor();
  // The state is still "live", so the complaint has to be read from the message: the word
  // "streaming" alone would hide it.
  await stream('live', 'The server has taken nothing for 3 seconds.');
  await output.getByText('taken nothing').waitFor();
  await stream('error', 'The server refuses connections.');
  const broken = page.locator('.foot').getByText('refuses connections');
  await broken.waitFor();
  // A stream that is live again takes the old failure away by itself. The next failure is
  // dismissed by its key instead.
  await stream('live', 'Live');
  await broken.waitFor({ state: 'detached' });
  await stream('error', 'The server refuses connections.');
  await output.getByRole('button', { name: 'Dismiss' }).click();
  await stream('disconnected');
  // NDI as a whole is gone now, and the output offers a key to look for it again.
  await page.evaluate('onNdiStatus({ available: false, outputs: {} })');
  await output.getByRole('button', { name: 'Try again' }).click();
  // The keys have to reach the desktop: "Dismiss" asks for `disconnectRtmp`, "Try again" for
  // `refreshNdiSources`. Their order doesn't matter here.
  await page.waitForFunction(`['disconnectRtmp', 'refreshNdiSources'].every((name) => asked.includes(name))`);
  await page.close();
});

test('controller and outputs come back by themselves after the server was away', async () => {
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByText('Ada Example').first().waitFor();
  // Keeps Node running until the server has ended, as waiting for an event doesn't by itself hold
  // a process open.
  server.process.ref();
  // Listens before the signal is sent; a server that ended at once would otherwise not be heard.
  const exited = once(server.process, 'exit');
  server.process.kill('SIGTERM');
  await exited;
  await page.getByText('The server is away').waitFor();

  // The same folder brings back the rundown and the accounts, and the same port lets the open page
  // find the server where it was. The page isn't loaded again at any point.
  server = await startTestServer({ desktop: true, folder: server.folder, env: { PORT: new URL(server.url).port } });
  await page.getByText('The server is away').waitFor({ state: 'detached' });
  await page.getByText('nothing is heard').waitFor({ state: 'detached' });
  // The notices are gone, but that alone doesn't prove much: a graphic has to go in and out again
  // through the new connection.
  await keepOnAir(page);
  await pressKey(page, 'F1');
  const picture = page.frameLocator('iframe[title="Picture of output 1"]').frameLocator('iframe:not(.waiting)');
  await picture.getByText('Ada Example').waitFor();
  await pressKey(page, 'F2');
  await picture.getByText('Ada Example').waitFor({ state: 'detached' });
  await page.close();
});

test('on a small screen all fields of a scoreboard are in sight', async () => {
  const template = 'Scoreboard/scoreboard.html';
  await postJson(`${server.url}/api/playlist/import`, { playlist: [{ id: 1, template, f0: 'Halvik' }] });
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
  const last = await page.getByLabel('Word for a goal').boundingBox();
  const below = await page.getByText('Output', { exact: true }).last().boundingBox();
  // The lower edge of the last field must lie above the heading of the part below it, so no field
  // is hidden behind that or has to be scrolled to.
  assert.ok(last!.y + last!.height < below!.y);
  await page.close();
});

test('everything is reached by keys, and enlarged to 200 % the air and its keys stay in sight', async () => {
  // Something to delete, so that the list of rundowns has a line for the keys to reach.
  await postJson(`${server.url}/api/playlist/save`, { filename: 'Old', playlist: [] });
  // Half of 1366 by 768, which is what a page has for itself on such a screen at 200 %.
  const page = await browser.newPage({ viewport: { width: 683, height: 384 } });
  await page.goto(`${server.url}/controller`);
  await page.locator('.menu').focus();
  await page.keyboard.press('Enter');
  const old = page.locator('.files li', { hasText: 'Old' });
  await old.waitFor();
  // Two steps lead from the list's first stop to the key that deletes, and Enter asks for it. The
  // question takes over the focus, since the next Enter already confirms it.
  for (const key of ['Tab', 'Tab', 'Enter']) await page.keyboard.press(key);
  await old.getByRole('button', { name: 'Delete for good' }).waitFor();
  await page.keyboard.press('Enter');
  await old.waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Set up' }).focus();
  await page.keyboard.press('Enter');
  await page.locator('.setup.sheet').waitFor();
  // Six steps, and the focus must still be within the sheet after each: it may not wander to what
  // lies beneath.
  for (let stop = 0; stop < 6; stop++) {
    await page.keyboard.press('Tab');
    assert.ok(await page.evaluate(`document.activeElement.closest('.setup') !== null`));
  }
  await page.keyboard.press('Escape');
  // The slash goes to the search for templates, and Enter adds what was found and moves into its
  // first field.
  await page.keyboard.press('/');
  await page.keyboard.type('lower');
  await page.keyboard.press('Enter');
  await page.locator('.form :focus').waitFor();
  // Looks up what lies on top at a point five pixels inside the field, at half its height. If the
  // sticky parts of the small page covered the field, another element would be found there. The
  // value of the block is that of its last line.
  assert.ok(
    await page.evaluate(`{
      const { left, top, height } = document.activeElement.getBoundingClientRect();
      document.elementFromPoint(left + 5, top + height / 2) === document.activeElement;
    }`),
    'what was just added is typed into in sight',
  );
  // The tally and the keys under it have to lie within 683 by 384 without scrolling.
  for (const part of await page.locator('.tally, .deck button').all()) {
    const { x, y, width, height } = (await part.boundingBox())!;
    assert.ok(x >= 0 && y >= 0 && x + width <= 683 && y + height <= 384, await part.innerText());
  }
  await page.close();
});

test('on a phone rows keep their words, nothing stands past the edge, and a sheet closes without a keyboard', async () => {
  const template = 'RU3/RU3.html';
  await postJson(`${server.url}/api/playlist/import`, { playlist: [{ id: 1, template, f0: 'Halvik' }] });
  // A phone's browser and not just a narrow window: with `isMobile` a page that is too wide widens
  // `innerWidth`, which is what is checked below.
  const page = await browser.newPage({ viewport: { width: 360, height: 740 }, isMobile: true, hasTouch: true });
  await page.goto(`${server.url}/controller`);
  const words = page.locator('.row').getByText('Halvik', { exact: true });
  // Beside the other parts of a row its words must keep more than 100 pixels, of the 360 there
  // are.
  assert.ok((await words.boundingBox())!.width > 100);
  // Controls that stick out past either edge would be out of a finger's reach, so each one is
  // measured.
  for (const part of await page.locator('.tools button, .row .st, .deck button, .foot button, .setup').all()) {
    const { x, width } = (await part.boundingBox())!;
    assert.ok(x >= 0 && x + width <= 360, await part.innerText());
  }
  assert.equal(await page.evaluate('innerWidth'), 360, 'a phone makes a page that is too wide smaller');
  await page.locator('.menu').tap();
  await page.getByRole('button', { name: 'Close' }).tap();
  // The tap gets through only when nothing lies over the row, so this also proves that the sheet
  // is gone.
  await words.tap();
  await page.close();
});

test('a timeline goes on while its controller is loaded again', async () => {
  const common = { template: 'RU3/RU3.html', fields: 'f0,f1', bucketId: 'talk' };
  // The second one stays until a busy machine has loaded the controller.
  const playlist = [
    { ...common, id: 1, f0: 'First guest', startOffset: 0, duration: 1 },
    { ...common, id: 2, f0: 'Second guest', startOffset: 4, duration: 60 },
  ];
  // The first guest is on from second 0 to 1 and the second from second 4 to 64, so there is a gap
  // in which the page can be loaded again.
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByText('2 rows on one timeline').click();
  await pressKey(page, 'F1');
  const tally = page.getByLabel('Output 1', { exact: true });
  await tally.getByText('ON AIR').waitFor();
  await page.reload();
  // A row that is still to come is marked as `soon`. The second guest has to lose that mark
  // without a key being pressed after the reload.
  await tally.locator('li:not(.soon)').getByText('Second guest').waitFor();
  await postJson(`${server.url}/api/clear-all`, {});
  await page.close();
});

test('once a timeline was started, “Next” is the row behind it, also when it has run out', async () => {
  const common = { template: 'RU3/RU3.html', fields: 'f0', duration: 1 };
  const talk = { ...common, bucketId: 'talk' };
  // The timeline holds the first two rows, one second each and one behind the other; the host
  // stands outside it, after them.
  const playlist = [
    { ...talk, id: 1, f0: 'First guest', startOffset: 0 },
    { ...talk, id: 2, f0: 'Second guest', startOffset: 1 },
    { ...common, id: 3, f0: 'Host', duration: 0 },
  ];
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByText('2 rows on one timeline').click();
  await pressKey(page, 'F1');
  // Counting from zero, this waits for a second row that is done. Then the timeline itself has to
  // stop rolling, and the output be clear, before "Next" is looked at.
  await page.locator('.run .done').nth(1).waitFor();
  await page.locator('.run .rolling').waitFor({ state: 'detached' });
  await page.getByLabel('Output 1', { exact: true }).getByText('Clear').waitFor();
  // The key names row 3, the host, and output 1. Had the end of the timeline been forgotten, it
  // would point to a row of the timeline again.
  await page.getByRole('button', { name: 'F3 Next 3 Host on 1' }).waitFor();
  await pressKey(page, 'F3');
  await page.locator('.run .air').getByText('Host').waitFor();
  await postJson(`${server.url}/api/clear-all`, {});
  await page.close();
});

test('“Next” doesn’t mean a guest who was chosen to go out, nor does it in a window that is opened then', async () => {
  const common = { template: 'RU3/RU3.html', fields: 'f0', duration: 0 };
  const playlist = [
    { ...common, id: 1, f0: 'Bug', renderTarget: 2 },
    { ...common, id: 2, f0: 'Guest' },
    { ...common, id: 3, f0: 'Host' },
  ];
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  for (const name of ['Bug', 'Guest']) {
    await page.locator('.run .row', { hasText: name }).click();
    await pressKey(page, 'F1');
    await page.locator('.run .air').getByText(name).waitFor();
  }
  // The guest is chosen again and taken out, so he is still the chosen row when "Next" is asked
  // for; he must count as done all the same.
  await page.locator('.run .row', { hasText: 'Guest' }).click();
  await pressKey(page, 'F2');
  await page.locator('.run .done').getByText('Guest').waitFor();
  // Opened after the guest has gone, so it has seen none of it happen and must learn from the
  // server that he was on.
  const another = await browser.newPage();
  await another.goto(`${server.url}/controller`);
  for (const each of [page, another]) {
    await each.getByRole('button', { name: 'F3 Next 3 Host on 1' }).waitFor();
    await each.close();
  }
  await postJson(`${server.url}/api/clear-all`, {});
});

test('a graphic that is on air when its timeline begins has its whole length there', async () => {
  // Ten minutes long, so that he can't run out during the test.
  const guest = { id: 1, f0: 'Guest', template: 'RU3/RU3.html', fields: 'f0', bucketId: 'talk', duration: 600 };
  await postJson(`${server.url}/api/playlist/import`, { playlist: [guest] });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.locator('.run').getByText('Guest').click();
  // First he is played as a single row, and afterwards the whole timeline is started over him.
  await pressKey(page, 'F1');
  await page.locator('.run').getByText('ON AIR').waitFor();
  await page.getByText('1 row', { exact: true }).click();
  await pressKey(page, 'F1');
  // Asks the server until the graphic's command says from when its length is counted. Each of
  // `items` is a pair, and the entry is its second half. The text "ON AIR" would be no proof, as
  // it was there before the timeline began.
  await page.waitForFunction(async () => {
    const { items } = (await (await fetch('/api/show')).json()) as Show;
    return items[0]?.[1].command.holdFrom;
  });
  await postJson(`${server.url}/api/clear-all`, {});
  await page.close();
});

test('nothing that is done to the rows of a running timeline puts one on air', async () => {
  // Host and guest begin at once and stay, as they have no length; the last comes after ten
  // minutes. The placements lie 200 pixels apart, at 54, 254 and 454 from the top, so that the
  // three can be on air together.
  const playlist = ['Host', 'Guest', 'Last'].map((f0, at) => ({
    id: at + 1,
    f0,
    duration: at === 2 ? 600 : 0,
    template: 'RU3/RU3.html',
    fields: 'f0',
    placement: `96,${54 + 200 * at},top-left`,
    bucketId: 'talk',
    bucketName: 'Talk',
    startOffset: at === 2 ? 600 : 0,
  }));
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const line = (text: string) => page.locator('.run li').filter({ hasText: text });
  const onAir = (text: string) => line(text).getByText('ON AIR').waitFor();
  await line('Talk').click();
  await pressKey(page, 'F1');
  await onAir('Host');
  await onAir('Guest');
  await line('Last').click();
  // The row is set to a start that the running timeline has already passed. It is told so, and
  // doesn't come on air late.
  await page.getByLabel('Fields').getByLabel('Start').fill('0:00');
  await page.keyboard.press('Enter');
  await page.getByText('The timeline is past that start already').waitFor();
  await line('Host').click();
  // Copies a row that is on air. Its copy has the same start in the past and must stay off.
  await page.keyboard.press('Control+d');
  await line('Host').nth(1).waitFor();
  await line('Guest').click();
  // The guest is taken out, deleted and brought back. The row returns, but not to the air.
  await pressKey(page, 'F2');
  await line('Guest').getByText('ON AIR').waitFor({ state: 'detached' });
  await page.keyboard.press('Delete');
  await page.getByText('Guest deleted').waitFor();
  await page.keyboard.press('Control+z');
  await line('Guest').waitFor();
  // a colleague lets it come in a moment
  const { now, runs } = (await (await fetch(`${server.url}/api/show`)).json()) as Show;
  // Both times are the server's, so the clocks of two computers don't matter. If the timeline has
  // run for 7.3 seconds this gives 9, a start that is still 1.7 seconds ahead.
  const startOffset = Math.ceil((now - runs.talk!.startedAt) / 1000) + 1;
  await postJson(`${server.url}/api/playlist/update`, { id: 3, startOffset });
  await postJson(`${server.url}/api/playlist/uncouple`, { bucketId: 'none' });
  await onAir('Last');
  // The host and the last one. The host's copy and the guest who was brought back would make it
  // more.
  assert.equal(await page.locator('.run').getByText('ON AIR').count(), 2);
  await postJson(`${server.url}/api/clear-all`, {});
  await page.close();
});

test('a timeline that has nothing on air yet is ended only after a question', async () => {
  // Starts after ten minutes, so the timeline runs through the whole test with nothing on air.
  const later = { id: 1, f0: 'Guest', template: 'RU3/RU3.html', fields: 'f0', bucketId: 'talk', startOffset: 600 };
  await postJson(`${server.url}/api/playlist/import`, { playlist: [later] });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByText('1 row', { exact: true }).click();
  await pressKey(page, 'F1');
  await page.getByText('Hold: the timeline stops').waitFor();
  // Releasing the rows would end the timeline, so the key has to ask first. The question is left
  // unanswered, and the timeline goes on.
  await page.getByRole('button', { name: 'Release all rows' }).click();
  await page.getByRole('button', { name: 'End the timeline' }).waitFor();
  await page.getByRole('button', { name: 'New rundown' }).click();
  // The same holds for a new rundown: its key in the list turns into one that says what it ends,
  // and only pressing that one empties the rundown.
  await page.locator('.files').getByRole('button', { name: 'New rundown' }).click();
  await page.getByRole('button', { name: 'Ends the timeline, for everybody' }).click();
  await page.getByText('This rundown is empty').waitFor();
  await page.getByText('Hold: the timeline stops').waitFor({ state: 'detached' });
  await page.close();
});

test('what is typed after a graphic was added belongs to it, however late the server names it', async () => {
  const first = { id: 1, f0: 'First', template: 'Headline/Headline.html', fields: 'f0' };
  await postJson(`${server.url}/api/playlist/import`, { playlist: [first, { ...first, id: 2, f0: 'Second' }] });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.locator('.run .sel').getByText('First').waitFor();
  // `open` settles the promise `isOpen`. Each request to add a row waits for it, so the page has
  // to manage for a while without the numbers that the server gives.
  const { isOpen, open } = gate();
  await page.route('**/api/playlist/add', async (route) => {
    await isOpen;
    await route.continue();
  });
  // The line break is the Enter that adds the headline; what follows is typed into a row that the
  // server doesn't know yet. The third text is broken off in the middle of a word.
  for (const text of ['2 ferries', '1 more', 'half a w']) {
    await page.keyboard.press('/');
    await page.keyboard.type(`headline\n${text}`);
    if (text !== 'half a w') await page.keyboard.press('Enter');
  }
  // A row without a number can't be played, and the key says why.
  await page.getByRole('button', { name: /^F1 In The row is being added/ }).waitFor();
  open();
  await page.locator('.run .sel').getByText('half a w').waitFor();
  // The rest of the word comes after the answers and has to land in the same field, at its end.
  await page.keyboard.type('ord');
  await page.locator('.run .sel').getByText('half a word').waitFor();
  const lines = await page.locator('.run li .txt b').allInnerTexts();
  // Each new row stands behind the one that was chosen when it was added. So the three lie in the
  // order of typing between the first and the second, although their requests waited together.
  assert.deepEqual(lines, ['First', '2 ferries', '1 more', 'half a word', 'Second']);

  // Playwright asks the latest route first. This one breaks off two requests, and after those the
  // earlier route answers again, whose gate is open by now.
  await page.route('**/api/playlist/add', (route) => route.abort(), { times: 2 });
  for (const text of ['Nor this', 'Not']) {
    await page.keyboard.press('Enter');
    await page.keyboard.press('/');
    await page.keyboard.type(`headline\n${text}`);
    await page.locator('.form').getByText('It was not added').waitFor();
  }
  // A row that couldn't be added can still be written in, and these letters must be part of it
  // when it is added after all.
  await page.keyboard.type(' lost');
  const again = page.getByRole('button', { name: 'Add it again' });
  // The last failure is on view first, the earlier one after it; each comes back with its whole
  // text.
  for (const text of ['Not lost', 'Nor this']) {
    await again.click();
    await page.locator('.run .sel').getByText(text).waitFor();
  }
  await again.waitFor({ state: 'detached' });
  await page.close();
});

test('a field keeps what is typed into it, and gives the keys back with Enter or a click', async () => {
  const guests = [1, 2, 3].map((id) => ({
    id,
    duration: 0,
    template: 'RU3/RU3.html',
    fields: 'f0,f1',
    f0: `Guest ${id}`,
  }));
  await postJson(`${server.url}/api/playlist/import`, { playlist: guests });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByText('Guest 1').first().waitFor();
  const selected = page.locator('.run [aria-current] .no');
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // On the desk a digit chooses the row of that number. In a field the same key must write the
  // digit.
  await press('1');
  await page.getByRole('tab', { name: 'Prompter' }).click();
  const script = page.getByLabel('Read at row 1');
  await script.click();
  await page.keyboard.type('2');
  await page.locator('.picture').getByText('2').waitFor({ state: 'attached' });
  // Corrects the 2 into a 3 within the script. The keys for erasing and choosing rows are the same
  // ones, and neither may reach the desk here.
  await press('Backspace', '3');
  // A key of a remote control selects another row meanwhile.
  await untilAnswered(() => fetch(`${server.url}/api/streamdeck/next?token=${renderToken}`));
  await page.locator('.run [aria-current]').getByText('Guest 2').first().waitFor();
  // The script was opened at row 1, and row 2 has been chosen since. The words must still go to
  // the field in which the writer is, so it reads "3 guests".
  await page.keyboard.type(' guests');
  assert.equal(await script.inputValue(), '3 guests');

  // Once Escape has left the field, digits choose rows again. Backspace out there must not delete
  // one, which the count of three at the end confirms.
  await press('Escape', 'Backspace', '1');
  assert.equal(await selected.innerText(), '1');
  // Enter gives up the field for the length, so the 2 after it chooses a row and doesn't make the
  // length 52.
  await lengthOn(page).fill('5');
  await press('Enter', '2');
  assert.equal(await selected.innerText(), '2');
  await page.getByRole('tab', { name: 'Timer' }).click();
  await page.getByLabel('Message to the stage').fill('Wrap up');
  // A click gives the keys back as well: the 3 that follows isn't written into the message.
  await page.getByRole('button', { name: 'Show' }).click();
  await press('3');
  assert.equal(await selected.innerText(), '3');
  assert.equal(await page.locator('.run .row').count(), 3);
  await page.close();
});

test('Enter chooses among the words of an input method, and does nothing else meanwhile', async () => {
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const find = page.getByLabel('Find a template');
  await find.focus();
  // The keyboard of Playwright types finished letters; words that are still being composed can be
  // sent only through the browser's own protocol.
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send('Input.imeSetComposition', { text: 'bug', selectionStart: 3, selectionEnd: 3 });
  await page.getByRole('button', { name: 'Bug', exact: true }).first().waitFor();
  // During composition this Enter belongs to the input method. The search must keep its word, and
  // no bug is added.
  await page.keyboard.press('Enter');
  assert.equal(await find.inputValue(), 'bug');
  // Finishes the composition. From here Enter is the desk's again: it adds the graphic, and the
  // emptied search shows that.
  await keyboard.send('Input.insertText', { text: 'bug' });
  await page.keyboard.press('Enter');
  await page.waitForFunction('document.querySelector("[data-find]").value === ""');
  await page.close();
});

test('of two graphics that are added at once the last one is typed into and played', async () => {
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const lines = page.locator('.run .row');
  await lines.first().click();
  const before = await lines.count();
  await page.getByRole('button', { name: 'Lower third', exact: true }).dblclick();
  // Counting from zero, the second new row has the number `before + 1`, so this waits until both
  // have come.
  await lines.nth(before + 1).waitFor();
  // The chosen row was the first, and the new ones follow it as second and third. The third is the
  // one that was added last.
  await page.locator('.run li:nth-child(3)[aria-current]').waitFor();
  await page.getByLabel('Name', { exact: true }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Cora Example');
  await keepOnAir(page);
  await page.keyboard.press('Enter'); // back into the name
  await pressKey(page, 'F1');
  const tally = page.getByLabel('Output 1', { exact: true });
  await tally.getByText('Cora Example').waitFor();
  await pressKey(page, 'F2');
  await tally.getByText('Clear').waitFor();
  await page.close();
});

test('an operator who is invited to a team answers in the controller, and clears what was written there', async () => {
  const chief = await registerAccount(server.url, 'chief@example.com');
  // Makes a team of the chief's and invites the operator by mail address; it can be called while
  // the page is open.
  const invite = async (name: string) => {
    const [, { team }] = await ask(server.url, 'POST /api/teams', chief.headers, { name });
    await ask(server.url, `POST /api/teams/${team.id}/members/invite`, chief.headers, { email: operator.email });
  };
  await invite('Harbour News');
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'People' }).click();
  const line = (name: string) => page.getByRole('listitem').filter({ hasText: name });
  await line('Harbour News').getByText('chief invites you to this team').waitFor();
  // The second invitation comes while the list is in view, and has to appear without opening it
  // again.
  await invite('Night Desk');
  await line('Harbour News').getByRole('button', { name: 'Accept' }).click();
  await line('Harbour News').getByText('Team', { exact: true }).waitFor();
  await line('Night Desk').getByRole('button', { name: 'Decline' }).click();
  await line('Night Desk').waitFor({ state: 'detached' });

  await line('Harbour News').getByRole('button').click();
  const message = page.getByLabel('Message to Harbour News');
  // Holds the message on its way to the server until `arrive` is called.
  const { isOpen: mayArrive, open: arrive } = gate();
  await page.route(/\/message\/team$/, async (route) => {
    await mayArrive;
    await route.continue();
  });
  await message.fill('Cleared for everybody');
  await page.keyboard.press('Enter');
  // Written while the first message is still on its way. When that one is confirmed, the field may
  // not be emptied, as the text in it is already another.
  await message.fill('The next one');
  arrive();
  await line('Cleared for everybody').waitFor();
  assert.equal(await message.inputValue(), 'The next one');
  // Clearing touches what others see too, so it takes a second key that says so.
  await page.getByRole('button', { name: 'Clear', exact: true }).click();
  await page.getByRole('button', { name: 'Clear for everybody' }).click();
  await line('Cleared for everybody').waitFor({ state: 'detached' });
  await page.close();
});

test('brand colours that are added before the others have been read leave those there', async () => {
  const address = `${server.url}/api/settings/brand-colours`;
  await postJson(address, { colours: ['#111111'] });
  const page = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  // Makes reading and storing the colours slow, so both new ones are entered before the stored one
  // is known. The service would hold only the new ones if the page sent its list as it was.
  await slowLine(page, address);
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'Colours' }).click();
  for (const colour of ['#222222', '#333333']) {
    await page.getByLabel('New brand colour').fill(colour);
    await page.locator('.brand').getByRole('button', { name: 'Add' }).click();
  }
  await page.getByTitle('Remove #333333').waitFor();
  // Asks the server itself, since the page would also show colours that were never stored. The old
  // one stands first, the new ones in the order in which they were added.
  const { colours } = (await (await fetch(address)).json()) as { colours: string[] };
  assert.deepEqual(colours, ['#111111', '#222222', '#333333']);
  await page.context().close();
});

test('whoever changes one colour while the stored ones are read again keeps the others', async () => {
  const address = `${server.url}/api/settings/colors`;
  const page = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'Colours' }).click();
  await page.getByRole('button', { name: 'Signal' }).first().click();
  await slowLine(page, address);
  const use = page.getByRole('button', { name: 'Use for all graphics' });
  // The page reads the colours again after storing them. The test waits for that request to begin
  // and changes a colour while the answer is still on its way.
  const read = page.waitForRequest((request) => request.method() === 'GET' && request.url() === address);
  await use.click();
  await read;
  // The answer that comes after this holds the old key colour. It may not overwrite the new one.
  await page.getByLabel('Key', { exact: true }).first().fill('#abcdef');
  await page.getByText('Graphics use these colours now').waitFor();
  await use.click();
  // The key is disabled again when there is nothing left to store, so the server can be asked now.
  await page.locator('.go:disabled', { hasText: 'Use for all graphics' }).waitFor();
  const { colors } = (await (await fetch(address)).json()) as { colors: object };
  // The whole scheme as it was chosen, with one colour replaced. A page that sent just the change,
  // or took back the old answer, would differ here.
  assert.deepEqual(colors, { ...colourSchemes.Signal, primary: '#abcdef' });
  // Turns the colours off again, so that later graphics have their own.
  await postJson(address, { enabled: false });
  await page.context().close();
});

test('templates that are dragged one after the other on a slow line all stay where they were put', async () => {
  const page = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  await page.goto(`${server.url}/controller`);
  const thumb = (place: number) => page.locator('.thumbs button').nth(place);
  const names = () => page.locator('.thumbs small').allTextContents();
  await thumb(2).waitFor();
  const [first, second, third] = await names();
  // Makes the list and its stored order slow to read, so that the second drag starts while an
  // older order may still be on its way.
  await slowLine(page, /api\/(templates|settings\/template_order)$/);
  for (const place of [1, 2]) {
    // Waits for the order to be stored, not for the list to be read again; the listener is set
    // before the drag so that a quick answer isn't missed.
    const stored = page.waitForResponse('**/api/templates/order');
    await thumb(place).dragTo(thumb(0));
    await stored;
  }
  await page.reload();
  await thumb(2).waitFor();
  // Dragging the second to the front gives second, first, third. Dragging what is then in third
  // place gives third, second, first. An older order that came late would undo one of the two
  // steps.
  assert.deepEqual((await names()).slice(0, 3), [third, second, first]);
  // An empty list takes the order back for the tests that follow.
  await postJson(`${server.url}/api/templates/order`, { order: [] });
  await page.context().close();
});

test('a template that a colleague sent takes the place of an own one only when that is asked for', async () => {
  // A whole graphic as a zip. The two packages differ in the name within, while both go by the
  // name "ticker", and that is where they collide.
  const packageOf = (name: string) =>
    rawZip(Object.entries(graphicFiles({ name })).map(([file, data]) => ({ name: file, data })));
  const post = async (path: string, body: object) =>
    (await ask(server.url, `POST /api/${path}`, operator.headers, body))[1];
  const { team } = await post('teams', { name: 'Colleagues' });
  const own = new FormData();
  own.append('template', new File([new Uint8Array(packageOf('My own'))], 'ticker.zip'));
  await fetch(`${server.url}/api/templates/upload`, { method: 'POST', headers: operator.headers, body: own });
  const sent = { name: 'ticker', packageBase64: packageOf('Theirs').toString('base64'), teamId: team.id };
  const { shareId } = await post('templates/share-package', sent);
  // The message carries the number of the package, by which the colleague's page finds it.
  await post('message/team', { teamId: team.id, text: 'ticker', type: 'template', metadata: { shareId } });

  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'People' }).click();
  await page.getByRole('listitem').filter({ hasText: 'Colleagues' }).getByRole('button').click();
  await page.getByRole('button', { name: 'Add to the template browser' }).click();
  await page.getByText('A template named "ticker" already exists.').waitFor();
  // Asked while the question is still open: the operator's own template has to be there untouched.
  const [, kept] = await ask(server.url, 'GET /api/templates', operator.headers);
  assert.ok(kept.some(({ name }: { name: string }) => name === 'My own'));
  await page.getByRole('button', { name: 'Replace it' }).click();
  await page.getByText('Theirs is in the template browser').waitFor();
  await page.close();
});

test('the fields show what a data source filled in as it goes on air, and go back to what is there', async () => {
  // One field of each kind that shows its value differently: a switch, a choice of two numbers and
  // a number to type.
  const properties = {
    isLive: { type: 'boolean' },
    lap: { type: 'integer', enum: [1, 2] },
    shirt: { type: 'integer' },
  };
  const files = graphicFiles({ name: 'Race', schema: { type: 'object', properties } });
  const entries = Object.entries(files).map(([name, data]) => ({ name, data }));
  const form = new FormData();
  form.append('template', new File([new Uint8Array(rawZip(entries))], 'race.zip'));
  await fetch(`${server.url}/api/templates/upload`, { method: 'POST', headers: operator.headers, body: form });
  const [, templates] = await ask(server.url, 'GET /api/templates', operator.headers);
  // The server decides under which path the template is kept, so it is looked up by its name.
  const { filename: template } = templates.find(({ name }: { name: string }) => name === 'Race');
  // The values are text here, though the fields are a boolean and a number. The buttons "On" and
  // "2" have to be pressed all the same.
  const playlist = [{ id: 1, template, isLive: 'true', lap: '2', duration: 0 }];
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  // Requests that a service worker makes would pass by `page.route`, and the data source below
  // would never be asked.
  const page = await browser.newPage({ serviceWorkers: 'block' });
  await page.goto(`${server.url}/controller`);
  await page.locator('.run .row').click();
  const fields = page.getByLabel('Fields');
  for (const name of ['On', '2'])
    await fields.locator('.fields').getByRole('button', { name, pressed: true }).waitFor();
  await pressKey(page, 'F1');
  await page.locator('.run .air').waitFor();
  // The number was empty when the graphic went on air, so the field says "nothing" beside the new
  // value. Undo brings the field back to that, and the notice goes.
  await fields.getByLabel('shirt').fill('7');
  await fields.getByText('On air: nothing').waitFor();
  await fields.getByRole('button', { name: 'Undo' }).click();
  await fields.getByText('On air: nothing').waitFor({ state: 'detached' });
  await fields.getByRole('button', { name: 'Off' }).click();
  await fields.getByText('On air: On').waitFor();

  // The value is written in character references, one decimal and one hexadecimal: 49 is the digit
  // 1, and hexadecimal 32 is the digit 2. The page has to offer it as 12.
  const feed = { ok: true, status: 200, contentType: 'text/xml', pairs: { back: '&#49;&#x32;' } };
  const refused = { ...feed, ok: false, status: 401, pairs: {} };
  const answers = {
    'api-sources': { sources: [{ id: 1, name: 'Feed', config: null }] },
    'api-sources/1/data': refused,
  };
  // The answer is looked up when the request comes, so exchanging it in `answers` below is enough
  // to let the next try succeed.
  for (const path of Object.keys(answers) as (keyof typeof answers)[])
    await page.route(`**/api/${path}`, (route) => route.fulfill({ json: answers[path] }));
  await fields.getByRole('button', { name: 'Data' }).click();
  await page.getByText('Feed gave no values: it answered 401').waitFor();
  answers['api-sources/1/data'] = feed;
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByLabel('Fill from data').getByLabel('shirt').selectOption('back: 12');
  await page.getByRole('button', { name: 'Fill Race' }).click();
  // The switch and the choice are buttons, so the first input among the fields is the number.
  await page.waitForFunction(`document.querySelector('.fields input')?.value === '12'`);
  await postJson(`${server.url}/api/clear-all`, {});
  await page.close();
});

test('a data source goes at the second press, and comes back from what stands in its fields', async () => {
  await postJson(`${server.url}/api/api-sources`, { name: 'Tides', url: 'https://tides.example/' });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
  await press('Set up');
  await press('Data sources');
  await press(/^Tides/);
  const source = page.getByRole('listitem').filter({ hasText: 'Tides' });
  // The first press only brings up the key that deletes for good. The fields of the source stay
  // open behind it.
  await source.getByRole('button', { name: 'Delete' }).click();
  await press('Delete for good');
  await source.waitFor({ state: 'detached' });
  // Nothing is typed in between: the name and the address still stand in the fields, and adding
  // them makes the source anew.
  await press('Add');
  await source.waitFor();
  await page.close();
});

test('a held key deletes no bucket, and certainly not one after the other', async () => {
  for (const name of ['Tides', 'Boats']) await postJson(`${server.url}/api/buckets`, { name });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up', exact: true }).click();
  const key = (name: string) => page.getByRole('region', { name: 'Set up' }).getByRole('button', { name, exact: true });
  await key('Buckets').click();
  await key('Tides').click();
  await key('Delete').focus();
  // Further presses without a release count as repeats of a held key. The first one turns "Delete"
  // into "Delete for good" at the same place, and the repeats would confirm it if they were taken
  // for presses.
  for (const _moment of ['pressed', 'held', 'still held']) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // After the release a new press does delete. The other bucket has to remain, although it may
  // have moved up to where the first one was.
  await key('Delete for good').press('Enter');
  await key('Tides').waitFor({ state: 'detached' });
  await key('Boats').waitFor();
  await page.close();
});

test('a row on air is not deleted, and the desk says so as long as it is true', async () => {
  const playlist = [{ id: 1, template: 'RU3/RU3.html', fields: 'f0', f0: 'Ada', duration: 0 }];
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.locator('.run li').getByText('Ada').click();
  await pressKey(page, 'F1');
  await page.locator('.run .air').waitFor();
  await page.keyboard.press('Delete');
  const refusal = page.getByText('Ada is on air: take it out first');
  await refusal.waitFor();
  // by a colleague
  await postJson(`${server.url}/api/clear-all`, {});
  // The notice isn't waited out or closed by hand: it goes because the row is no longer on air,
  // and then the same key deletes it.
  await refusal.waitFor({ state: 'detached' });
  await page.keyboard.press('Delete');
  await page.getByText('This rundown is empty').waitFor();
  await page.close();
});

test('what keys did to the rundown is taken back step by step', async () => {
  const playlist = ['One', 'Two', 'Three'].map((f0, at) => ({
    id: at + 1,
    template: 'RU3/RU3.html',
    fields: 'f0',
    f0,
  }));
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const lines = page.locator('.run li');
  // Compares the rundown line by line, top to bottom, with the texts joined by commas. A line
  // without a text of its own is the head of a group and reads "group".
  const stands = (...texts: string[]) =>
    page.waitForFunction(
      `[...document.querySelectorAll('.run li')].map((line) => line.querySelector('.txt')?.textContent ?? 'group').join()
        === '${texts}'`,
    );
  await lines.getByText('One').click();
  await page.keyboard.press('Alt+ArrowDown');
  await stands('Two', 'One', 'Three');
  await page.keyboard.press('Control+d');
  await stands('Two', 'One', 'One', 'Three');
  // The chosen row by its place in the rundown, counted from 1 with the heads of groups.
  const selected = (line: number) => page.locator(`.run li:nth-child(${line})[aria-current]`).waitFor();
  await selected(3);
  // Adds the row below to the choice, so that the copy and "Three" are put into one group, whose
  // head stands before them.
  await page.keyboard.press('Shift+ArrowDown');
  await page.keyboard.press('Control+g');
  await stands('Two', 'One', 'group', 'One', 'Three');
  await page.keyboard.press('Control+z');
  await stands('Two', 'One', 'One', 'Three');
  await selected(3);
  await page.keyboard.press('Control+z');
  await stands('Two', 'One', 'Three');
  // what a colleague has moved since stays there
  await postJson(`${server.url}/api/playlist/reorder`, { order: [3, 2, 1] });
  await stands('Three', 'Two', 'One');
  // The move of "One" is taken back to the top, where it came from. The order that the colleague
  // gave the other two, "Three" before "Two", stays.
  await page.keyboard.press('Control+z');
  await stands('One', 'Three', 'Two');
  await postJson(`${server.url}/api/playlist/reorder`, { order: [1, 2, 3] });
  await stands('One', 'Two', 'Three');

  // several rows are copied together
  await lines.getByText('One').click();
  // Two rows are chosen and copied at once. The copies follow the pair as a pair, and a single
  // step back removes both.
  await page.keyboard.press('Shift+ArrowDown');
  await page.keyboard.press('Control+d');
  await stands('One', 'Two', 'One', 'Two', 'Three');
  await selected(3);
  await page.keyboard.press('Control+z');
  await stands('One', 'Two', 'Three');

  // so is what was typed, but for a colleague's words
  await lines.getByText('One').click();
  await page.keyboard.press('Alt+ArrowDown');
  await stands('Two', 'One', 'Three');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Mine');
  await page.keyboard.press('Escape');
  await lines.getByText('Three').click();
  await page.keyboard.press('Enter');
  await page.keyboard.type('Wrong row');
  await page.keyboard.press('Escape');
  await stands('Two', 'Mine', 'Wrong row');
  // The response to the request that ends with "uncouple" tells that the step back is stored.
  // Without waiting for it below, the colleague's change could come before it.
  const stored = page.waitForResponse(/uncouple$/);
  await page.keyboard.press('Control+z');
  await stands('Two', 'Mine', 'Three');
  await page.getByText('Row 3: “Wrong row” was taken back').waitFor();
  await stored;
  // The colleague writes over "Mine". The next step back therefore leaves that text alone and
  // takes back the move before it, so "One" goes to the top with the colleague's word in it.
  await postJson(`${server.url}/api/playlist/update`, { id: 1, f0: 'One' });
  await postJson(`${server.url}/api/playlist/uncouple`, { bucketId: 'none' });
  await stands('Two', 'One', 'Three');
  await page.keyboard.press('Control+z');
  await stands('One', 'Two', 'Three');

  // a step that takes long to come back leaves alone what is written meanwhile
  await lines.getByText('One').click();
  await page.keyboard.press('Alt+ArrowDown');
  await stands('Two', 'One', 'Three');
  await page.keyboard.press('Delete');
  await stands('Two', 'Three');
  // Two steps are taken back at once, the deletion and the move, but the first hangs at the gate.
  const { isOpen: mayComeBack, open: bringBack } = gate();
  await page.route('**/playlist/add', (route) => mayComeBack.then(() => route.continue()));
  const asked = page.waitForRequest('**/playlist/add');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  await asked;
  // While the deleted row is still on its way back, another row is rewritten. The steps that
  // finish later must restore the order around it without touching its text.
  await lines.getByText('Three').click();
  await page.keyboard.press('Enter');
  await page.keyboard.type('Third');
  await page.keyboard.press('Escape');
  bringBack();
  await stands('One', 'Two', 'Third');
  // What was written meanwhile is now the latest step, and is taken back like any other.
  await page.keyboard.press('Control+z');
  await stands('One', 'Two', 'Three');

  // who has chosen another row before the server answers keeps it
  await page.route('**/playlist/duplicate', async (request) => {
    // The server has made the copy, and the page already shows it, but the answer to the request
    // is kept back until another row has been clicked.
    const response = await request.fetch();
    await stands('One', 'One', 'Two', 'Three');
    await lines.getByText('Three').click();
    await request.fulfill({ response });
  });
  await lines.getByText('One').click();
  await page.keyboard.press('Control+d');
  // "Three" stands in fourth place behind the copy and is still chosen after the answer. When the
  // copy is taken back it moves up to third, and the choice goes with it.
  await selected(4);
  await page.keyboard.press('Control+z');
  await stands('One', 'Two', 'Three');
  await selected(3);
  await page.close();
});
