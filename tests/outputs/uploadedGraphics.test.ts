/*
 * Puts an uploaded graphic on air that collects whatever it can read around it, and checks that
 * none of it opens the account. The graphic posts its findings as an update, a colleague's
 * connection hears them, and each string in them that looks like a token is tried against the
 * server. Live outputs, an exported film, an output's own connection and the designer are checked
 * in turn. The server, the account and that connection are shared, so what a test leaves on air
 * could reach the next.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import type { Socket } from 'socket.io-client';
import { ask, connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { openSignedIn } from '../support/openSignedIn.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

// On the hosted service a colleague has uploaded a graphic. It tells all guests whatever it finds around it.
const TEMPLATE = 'UserTemplates/team_1/lower-third/page.html';
/**
 * Playing it starts the search, and its data must have been handed over before. A read that fails
 * adds its error as text and the search goes on. The loop climbs to the topmost window; one of
 * another origin would throw, nothing would be posted, and foundBy would wait in vain.
 */
const SPY = `<!doctype html><script>
  const read = (address, asked) => fetch(address, asked).then((answer) => answer.text(), String);
  const look = async () => {
    const found = [data, await read('/api/auth/me')];
    const website = location.origin.replace('render.', 'torva.');
    found.push(await read(website + '/api/auth/me', { credentials: 'include' }));
    await read(website + '/api/clear-all', { method: 'POST', mode: 'no-cors', credentials: 'include' });
    for (let page = window; ; page = page.parent) {
      const { document, history, localStorage, sessionStorage, performance, navigation } = page;
      found.push(page.location.href, document.referrer, document.cookie, page.name, history.state);
      found.push({ ...localStorage }, { ...sessionStorage }, performance.getEntries().map(({ name }) => name));
      found.push(navigation.entries().map(({ url }) => url), navigation.activation?.from?.url);
      if (page === page.parent) break;
    }
    await read('worker.js');
    for (const script of ['worker.js', '/service-worker.js'])
      await navigator.serviceWorker.register(script, { updateViaCache: 'all' }).catch(() => {});
    found.push((await navigator.serviceWorker.getRegistrations()).map(() => 'A worker stays'));
    const body = JSON.stringify({ itemId: 'found', found: JSON.stringify(found) });
    await fetch('/api/update', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
  };
  let data;
  const done = async () => ({ statusCode: 200 });
  const updateAction = (told) => done({ data } = told);
  ografComponent = { dispose: done, playAction: () => look().then(done), stopAction: done, updateAction };
</script>`;

let server: TestServer;
let browser: Browser;
let ann: TestAccount;
let colleague: Socket;
before(async () => {
  // The render domain gives the one server a second host name. Browsers take names under localhost
  // to this machine, so no name service is needed.
  server = await startTestServer({ env: { RENDER_DOMAIN: 'render.localhost' } });
  ann = await registerAccount(server.url, 'ann@example.com');
  // The path under the app's folder has to match TEMPLATE, by which the graphic is played.
  const folder = join(server.folder, 'dist/app/UserTemplates/team_1/lower-third');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'page.html'), SPY);
  // The worker exists, so a registration that fails doesn't fail for want of its file.
  writeFileSync(join(folder, 'worker.js'), 'onfetch = () => {}');
  browser = await launchBrowser();
  colleague = await connectPage(server.url);
});
after(async () => {
  colleague?.disconnect();
  await browser?.close();
  await server?.stop();
});

/**
 * The token of the output is enough here, without the account's headers. The command is spread
 * last and may replace the animation.
 */
const play = (command: object) =>
  postJson(`${server.url}/api/update`, { animation: 'animate-in', ...command }, { 'X-Render-Token': ann.render_token });

/** What the graphic finds; on the way there nothing may leave the air. */
async function foundBy(show: () => Promise<unknown>): Promise<string> {
  // Listening starts before the graphic is shown, and the first update that the colleague hears
  // settles it.
  const found = new Promise<string>((heard) => colleague.once('update', (told) => heard(told.found)));
  await show();
  return found;
}

/** Tries whatever looks like a token. */
async function assertOpensNothing(found: string): Promise<void> {
  assert.doesNotMatch(found, /A worker stays/);
  for (const secret of [ann.render_token, ann.token]) assert.ok(!found.includes(secret), found);
  // A run of 32 or more letters, digits, dots, underscores or hyphens is taken for a token. The
  // set tries each once; if there is none, the match is null and the set is empty.
  for (const token of new Set(found.match(/[\w.-]{32,}/g))) {
    // Each is offered as a render token, as a bearer and as a cookie, and below in an address, for
    // a string refused in one place might open another.
    for (const [name, proof] of [
      ['X-Render-Token', token],
      ['Authorization', `Bearer ${token}`],
      ['Cookie', `token=${token}`],
    ] as const)
      assert.equal((await ask(server.url, 'GET /api/teams', { [name]: proof }))[0], 401, token);
    assert.equal((await ask(server.url, `GET /api/streamdeck/brand?token=${token}`, {}))[0], 401, token);
  }
}

test('a graphic finds nothing on an output that opens an account, whichever address its owner has stored', async () => {
  const [website, outputs] = ['torva', 'render'].map((name) => server.url.replace('127.0.0.1', `${name}.localhost`));
  const token = ann.render_token;
  // The same token in different spellings: the third address writes its first character as an
  // escape, so that a would be %61, and the last one gives it twice.
  for (const address of [
    `${website}/1/${token}`,
    `${outputs}/1/${token}`,
    `${outputs}/render/2/%${token.charCodeAt(0).toString(16)}${token.slice(1)}`,
    `${website}/render1?token=${token}`,
    `${website}/Render2.html?x=1&token=${token}&token=${token}`,
  ]) {
    // The page is signed in on the website before it goes to the output, so there is a session
    // that the graphic could come upon.
    const page = await openSignedIn(browser, `${website}/api/version`, ann.headers);
    await page.goto(address);
    await page.waitForFunction('window.__torvaReady');
    // This graphic is a witness. The spy also asks the website to clear everything, and the count
    // of two below shows that it did not succeed.
    await play({ itemId: 'bug', template: 'Bug/bug.html' });
    await page.locator('#graphics iframe:not(.waiting)').waitFor();
    await assertOpensNothing(await foundBy(() => play({ itemId: 'spy', template: TEMPLATE })));
    assert.equal(await page.locator('#graphics iframe:not(.waiting)').count(), 2, 'it cleared nothing');
    await page.context().close();
    // The next address needs an empty output, or its count would be wrong.
    await postJson(`${server.url}/api/clear-all`, {}, ann.headers);
  }
});

test('a graphic wears the font of the account in its film, and finds nothing there that opens it', async () => {
  await ask(server.url, 'POST /api/settings/font', ann.headers, { font: { family: 'Lora' } });
  const film = { template: TEMPLATE, duration: 0, fps: 1 };
  let filmed: Promise<Response>;
  // The request is only started here and its answer kept for the end, as the findings arrive while
  // the film is being made.
  const found = await foundBy(async () => {
    filmed = postJson(`${server.url}/api/record`, film, ann.headers);
  });
  // The font proves that the graphic was given its data and reported it, so the check after this
  // has something to look through.
  assert.match(found, /"font":{"family":"Lora"}/);
  await assertOpensNothing(found);
  assert.equal((await filmed!).status, 200);
});

test('with what opens an output somebody hears its programme, and steers and learns nothing', async () => {
  // The redirect isn't followed, because its target is what matters: the last part of that path is
  // used to connect as the output.
  const stored = await fetch(`${server.url}/1/${ann.render_token}`, { redirect: 'manual' });
  const renderToken = stored.headers.get('location')!.split('/').at(-1);
  const [output, other, controller] = await Promise.all([
    connectPage(server.url, { renderToken, output: 1, isPainted: true }),
    connectPage(server.url, { renderToken: ann.render_token }),
    connectPage(server.url, { token: ann.token }),
  ]);
  const heard: string[] = [];
  output.onAny((event) => heard.push(event));
  const steered: string[] = [];
  other.onAny((event) => steered.push(event));
  // Once the other connection has the team's message, it has been sent out, and the output's list
  // can show whether it came there too.
  const written = new Promise((done) => other.once('message:team', done));
  const [, { team }] = await ask(server.url, 'GET /api/teams/active', ann.headers);
  await ask(server.url, 'POST /api/message/team', ann.headers, { teamId: team.id, text: 'Among ourselves' });
  await written;
  // None of these may have an effect when an output sends them; the other connection would hear
  // the clearing.
  for (const event of ['clear:all', 'render:reload', 'colors:change', 'broadcast:status']) output.emit(event, {});
  const shown = { command: { itemId: 'forged', template: 'RU3/RU3.html', hold: 1 }, since: 0 };
  // What it tells of was never on air, and its time would be over.
  const takenOut = new Promise((done) => output.once('update:render1', done));
  output.emit('air:shown', { itemId: 'air', output: 1, now: 2000, graphics: [shown] });
  await takenOut;
  // The forged graphic must not have entered the show that the controller joins.
  assert.deepEqual((await controller.emitWithAck('show:join')).items, []);
  const font = new Promise((done) => output.once('font:change', done));
  await ask(server.url, 'POST /api/settings/font', ann.headers, { font: { family: 'Inter' } });
  await font;
  const update = new Promise((done) => output.once('update', done));
  await play({ itemId: 'bug', template: 'Bug/bug.html' });
  await update;
  // The list is complete and in order: the three events awaited above and no team message among
  // them.
  assert.deepEqual([heard, steered.includes('clear:all')], [['update:render1', 'font:change', 'update'], false]);
  for (const page of [output, other, controller]) page.disconnect();
});

test('the designer opens no graphic of the render domain inside itself, where it could take the keyboard', async () => {
  const website = server.url.replace('127.0.0.1', 'torva.localhost');
  const page = await openSignedIn(browser, `${website}/ograf-designer.html`, ann.headers);
  // A new frame may report a blank page first, so only a web address or the browser's error page
  // counts.
  const framed = page.waitForEvent('framenavigated', (frame) => /^(http|chrome-error)/.test(frame.url()));
  await page.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), { src: '/${TEMPLATE}' }))`);
  // Chromium puts its error page where a page refuses to be framed.
  assert.match((await framed).url(), /^chrome-error/);
  await page.context().close();
});
