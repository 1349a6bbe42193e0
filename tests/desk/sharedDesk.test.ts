/*
 * Drives one desk server from several places at once, with browser pages, a bare event channel and
 * outside HTTP calls, and checks that what is done in one place reaches the others and that
 * nothing typed, pressed or booked is lost. The tests run one after the other against the same
 * server, so the open rundown, the saved files and the graphics on air carry over from test to
 * test. Most tests therefore begin by importing a rundown of their own and clear the air where
 * they left something on it. Races are staged rather than hoped for: a request or a channel
 * message is held back, the competing action is carried out, and only then is the held one let go.
 * What the pages show is awaited through their key labels and rows, and what is on air is read
 * back from the server.
 */
import '../support/atNoon.ts';
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Page, Route, WebSocketRoute } from 'playwright-core';
import { colourSchemes } from '../../app/shared/graphicColours.ts';
import type { CopySettings } from '../../app/shared/mediaCopies.ts';
import type { Show } from '../../app/shared/show.ts';
import { connectPage } from '../support/accounts.ts';
import { pressKey } from '../support/atController.ts';
import { gate } from '../support/gate.ts';
import { answered, files, openSharedDesk, row, title } from '../support/sharedDesk.ts';
import { ON_SLOW_LINE, slowLine } from '../support/slowLine.ts';
import { untilAnswered } from '../support/untilAnswered.ts';

const { server, operator, browser, open, get, post, book, savedRundowns, settled, close } = await openSharedDesk();
after(close);

test('a booking opens as a rundown of its own, and again with what was edited since', async () => {
  const [controller, scheduler] = [await open('/controller'), await open('/scheduler.html')];
  const graphic = { id: 1, template: 'RU3/RU3.html', fields: 'f0,f1' };
  await book('18:00', [{ ...graphic, f0: 'Early' }]);
  await book('20:00', [{ ...graphic, f0: 'Late' }]);
  // The controller writes the time with a dot, so '18:00' is awaited as '18.00'. Without this
  // wait, the clicks and keys that follow could still land in the rundown that was open before.
  const openBooking = async (time: string, key: string) => {
    await scheduler.locator('.booking', { hasText: time }).click();
    await scheduler.getByRole('button', { name: key }).click();
    await title(controller).getByText(time.replace(':', '.')).waitFor();
  };
  await openBooking('18:00', 'Open in controller');
  await row(controller, 'Early').click();
  await controller.keyboard.press('Enter');
  // Nothing waits here for the word to be stored. The next booking is opened right behind it, so
  // the edit also has to survive the change of rundown.
  await controller.keyboard.type('Edited');
  await openBooking('20:00', 'Open in controller');
  await row(controller, 'Late').waitFor();
  await openBooking('18:00', 'Open as edited');
  await row(controller, 'Edited').waitFor();
  await openBooking('18:00', 'Open as booked');
  await row(controller, 'Early').waitFor();
  const titles = (await savedRundowns()).map((rundown) => rundown.title);
  // Opening 18:00 and 20:00 makes two rundowns, "Open as edited" goes back to the first of them,
  // and "Open as booked" makes another: 2 + 0 + 1 = 3.
  assert.equal(titles.filter((each) => each.startsWith('News ')).length, 3);
  await Promise.all([controller.context().close(), scheduler.context().close()]);
});

/** Calls the controllers as a Stream Deck does, or another system. */
const outside = (path: string, body?: object) =>
  untilAnswered(() => {
    // The token travels in the address, so it is there with or without a body. `post` takes the
    // path alone, whereas the plain fetch needs the server's address and `/api/` in front.
    const address = `${path}?token=${operator.render_token}`;
    return body ? post(address, body) : fetch(`${server.url}/api/${address}`);
  });

async function load(rundown: string): Promise<void> {
  const { playlists } = (await (await outside('torvaconnect/playlists')).json()) as {
    playlists: { id: number; name: string }[];
  };
  // Callers load by id, but the tests know only the name, hence the lookup. A name that is not
  // listed makes the destructuring throw, which fails the test at this point.
  const { id: playlistId } = playlists.find(({ name }) => name === rundown)!;
  assert.equal((await outside('torvaconnect/load-playlist', { playlistId })).status, 200);
}

/** To be asked before a controller is loaded. Tells how long ago it was used, once it can be called from outside. */
async function canBeCalled(page: Page): Promise<number | null> {
  // Playwright does not repeat past events. A page that has opened its channel already would leave
  // this waiting until the timeout.
  const channel = await page.waitForEvent('websocket');
  const { payload } = await channel.waitForEvent('framesent', ({ payload }) => payload.includes('remote:used'));
  // A Socket.IO event travels as two digits and a JSON array. From `42["remote:used",1500]` the
  // slice leaves `["remote:used",1500]`, and index 1 gives 1500.
  return JSON.parse(String(payload).slice(2))[1];
}

test('callers from outside mean the controller that was used last, and the rundown that is open by then', async () => {
  const graphic = (id: number, f0: string) => ({ id, f0, template: 'RU3/RU3.html', fields: 'f0', duration: 0 });
  await post('playlist/save', { filename: 'Later', playlist: [graphic(7, 'Four'), graphic(8, 'Five')] });
  await post('playlist/import', { playlist: [graphic(1, 'One'), graphic(2, 'Two'), graphic(3, 'Three')] });
  const openReady = async () => {
    const isReady: Promise<unknown>[] = [];
    // The promise is put into an array and not returned, since returning it would hold up whoever
    // awaits this preparation, while the awaited frame can come only after the page has loaded.
    const page = await open('/controller', async (page) => isReady.push(canBeCalled(page)));
    await Promise.all(isReady);
    return page;
  };
  const onAir = async () => (await get<{ order: string[] }>('show')).order;
  const used = await openReady();
  await row(used, 'Three').click();
  const untouched = await openReady();
  assert.equal((await outside('streamdeck/play')).status, 200);
  // The second controller was opened later but nobody touched it. The click on 'Three' in the
  // first one decides, so a play without any id takes row 3.
  assert.deepEqual(await onAir(), ['3']);

  await load('Later');
  assert.equal((await outside('torvaconnect/play', { itemId: 8 })).status, 200);
  assert.deepEqual(await onAir(), ['8']);
  assert.equal((await outside('streamdeck/play')).status, 200);
  // The play before named row 8, this one names none and takes row 7 of the same rundown. Only one
  // id is left in the order, so 8 has made room.
  assert.deepEqual(await onAir(), ['7']);
  // Row 3 belongs to the rundown that was open before 'Later'. The call is refused with a conflict
  // instead of playing a row that is no longer in front of the operator.
  assert.equal((await outside('torvaconnect/play', { itemId: 3 })).status, 409);

  // The order in the array matters: `canBeCalled` starts to listen before the reload is asked for,
  // otherwise the new channel could open unnoticed.
  const [idleMs] = await Promise.all([canBeCalled(used), used.reload()]);
  assert.ok(idleMs, 'a tab remembers over a reload when it was used');
  await used.context().close();
  // With the used controller closed, the untouched one is the only page left to answer, and it has
  // to follow the rundown that was loaded meanwhile.
  assert.equal((await outside('torvaconnect/play', { itemId: 8 })).status, 200);
  assert.deepEqual(await onAir(), ['8']);
  await post('clear-all', {});
  await untouched.context().close();
});

test('controllers know a row as it was changed from outside before they hear of its graphic on air', async () => {
  const controller = await connectPage(server.url, { token: operator.token });
  await controller.emitWithAck('show:join');
  const next = (event: string) => new Promise((heard) => controller.once(event, heard));
  await post('playlist/import', { playlist: [{ id: 1, template: 'RU3/RU3.html', fields: 'f0', f0: 'Ada' }] });
  const graphic = { itemId: 1, template: 'RU3/RU3.html', animation: 'animate-in', f0: 'Ada' };
  // The listener is set up before the request goes out. Awaiting the post first could let the
  // event pass while nobody listens.
  await Promise.all([next('show'), post('update', graphic)]);
  const heard: string[] = [];
  // These listeners start only after the first 'show' has been heard, so the graphic's way on air
  // is not in the list, just the two changes below.
  for (const event of ['playlist:update', 'show']) controller.on(event, () => heard.push(event));
  // Registered after the listeners that fill `heard`, so by the time this promise resolves the
  // same 'show' is already in the list.
  const changed = next('show');
  await post('playlist/update', { id: 1, f0: 'Bea' });
  await post('update', { itemId: 1, f0: 'Bea' });
  await changed;
  // The comparison checks the order and the number at once: a second 'show', or one that overtakes
  // the row's update, fails it. A controller that heard the show first would compare the new
  // graphic with its old row.
  assert.deepEqual(heard, ['playlist:update', 'show']);
  await post('clear-all', {});
  controller.close();
});

test('an outside control opens a saved rundown as what it is: with its colours, and followed by its file', async () => {
  const controller = await open('/controller');
  const playlist = [{ id: 2, template: 'RU3/RU3.html', fields: 'f0,f1', f0: 'Outside' }];
  await post('playlist/save', { filename: 'Remote', playlist, newsSuitePalette: colourSchemes.Signal });
  await load('Remote');
  await title(controller).getByText('Remote').waitFor();
  assert.deepEqual((await get<{ colours: object }>('settings/news-suite-package')).colours, colourSchemes.Signal);
  // No row is clicked first. Loading the rundown from outside has to leave its row selected, so
  // that Enter opens it for typing.
  await controller.keyboard.press('Enter');
  await controller.keyboard.type('Later');
  await settled(controller);
  // The rundown is read back from what is saved, not from the page. It counts as followed by its
  // file only if 'Later' arrived there without anybody pressing a save key.
  assert.equal((await savedRundowns()).find((rundown) => rundown.title === 'Remote')!.rows[0]!.f0, 'Later');
  await controller.context().close();
});

test('a controller that is being loaded misses nothing that a colleague does meanwhile', async () => {
  const add = (f0: string) => post('playlist/add', { template: 'RU3/RU3.html', fields: 'f0', f0 });
  const page = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  // A routed WebSocket reaches the server only when `connectToServer` is called. Until then the
  // page has a channel on which nothing arrives, and the promise hands that channel to the route
  // below.
  const opening = new Promise<WebSocketRoute>((asked) => page.routeWebSocket(/socket.io/, asked));
  const readTooEarly = async (route: Route) => {
    // The steps make a gap on purpose: the rundown is read, then a row is added, then the channel
    // connects, and only then does the page get its outdated answer. 'Meanwhile' is thus neither
    // in the answer nor in a live event, and the page has to notice by itself that it must catch
    // up.
    const response = await route.fetch();
    await add('Meanwhile');
    const channel = await opening;
    await new Promise<void>((connected) => {
      channel.connectToServer().onMessage((message) => {
        // Once `onMessage` is set on the server's side, Playwright no longer passes messages on by
        // itself. Without this line the page would never hear that it is connected.
        channel.send(message);
        // '40' is an Engine.IO message (4) that holds a Socket.IO connect (0). From then on the
        // page is a connected client, which is the state the late answer is to meet.
        if (String(message).startsWith('40')) connected();
      });
    });
    await route.fulfill({ response });
  };
  // Limited to the first request, so that a second reading of the rundown gets the current state
  // and does not add another row.
  await page.route('**/playlist/open', readTooEarly, { times: 1 });
  await page.goto(`${server.url}/controller`);
  await row(page, 'Meanwhile').waitFor();
  await page.context().close();
});

test('a schedule shows also what was booked before its event channel opened', async () => {
  let booked = () => {};
  const isBooked = new Promise<void>((done) => {
    booked = done;
  });
  // The handler keeps the channel from the server until the booking is stored. The live event for
  // that booking therefore has no way to this page.
  const connectLate = async (channel: WebSocketRoute) => {
    await isBooked;
    channel.connectToServer();
  };
  const scheduler = await open('/scheduler.html', (page) => page.routeWebSocket(/socket.io/, connectLate));
  await book('07:00', []);
  booked();
  await scheduler.locator('.booking', { hasText: '07:00' }).waitFor();
  await scheduler.context().close();
});

test('a message that was under way takes nothing back that was typed since', async () => {
  await post('playlist/import', { playlist: [{ id: 1, template: 'RU3/RU3.html', fields: 'f0', f0: 'One' }] });
  // As long as this is an array, updates are collected in it. Set to null, it lets everything
  // through again. Other messages pass all the time, so the page is otherwise fully connected.
  let deliver: (() => void)[] | null = [];
  const controller = await open('/controller', (page) =>
    page.routeWebSocket(/socket.io/, (channel) => {
      channel.connectToServer().onMessage((message) => {
        if (deliver && message.includes('playlist:update')) deliver.push(() => channel.send(message));
        else channel.send(message);
      });
    }),
  );
  // This update is made before anybody types, so for row 1 it knows 'One' at best. Delivered after
  // the typing, it has to bring row 'Two' and still leave 'Ada' in the field.
  await post('playlist/add', { template: 'RU3/RU3.html', fields: 'f0', f0: 'Two' });
  await row(controller, 'One').click();
  await controller.keyboard.press('Enter');
  const stored = controller.waitForResponse(/update$/);
  await controller.keyboard.type('Ada');
  // By now an update from the typing has been answered, so the page cannot hold on to its word
  // merely because nothing was stored yet.
  await stored;
  for (const message of deliver) message();
  deliver = null;
  await row(controller, 'Two').waitFor();
  assert.equal(await controller.getByLabel('Fields').getByLabel('Name', { exact: true }).inputValue(), 'Ada');
  await controller.context().close();
});

test('a name that is confirmed late stays with the rundown that got it', async () => {
  const controller = await open('/controller');
  await post('playlist/import', { playlist: [{ id: 1, template: 'RU3/RU3.html', fields: 'f0', f0: 'Mine' }] });
  // The server stores the name first, and the page hears of it through the channel. Then an empty
  // rundown is opened, and only after that does the answer to "Save as" arrive. A page that
  // applied the answer to whatever is open would name the new rundown 'Mine'.
  await controller.route('**/save-as', async (route) => {
    const response = await route.fetch();
    await title(controller).getByText('Mine', { exact: true }).waitFor();
    await post('playlist/open', { file: null });
    await title(controller).getByText('New rundown').waitFor();
    await route.fulfill({ response });
  });
  await files(controller);
  await controller.getByRole('button', { name: 'Save as…' }).click();
  await controller.getByLabel('Name of the rundown').fill('Mine');
  const confirmed = controller.waitForResponse(/save-as$/);
  await controller.keyboard.press('Enter');
  await (await confirmed).finished();
  await settled(controller);
  // One row means that 'Mine' is still the imported rundown. Had the name moved to the empty one,
  // there would be no row, and a missing rundown gives undefined, which fails as well.
  assert.deepEqual((await savedRundowns()).find((rundown) => rundown.title === 'Mine')?.rows.length, 1);
  await controller.context().close();
});

test('a finger deletes a saved rundown as a mouse does: with the second press', async () => {
  await post('playlist/save', { filename: 'Old', playlist: [] });
  // Playwright allows `tap` only in a context that has touch.
  const page = await (await browser.newContext({ hasTouch: true })).newPage();
  await page.goto(`${server.url}/controller`);
  await files(page);
  const line = page.locator('.files li', { hasText: 'Old' });
  // The exact name keeps this press apart from "Delete for good", which the button for the second
  // press is called. `line` is found by the text 'Old', so it fits before and after the first
  // press.
  await line.getByRole('button', { name: 'Delete', exact: true }).tap();
  await line.getByRole('button', { name: 'Delete for good' }).tap();
  await line.waitFor({ state: 'detached' });
  assert.ok(!(await get<string[]>('playlist/files')).some((file) => file.startsWith('Old')));
  await page.context().close();
});

test('typing into a row that a colleague deletes ends there; deletions come back one by one', async () => {
  const playlist = ['One', 'Two', 'Three'].map((f0, id) => ({
    id: id + 1,
    template: 'RU3/RU3.html',
    fields: 'f0',
    f0,
  }));
  await post('playlist/import', { playlist });
  const controller = await open('/controller');
  const updates: number[] = [];
  await controller.route('**/playlist/update', async (route) => {
    updates.push(route.request().postDataJSON().id);
    // Row 2 is deleted while its first update is on the way. The update is then passed on and
    // reaches a server that no longer has this row.
    if (updates.length === 1) await post('playlist/delete', { id: 2 });
    await route.continue();
  });
  await row(controller, 'Two').click();
  await controller.keyboard.press('Enter');
  await controller.keyboard.insertText('Gone'); // at once, so that it is stored at once
  await controller.getByText('the row was deleted elsewhere').waitFor();
  await controller.keyboard.press('Escape');
  await row(controller, 'Three').click();
  await controller.keyboard.press('Enter');
  await controller.keyboard.insertText('Four');
  await settled(controller);
  // One update for each row that was typed into. A further 2 would mean that the page kept sending
  // words for the deleted row.
  assert.deepEqual(updates, [2, 3]);

  await controller.keyboard.press('Escape');
  await controller.keyboard.press('Delete');
  await controller.getByText('Four deleted').waitFor();
  await controller.keyboard.press('Delete');
  await controller.getByText('One deleted').waitFor();
  // Undo goes backwards: 'Four' was deleted first and 'One' second, so the first Control+z brings
  // back 'One' and the second one 'Four'. 'Two' stays away, since it was a colleague who deleted
  // it.
  await controller.keyboard.press('Control+z');
  await controller.keyboard.press('Control+z');
  await controller.getByText('Four is back').waitFor();
  await settled(controller);
  assert.deepEqual(await controller.locator('.run .txt').allInnerTexts(), ['One', 'Four']);
  await controller.context().close();
});

/**
 * All guests share one target and one placement, so on air they displace each other: playing 2
 * after 1 leaves only 2. The second field is listed but has no value, which is why `wordsOnAir`
 * reads it as an empty string.
 */
const guests = (count: number) =>
  Array.from({ length: count }, (_, at) => ({
    id: at + 1,
    f0: `Guest ${at + 1}`,
    duration: 0,
    renderTarget: 1,
    template: 'RU3/RU3.html',
    fields: 'f0,f1',
    placement: '96,242,bottom-left',
  }));
/**
 * The label of a key tells what its next press would do and to which row. Waiting for it makes
 * sure that the page has heard of a change before a test presses the key.
 */
const keySays = (page: Page, says: RegExp) => page.getByRole('button', { name: says }).waitFor();
/**
 * Asks again until the state fits, about 30 seconds at most: 300 readings with 100 ms between
 * them. It returns at the first match, so it shows that a state was reached, not that it lasts.
 */
async function comesTo(expected: unknown, read: () => Promise<unknown>): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    const found = await read();
    if (isDeepStrictEqual(found, expected)) return;
    // Both comparisons are strict and deep, so what failed above fails here too. The assertion
    // throws, which ends the loop and reports the difference.
    if (tries === 300) assert.deepEqual(found, expected);
    await setTimeout(100);
  }
}
/**
 * Without arguments it expects an empty order, that is, nothing on air. The ids are strings, in
 * the order in which the show lists them.
 */
const airIs = (...rows: string[]) => comesTo(rows, async () => (await get<Show>('show')).order);
/**
 * Gives two words per graphic, so one graphic whose second field is empty reads as 'Ada', ''.
 */
const wordsOnAir = (...words: string[]) =>
  comesTo(words, async () => (await get<Show>('show')).items.flatMap(([, { command }]) => [command.f0, command.f1]));

test('a key whose answer got lost has had its effect once, also when a colleague was there since', async () => {
  await post('playlist/import', { playlist: guests(2) });
  const [controller, colleague] = [await open('/controller'), await open('/controller')];
  // The press takes effect on the server, a colleague takes the graphic out again, and only then
  // is the answer dropped. If the controller's next attempt counted as a new press, Guest 1 would
  // come back on air.
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await keySays(colleague, /^F2 Out 1 Guest 1/);
    await pressKey(colleague, 'F2');
    await airIs();
    await route.abort();
  };
  await controller.route('**/show/press', loseAnswer, { times: 1 });
  await row(colleague, 'Guest 1').click();
  await row(controller, 'Guest 1').click();
  // On a busy machine the answer takes longer than anybody waits for it.
  await controller.evaluate('{ const now = performance.now(); performance.now = () => now; }');
  await answered(controller, /show.press/, () => pressKey(controller, 'F1'));
  await keySays(controller, /^F1 In 1 Guest 1 on 1/);
  await airIs();
  // The press did what it was meant to do, even though its answer got lost, so no warning may
  // remain at the foot.
  assert.equal(await controller.locator('.foot .warn').count(), 0);
  await Promise.all([controller.context().close(), colleague.context().close()]);
});

test('a key whose graphic a colleague took out touches no other one, however nervously it is pressed', async () => {
  const [first, second] = guests(2);
  // The second guest gets a target of its own, so both graphics can be on air together and F2
  // could hit the wrong one.
  await post('playlist/import', { playlist: [first, { ...second, renderTarget: 2 }] });
  const [controller, colleague] = [await open('/controller'), await open('/controller')];
  await row(colleague, 'Guest 2').click();
  await pressKey(colleague, 'F1');
  await keySays(controller, /^F12 Clear all Hold: 1 goes out/);
  await row(controller, 'Guest 1').click();
  await pressKey(controller, 'F1');
  await keySays(colleague, /^F12 Clear all Hold: 2 go out/);
  await row(colleague, 'Guest 1').click();
  await pressKey(colleague, 'F2');
  await keySays(controller, /^F2 Out 1 is not on air/);
  // Both presses are dispatched in one go, so nothing the page hears can come between them. They
  // have to be spent on the graphic that is gone, before the key turns to Guest 2.
  await controller.evaluate(
    `for (const _ of [1, 2]) document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'F2', bubbles: true }))`,
  );
  await keySays(controller, /^F2 Out 2 Guest 2/);
  await controller.locator('.foot').getByText('1 is not on air').waitFor(); // for whoever had no time to read the key
  await pressKey(controller, 'F1');
  // Guest 2 was on air throughout and so comes first. Guest 1 was taken out and played anew, and
  // therefore stands behind it.
  await airIs('2', '1');
  await post('clear-all', {});
  await Promise.all([controller.context().close(), colleague.context().close()]);
});

test('whose row a colleague deletes goes on from there, with keys and mouse', async () => {
  await post('playlist/import', { playlist: guests(4) });
  const controller = await open('/controller');
  await row(controller, 'Guest 2').click();
  await post('playlist/delete', { id: 2 });
  await keySays(controller, /^F1 In The row was deleted/);
  await controller.getByRole('button', { name: /^F1 / }).hover();
  // Pressing the key while it says that the row was deleted plays nothing, it only moves on to the
  // next row. Guest 3 stands there as number 2, because the rows have closed up.
  await controller.mouse.down();
  await keySays(controller, /^F1 In 2 Guest 3/);
  await controller.mouse.up();
  await post('playlist/delete', { id: 3 });
  await keySays(controller, /^F1 In The row was deleted/);
  await controller.keyboard.press('ArrowUp');
  await keySays(controller, /^F1 In 1 Guest 1/);
  await airIs();
  await controller.context().close();
});

test('what went wrong at one key stands at the foot until it was read, and not for the whole show', async () => {
  await post('playlist/import', { playlist: guests(3) });
  const controller = await open('/controller');
  await controller.clock.install();
  // Only the first press fails. The later ones reach the server and show that a success with
  // another row does not wipe the message at once.
  await controller.route('**/show/press', (route) => route.fulfill({ status: 500 }), { times: 1 });
  const failed = controller.locator('.foot').getByText('1 Guest 1 did not go on air');
  await row(controller, 'Guest 1').click();
  await pressKey(controller, 'F1');
  await failed.waitFor();
  await row(controller, 'Guest 2').click();
  await pressKey(controller, 'F1');
  await airIs('2');
  assert.ok(await failed.isVisible());
  // Moves the page's clock, which had to be installed for this. Only after this time for reading
  // may the next key take the message away.
  await controller.clock.fastForward(10_000);
  await row(controller, 'Guest 3').click();
  await pressKey(controller, 'F1');
  await failed.waitFor({ state: 'detached' });
  await post('clear-all', {});
  await controller.context().close();
});

test('of two graphics that two people play into one place at the same moment, the later one stays', async () => {
  await post('playlist/import', { playlist: guests(2) });
  let isLate = true;
  const held: (() => void)[] = [];
  const late = await open('/controller', (page) =>
    page.routeWebSocket(/socket.io/, (channel) => {
      channel.connectToServer().onMessage((message) => {
        // Holds back what the show tells this page, so it plays Guest 2 without knowing that Guest
        // 1 went on air in the same place.
        if (isLate && String(message).includes('"show"')) held.push(() => channel.send(message));
        else channel.send(message);
      });
    }),
  );
  const colleague = await open('/controller');
  await row(colleague, 'Guest 1').click();
  await row(late, 'Guest 2').click();
  await pressKey(colleague, 'F1');
  await keySays(colleague, /^F2 Out 1 Guest 1/);
  await keySays(late, /^F1 In 2 Guest 2 on 1/);
  const { isOpen: mayAsk, open: hear } = gate();
  // The page could also ask for the show by itself. That way is closed too, or it would learn of
  // Guest 1 before it plays.
  await late.route('**/api/show', (route) => mayAsk.then(() => route.continue())); // as it does when it hears nothing
  await pressKey(late, 'F1');
  // For a moment both are on air, since the late page had no reason to take anything out. Once it
  // hears the held messages, it makes room itself, and ['1', '2'] becomes ['2'].
  await airIs('1', '2');
  isLate = false;
  for (const message of held) message();
  hear();
  await late.getByText('1 Guest 1 came at the same moment, and made room').waitFor();
  await airIs('2');
  await post('clear-all', {});
  await Promise.all([late.context().close(), colleague.context().close()]);
});

const nameField = (page: Page) => page.getByLabel('Fields').getByLabel('Name', { exact: true });
const rowTexts = (page: Page) => page.locator('.run .txt').allInnerTexts();

test('in the middle of a show a rundown is opened with the second press, and a colleague goes back to all he typed', async () => {
  const [first, second] = [await open('/controller'), await open('/controller')];
  await post('playlist/import', { playlist: guests(2) });
  await row(first, 'Guest 1').click();
  await pressKey(first, 'F1');
  await row(second, 'Guest 2').click();
  await nameField(second).selectText();
  await second.keyboard.type('Ada');
  await files(first);
  // A double click must not pass for the second press that is asked for while something is on air.
  // The two rows counted below show that the rundown is still open.
  await first.locator('.files').getByRole('button', { name: 'New rundown' }).dblclick();
  const sure = first.getByRole('button', { name: 'On air: open it for everybody' });
  await sure.waitFor();
  assert.equal(await first.locator('.run li').count(), 2);

  await sure.click();
  await second.getByText('A new rundown was opened elsewhere').waitFor();
  await second.keyboard.type(' Lovelace'); // he has not looked up yet
  // A further rundown is opened on top, so the way back must lead to the one he typed in and not
  // simply to the one that was open last.
  await post('playlist/save', { filename: 'Sport', playlist: [{ id: 7, template: 'RU3/RU3.html', fields: 'f0' }] });
  await post('playlist/open', { file: 'Sport.json' });
  await second.getByText('“Sport” was opened elsewhere').waitFor();
  await second.getByRole('button', { name: /^Open “Rundown .*” again$/ }).click();
  await row(second, 'Guest 1').waitFor();
  await settled(first, second);
  // 'Ada' was typed before the rundown changed under him and ' Lovelace' after it. Both parts have
  // to end up in the row he was in.
  assert.deepEqual(await rowTexts(second), ['Guest 1', 'Ada Lovelace']);
  assert.equal(await nameField(second).inputValue(), 'Ada Lovelace');
  await post('clear-all', {});
  await Promise.all([first.context().close(), second.context().close()]);
});

test('of two who type into one field, each reads when the other’s word took the place of his, and can put it back', async () => {
  await post('playlist/import', { playlist: guests(1) });
  const [first, second] = [await open('/controller'), await open('/controller')];
  const lost = (word: string) => `Row 1: “${word}” was typed over elsewhere`;
  const type = async (page: Page, word: string) => {
    await row(page, 'Guest').click();
    await nameField(page).selectText();
    await page.keyboard.insertText(word);
  };
  // The second one's word is on its way while the first one's is stored.
  const isStored = first.waitForResponse(/update$/);
  await second.route('**/playlist/update', async (route) => {
    await isStored;
    await route.continue();
  });
  await type(second, 'Grace');
  await type(first, 'Ada');
  await first.getByText(lost('Ada')).waitFor();
  await settled(first, second);
  assert.deepEqual([await rowTexts(first), await second.getByText('typed over').count()], [['Grace'], 0]);

  // Putting the word back is a change like any other, so the roles are swapped: 'Ada' replaces
  // 'Grace', and now the second page is told.
  await first.getByRole('button', { name: 'Put it back' }).click();
  await second.getByText(lost('Grace')).waitFor();
  await settled(first, second);
  assert.deepEqual([await rowTexts(second), await first.getByText('typed over').count()], [['Ada'], 0]);

  // What he has read before he changes it is nobody's loss.
  await nameField(second).fill('Ada Lovelace');
  await settled(first, second);
  assert.equal(await first.getByText('typed over').count(), 0);
  await Promise.all([first.context().close(), second.context().close()]);
});

test('what somebody sends on air, and when a row is to come, his colleague knows at once', async () => {
  const [guest, ...talk] = guests(2);
  await post('playlist/import', { playlist: [guest, ...talk.map((row) => ({ ...row, bucketId: 'talk' }))] });
  // The clock is installed while the page is being prepared, so that it also governs the timers
  // the page starts on loading.
  const [first, second] = [await open('/controller', (page) => page.clock.install()), await open('/controller')];
  await row(first, 'Guest 1').click();
  await pressKey(first, 'F1');
  await keySays(second, /^F2 Out/);
  // With the timers of this page standing still, a word that waits for a delay would never leave
  // it. F4 and Enter therefore have to send what was typed right away.
  await first.clock.pauseAt(Date.now() + 60_000); // nothing is told later
  await nameField(first).selectText();
  await first.keyboard.type('Ada');
  await pressKey(first, 'F4');
  await row(second, 'Ada').waitFor();
  await keySays(second, /^F4 .*The air is up to date/);
  await first.keyboard.press('Escape');
  await row(first, 'Guest 2').click();
  await first.getByLabel('Fields').getByLabel('Start').fill('0:40');
  await first.keyboard.press('Enter');
  await second.getByText('+0:40').waitFor();
  await post('clear-all', {});
  await Promise.all([first.context().close(), second.context().close()]);
});

test('of two who send what they typed into one graphic at the same moment, neither takes back the other’s word', async () => {
  await post('playlist/import', { playlist: guests(1) });
  let isLate = false;
  const held: (() => void)[] = [];
  const first = await open('/controller');
  const second = await open('/controller', (page) =>
    page.routeWebSocket(/socket.io/, (channel) => {
      channel.connectToServer().onMessage((message) => {
        // The second page hears nothing at all while this holds. It still takes the name for
        // 'Guest 1' when it sends its title, and may not send that old name along.
        if (isLate) held.push(() => channel.send(message));
        else channel.send(message);
      });
    }),
  );
  const send = async (page: Page, field: string, word: string) => {
    await page.getByLabel('Fields').getByLabel(field, { exact: true }).fill(word);
    await page.keyboard.press('F4');
  };
  const areUpToDate = () => Promise.all([first, second].map((page) => keySays(page, /^F4 .*The air is up to date/)));
  await row(second, 'Guest 1').click();
  await row(first, 'Guest 1').click();
  await first.keyboard.press('F1');
  await keySays(second, /^F2 Out/);

  isLate = true; // his colleague's word is on its way
  await send(first, 'Name', 'Ada');
  await wordsOnAir('Ada', '');
  await send(second, 'Title', 'Countess');
  await wordsOnAir('Ada', 'Countess');
  isLate = false;
  for (const message of held) message();
  await areUpToDate();

  // However busy the machine is, the word is stored before anybody has waited too long for it.
  await first.evaluate(`{
    const [now, wait] = [performance.now(), setTimeout];
    performance.now = () => now;
    window.setTimeout = (then, ms) => wait(then, ms * 100);
  }`);
  let store = () => {};
  const isSent = new Promise<void>((resolve) => {
    store = resolve;
  });
  // The first page's word is held on its way to storage. Its F4 has been pressed, yet the air
  // still says 'Ada' when the colleague's 'Admiral' gets there. 'Grace' follows once it is stored
  // and must leave 'Admiral' in place.
  await first.route('**/playlist/update', (route) => isSent.then(() => route.continue()), { times: 1 });
  await send(first, 'Name', 'Grace');
  await send(second, 'Title', 'Admiral');
  await wordsOnAir('Ada', 'Admiral');
  store();
  await wordsOnAir('Grace', 'Admiral');
  await areUpToDate();
  await post('clear-all', {});
  await Promise.all([first.context().close(), second.context().close()]);
});

test('a word that no server stores goes on air all the same, and no key waits behind it', async () => {
  await post('playlist/import', { playlist: guests(1) });
  const controller = await open('/controller');
  await row(controller, 'Guest 1').click();
  await controller.keyboard.press('F1');
  await keySays(controller, /^F2 Out/);
  // A handler that neither continues nor answers leaves the request open for good. F4 must not
  // depend on its end, and F2 must not queue up behind it.
  await controller.route('**/playlist/update', () => {}); // it never answers
  await nameField(controller).fill('Ada');
  await controller.keyboard.press('F4');
  await wordsOnAir('Ada', '');
  await controller.keyboard.press('F2');
  await airIs();
  await controller.context().close();
});

test('what is added and typed before a slow network has brought the rundown goes on air as it was typed', async () => {
  await post('playlist/import', { playlist: guests(2) });
  const controller = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  await slowLine(controller, '**/playlist/open');
  await controller.goto(`${server.url}/controller`);
  await controller.getByRole('button', { name: 'Lower third', exact: true }).click();
  // Counted from zero, this is the third row: the two guests and the one that was just added.
  await controller.locator('.run li').nth(2).waitFor();
  // Twelve characters at 200 ms each take more than two seconds, which leaves time for something
  // to arrive in the middle of the word.
  await nameField(controller).pressSequentially('Ada Lovelace', { delay: 200 });
  await controller.keyboard.press('F1');
  await wordsOnAir('Ada Lovelace', '');
  await post('clear-all', {});
  await controller.context().close();
});

test('colours that come late, or not at all, take nothing from those that a graphic is to have', async () => {
  await post('playlist/import', { playlist: guests(2) });
  const controller = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  await controller.goto(`${server.url}/controller`);
  await row(controller, 'Guest 1').click();
  const choose = (scheme: keyof typeof colourSchemes) =>
    post('settings/colors', { colors: colourSchemes[scheme], enabled: true });
  const coloursOnAir = (scheme: keyof typeof colourSchemes) =>
    comesTo([colourSchemes[scheme]], async () =>
      (await get<Show>('show')).items.map(([, { command }]) => command.colors),
    );

  const [held, isHeld] = [gate(), gate()];
  // The answer with 'Signal' is fetched and then kept, and `isHeld` tells the test when that is
  // so. 'Daylight' is chosen and read meanwhile, so the older answer arrives last and must not
  // win.
  const answerLate = async (route: Route) => {
    const response = await route.fetch();
    isHeld.open();
    await held.isOpen;
    await route.fulfill({ response });
  };
  await controller.route('**/settings/colors', answerLate, { times: 1 });
  await choose('Signal');
  await isHeld.isOpen;
  // These waits are set up before 'Daylight' is chosen. The held request has no answer yet, so the
  // colours that are awaited here can only be those of the newer reading.
  const isRead = ['settings/colors', 'settings/subtitles', 'subtitle-offset', 'logos/white', 'logos/rgb'].map((path) =>
    controller.waitForResponse((response) => response.url().endsWith(path)),
  );
  await Promise.all([choose('Daylight'), ...isRead]);
  await answered(controller, /settings\/colors$/, async () => held.open());
  await pressKey(controller, 'F1');
  await coloursOnAir('Daylight');

  // This time the reading fails altogether. The page says so, but goes on with the colours it
  // knew, and the next graphic still gets 'Daylight'.
  await controller.route('**/settings/colors', (route) => route.abort(), { times: 1 });
  await choose('Daylight');
  await controller.getByText('The colours could not be read').waitFor();
  await pressKey(controller, 'F3');
  await airIs('2');
  await coloursOnAir('Daylight');
  await post('clear-all', {});
  await controller.context().close();
});

test('what is changed while the change before is still being stored is kept as well', async () => {
  const controller = await open('/controller');
  await controller.getByRole('button', { name: 'Set up', exact: true }).click();
  const setup = controller.getByRole('region', { name: 'Set up' });
  const press = (name: string | RegExp) => setup.getByRole('button', { name }).first().click();
  const hold = async (path: string) => {
    const { isOpen, open } = gate();
    await controller.route(path, (route) => isOpen.then(() => route.continue()));
    return open;
  };
  await press('Connections');
  await press('Local copies');
  await setup.getByLabel('Most space in GiB').waitFor();
  // Held only after the field is there, since the route catches reading as well as storing and
  // would otherwise keep the settings from appearing.
  const storeSpace = await hold('**/record-cache');
  await setup.getByLabel('Most space in GiB').fill('20');
  await press('Play the copies');
  storeSpace();
  // Both changes have to be there. If the second one carried the old limit, or the first answer
  // reset the switch, one half of [20, true] would be wrong.
  await comesTo([20, true], async () => {
    const { limitGiB, vpnMode } = await get<CopySettings>('tricaster-connections/record-cache');
    return [limitGiB, vpnMode];
  });

  await press(/^Sources/);
  await press('Add a source');
  await press(/ATEM/);
  const name = setup.getByLabel('Name', { exact: true });
  await setup.getByLabel('Address', { exact: true }).fill('127.0.0.1');
  await name.fill('Studio');
  const storeSource = await hold('**/tricaster-connections');
  await name.press('Enter');
  await name.fill('Studio 2');
  storeSource();
  await press('Save');
  // Exactly one name is expected. If the change made during storing were taken for another new
  // source, 'Studio' would stand beside 'Studio 2'.
  await comesTo(['Studio 2'], async () => {
    const { connections } = await get<{ connections: { name: string }[] }>('tricaster-connections');
    return connections.map((connection) => connection.name);
  });
  await controller.context().close();
});
