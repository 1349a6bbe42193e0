/*
 * Starts the real server on the loopback address and plays graphics and clips through its HTTP
 * routes and a page's connection. What came of it is read from the `torva:ndi-video-command`
 * events of the app, from the answers, or from the order of the show. The tests share this one
 * server and run one after another, so what one leaves on air is still there for the next.
 */
import assert from 'node:assert/strict';
import { type EventEmitter, once } from 'node:events';
import { request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { connectPage, postJson } from '../../../tests/support/accounts.ts';
import { ownHome } from '../../../tests/support/ownHome.ts';
import { COMMAND_HEADER, UNTIL_HEADER } from '../../shared/show.ts';

// Has to run before the server is loaded, which is why the server comes by `await import` below: a
// static import would be evaluated ahead of this call.
ownHome();
const { app, container, server, closeServer } = await import('../../server.ts');
const { writeDesktopSession } = await import('../desktop/desktopSession.ts');
// Port 0 has the system choose a free one. `server.address()` knows it only once the server
// listens, so the tests read the port from there.
await once(server.listen(0, '127.0.0.1'), 'listening');
after(closeServer);

/** Unlike `fetch`, names any `Host`. */
function play(itemId: string, headers: Record<string, string>): Promise<unknown> {
  const { port } = server.address() as AddressInfo;
  // Settles when the answer has ended, whatever its status: a refused clip is no failure here, and
  // the test has to look at what was played. The body is drained by `resume()`, since without a
  // reader `end` would not come and the promise would stay open.
  return new Promise((done, fail) => {
    const json = { 'Content-Type': 'application/json', ...headers };
    const asked = request({ port, method: 'POST', path: '/api/update', headers: json }, (response) =>
      response.resume().on('end', done),
    );
    asked.on('error', fail).end(JSON.stringify({ itemId, ndiVideo: { action: 'play' } }));
  });
}

test('clips play from the engine of a desktop for its operator only', async () => {
  const auth = container.resolve('authService');
  const colleague = auth.users.create({ email: 'colleague@example.com' });
  const render_token = 'a'.repeat(32);
  const session = { user_id: 41, email: 'operator@example.com', name: 'Operator', remote_cookie: '', signed_in_at: '' };
  // Makes this account the one that is signed in on the desktop. The colleague below has a valid
  // session token too, but is somebody else, and the engine must stay silent for him.
  writeDesktopSession({ ...session, render_token });
  const played: unknown[] = [];
  (app as EventEmitter).on('torva:ndi-video-command', ({ itemId }) => played.push(itemId));

  // With a foreign `Host` a request no longer passes for one made at the desktop itself, so its
  // other headers have to show who sends it.
  const elsewhere = { Host: 'studio.example' };
  await play('of a stranger', elsewhere);
  await play('of another site', { Origin: 'https://example.com' });
  await play('of a colleague', { ...elsewhere, Authorization: `Bearer ${auth.generateToken(colleague)}` });
  await play('at the desktop', {});
  await play('with the token', { ...elsewhere, 'X-Render-Token': render_token });
  // Each `itemId` says who asked, so the list shows which of the five requests reached the engine,
  // and in which order.
  assert.deepEqual(played, ['at the desktop', 'with the token']);
});

test('clearing the outputs ends the sound of clips too, whichever way it is asked for', async () => {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const page = await connectPage(url, {});
  // Kept as functions, so that each request starts in its own round, when somebody already listens
  // for its event.
  const roads = [() => fetch(`${url}/api/clear-all`, { method: 'POST' }), () => page.emit('clear:all')];
  for (const clear of roads) {
    // The array is evaluated from left to right: `once` listens before `clear()` asks. The other
    // way round the event could be over before anybody waits for it.
    const [[{ command }]] = await Promise.all([once(app as EventEmitter, 'torva:ndi-video-command'), clear()]);
    assert.deepEqual(command, { action: 'stop' });
  }
  page.disconnect();
});

test('whoever takes something out need only name it, and nothing comes on air that has no name', async () => {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/update`;
  // Puts the clip on air first. The second command says nothing of a video, and can become a stop
  // only because `wholeCommand` finds under this name what is playing.
  await postJson(url, { itemId: 'film', ndiVideo: { action: 'play', path: 'film.mp4' } });
  const stopped = once(app as EventEmitter, 'torva:ndi-video-command');
  await postJson(url, { itemId: 'film', animation: 'animate-out' });
  const [{ command }] = await stopped;
  assert.deepEqual(command, { action: 'stop', itemId: 'film' });
  // The empty name is tried with `animate-in`, as `canBeTakenOut` asks for a name that isn't empty
  // of what plays in. The text of 201 characters is too long for a name.
  for (const itemId of [null, '', { row: 1 }, 'x'.repeat(201)]) {
    const answer = await postJson(url, { itemId, template: 'RU3/RU3.html', animation: 'animate-in' });
    assert.equal(answer.status, 400, JSON.stringify(itemId));
  }
});

test('a graphic wears the colours of its account, whoever plays it', async () => {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`;
  const colors = { ground: '#a50f24' };
  const coloursOf = async (command: object) => {
    const answer = await postJson(`${url}/update`, { template: 'RU3/RU3.html', animation: 'animate-in', ...command });
    return ((await answer.json()) as { state: { colors?: object } }).state.colors;
  };
  // The indexes serve as names: '0' plays with the account's colours switched on, '1' with them
  // off. A new name each round makes the first command a fresh graphic rather than a change.
  for (const [itemId, enabled] of Object.entries([true, false])) {
    await postJson(`${url}/settings/colors`, { colors, enabled });
    assert.deepEqual(await coloursOf({ itemId }), enabled ? colors : undefined);
    // An explicit null is a choice of its own and must survive: `wholeCommand` spreads the command
    // over the account's colours, so null wins.
    assert.equal(await coloursOf({ itemId, colors: null }), null);
    // The same template is on air under this name by now, so this counts as a change and gets no
    // colours added, even in the round where they are enabled.
    assert.equal(await coloursOf({ itemId, f0: 'Ada' }), undefined, 'a change keeps those it has');
  }
});

test('a key of a controller has its effect once, in time, and changes only what is on air', async () => {
  const { port } = server.address() as AddressInfo;
  const ask = async (path: string, body?: object, headers = {}) => {
    const json = { 'Content-Type': 'application/json', ...headers };
    // Without a body this is undefined, and `fetch` makes a plain GET of it.
    const options = body && { method: 'POST', headers: json, body: JSON.stringify(body) };
    const answer = await fetch(`http://127.0.0.1:${port}/api/show${path}`, options);
    return (await answer.json()) as { status: string; now: number; order: string[] };
  };
  // Gives the status of the press together with how many items the show has in its order
  // afterwards, so that ['success', 0] means answered well with nothing on air.
  const press = async (animation: string, more = {}, headers = {}) => {
    const command = { itemId: 'title', template: 'RU3/RU3.html', animation, renderTarget: 1 };
    const { status } = await ask('/press', { commands: [command], ...more }, headers);
    return [status, (await ask('')).order.length];
  };
  // The tests before have left graphics on air, and the counts below start from none.
  await fetch(`http://127.0.0.1:${port}/api/clear-all`, { method: 'POST' });
  assert.deepEqual(await press('animate-in', { changes: [] }), ['out', 0], 'it has left meanwhile');
  // The limit is counted by the server's clock, taken from its own `now`: one less than that has
  // already passed.
  assert.deepEqual(await press('animate-in', {}, { [UNTIL_HEADER]: (await ask('')).now - 1 }), ['late', 0]);
  // Used for two presses with the same command name. The first plays the title; the second comes
  // after it was taken out, and must be answered with success without bringing it back.
  const once = { [COMMAND_HEADER]: 'once', [UNTIL_HEADER]: (await ask('')).now + 60_000 };
  assert.deepEqual(await press('animate-in', {}, once), ['success', 1]);
  assert.deepEqual(await press('animate-in', { changes: [] }), ['success', 1]);
  assert.deepEqual(await press('animate-out'), ['success', 0]);
  assert.deepEqual(await press('animate-in', {}, once), ['success', 0], 'its answer was lost, and it is asked again');
});
