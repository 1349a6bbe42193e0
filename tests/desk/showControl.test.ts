/*
 * Drives a running server over HTTP and socket.io as one registered account, and checks each
 * answer together with the events that requests raise on open pages. The tests share one server,
 * one account and one connected page, so what a test stores is still there for those after it.
 * Where an event is expected, `next` hangs up its listener first, then the request goes out, and
 * only then is the promise awaited.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Socket } from 'socket.io-client';
import { colourSchemes, defaultColours } from '../../app/shared/graphicColours.ts';
import { connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { untilAnswered } from '../support/untilAnswered.ts';

let server: TestServer;
let ada: TestAccount;
let page: Socket;

before(async () => {
  server = await startTestServer();
  ada = await registerAccount(server.url, 'ada@example.com');
  page = await connectPage(server.url, { token: ada.token });
});
after(async () => {
  page.close();
  await server.stop();
});

/**
 * Fields of the answer are typed `never`, which fits wherever another type is expected, so tests
 * hand them on without casts. The body has to be JSON, so endpoints that answer with a page or a
 * file are fetched directly.
 */
const get = async (path: string) => {
  const response = await fetch(`${server.url}/api/${path}`, { headers: ada.headers });
  return { status: response.status, answer: (await response.json()) as Record<string, never> };
};
/**
 * The status is returned, not checked, so that a refusal can be compared in the same way as a
 * success.
 */
const post = async (path: string, body: object) => {
  const response = await postJson(`${server.url}/api/${path}`, body, ada.headers);
  return { status: response.status, answer: (await response.json()) as Record<string, never> };
};
/**
 * Call it before the request that causes the event, because socket.io does not repeat an event for
 * a late listener. It has no time limit: an event that stays away leaves the test waiting.
 */
const next = (event: string, socket = page) => new Promise<unknown>((done) => socket.once(event, done));

/** A controller that does whatever it is told, unless it can tell why not. */
async function openObedient(whyNot: () => string | undefined): Promise<Socket> {
  const controller = await connectPage(server.url, { token: ada.token });
  await controller.emitWithAck('show:join');
  // `whyNot` is called anew for each command, so a test can change the answer while the controller
  // stays open; undefined means the command was carried out. Events without a second argument
  // after the payload get no answer.
  controller.onAny((_event, _asked, call, answer) => call && answer(whyNot()));
  controller.emit('remote:used', null);
  return controller;
}

test('keys and outside systems reach the controller by render token, or read why not', async () => {
  const { item } = (await post('playlist/add', { template: 'NewsHeadline/wrapper.html', f0: 'Ada' })).answer;
  const token = `token=${ada.render_token}`;
  // `page` has not joined as a controller, yet it gets the event, even though the request itself
  // ends in 503.
  const pressed = next('control:play');
  // Sent without the account's headers, so the token in the address has to identify the account
  // alone.
  const alone = await fetch(`${server.url}/api/streamdeck/play?${token}`);
  assert.deepEqual([alone.status, await pressed], [503, {}]);
  assert.match(await alone.text(), /No controller is open/);

  let whyNot: string | undefined;
  const controller = await openObedient(() => whyNot);
  for (const action of ['play', 'stop', 'next', 'previous', 'move-up', 'move-down', 'toggle']) {
    const sent = next(`control:${action}`);
    const answer = await untilAnswered(() => fetch(`${server.url}/api/streamdeck/${action}?${token}`));
    // A key that worked is answered with a page that closes itself, not with JSON, so the body is
    // read as text.
    assert.match(await answer.text(), /window\.close\(\)/);
    assert.deepEqual(await sent, {});
  }
  const { id: playlistId } = (await get(`torvaconnect/playlists?${token}`)).answer.playlists![0]!;
  const { id } = item!;
  // Digits at the start of the id are enough: for playlist 1, "1abc" is still answered as 1. The
  // item was added without a name, and its label is the template's file name without folder and
  // extension.
  assert.deepEqual((await get(`torvaconnect/values?${token}&playlistId=${playlistId}abc`)).answer, {
    status: 'ok',
    playlistId,
    values: [{ id, label: 'wrapper', template: 'NewsHeadline/wrapper.html', preview: { f0: 'Ada' } }],
  });
  // Drops the HTTP status, so a refused command shows only in the `status` field of its body.
  const command = async (path: string, body: object) =>
    (await untilAnswered(() => postJson(`${server.url}/api/torvaconnect/${path}?${token}`, body))).json();
  const loaded = next('torvaconnect:load-playlist');
  const { itemCount } = (await command('load-playlist', { playlistId })) as { itemCount: number };
  assert.deepEqual([itemCount, await loaded], [1, { playlistId, items: (await get('playlist')).answer }]);
  const played = next('torvaconnect:play-item');
  // The id goes out as text but must come back as the playlist gave it; the strict comparison does
  // not take '1' for 1.
  assert.deepEqual(await command('play', { itemId: String(id) }), {
    status: 'ok',
    message: 'Play command sent to Torva',
    itemId: id,
    template: 'NewsHeadline/wrapper.html',
  });
  assert.deepEqual(await played, { itemId: id });
  // The array is evaluated from left to right, so the controller is listening before the update is
  // posted.
  const [changed] = await Promise.all([
    next('playlist:update', controller),
    post('playlist/update', { id, f0: 'Bea' }),
  ]);
  assert.equal((changed as { f0: string }[])[0]!.f0, 'Bea');
  // From here the controller refuses. The markup shows the difference between the two ways out:
  // JSON carries the reason unchanged, while the page for a key must escape it.
  whyNot = 'No name yet: <b>Headline</b>';
  assert.deepEqual(await command('play', { itemId: id }), { status: 'error', error: whyNot });
  const refusedKey = await untilAnswered(() => fetch(`${server.url}/api/streamdeck/play?${token}`));
  assert.equal(refusedKey.status, 409);
  assert.match(await refusedKey.text(), /No name yet: &lt;b&gt;Headline/);
  controller.close();

  // `get` sends the account's headers here too, and the first two are still 401: this route wants
  // the token itself. Id 0 is turned down as no id at all (400), while 999 could be one but finds
  // no playlist (404).
  const refused: [string, number, string][] = [
    ['streamdeck/brand', 401, 'Token required'],
    ['streamdeck/play?token=wrong', 401, 'Invalid token'],
    [`torvaconnect/values?${token}&playlistId=0`, 400, 'playlistId required'],
    [`torvaconnect/values?${token}&playlistId=999`, 404, 'Playlist not found'],
  ];
  for (const [path, status, error] of refused) {
    assert.deepEqual(await get(path), { status, answer: { status: 'error', error } });
  }
});

test('profiles open the address they came from, or this computer', async () => {
  const download = async (path: string) => {
    const answer = await fetch(`${server.url}/api/streamdeck/${path}`, { headers: ada.headers });
    assert.equal(answer.headers.get('content-type'), 'application/zip');
    return answer.headers.get('content-disposition');
  };
  assert.equal(await download('profile'), 'attachment; filename="Torva Satellite Control.streamDeckProfile"');
  assert.equal(await download('profile/local'), 'attachment; filename="Torva Local.streamDeckProfile"');
});

test('one palette colours the news graphics of a rundown, on every page that shows them', async () => {
  const render = await connectPage(server.url, { renderToken: ada.render_token });
  const setting = 'settings/news-suite-package';
  assert.deepEqual((await get(setting)).answer.colours, defaultColours);

  const told = next('news-suite-package:change', render);
  // Saved empty, just so that a rundown of this name exists to take the colours.
  await post('playlist/save', { filename: 'Evening Show', playlist: [] });
  // The folder and the extension, in capitals or not, are dropped: "a/Evening Show.JSON" reaches
  // the rundown loaded below as "Evening Show".
  await post(setting, { colours: colourSchemes.Signal, filename: 'a/Evening Show.JSON' });
  assert.deepEqual(await told, { colours: colourSchemes.Signal, playlistId: null });
  assert.deepEqual((await get('playlist/load?file=Evening%20Show')).answer.newsSuitePalette, colourSchemes.Signal);
  const byToken = await get(`render-settings/news-suite-package/${ada.render_token}`);
  assert.deepEqual(byToken.answer.colours, colourSchemes.Signal);

  const update = next('update', render);
  // The request names no colours; the server has to add the saved palette to the event by itself.
  await post('update', { template: 'NewsTicker/wrapper.html', itemId: '1' });
  const { newsSuitePalette, newsSuitePlaylistId } = (await update) as Record<string, unknown>;
  assert.deepEqual([newsSuitePalette, newsSuitePlaylistId], [colourSchemes.Signal, null]);
  render.close();

  // The first body has two mistakes, and the colour is the one reported, so colours are checked
  // before the id. An id of 1.5 fails as a number; 999 passes that check and fails only on saving.
  const wrong: [string, object, number, string][] = [
    [setting, { colours: { ground: 'blue' }, playlistId: 'abc' }, 400, 'Colour "ground" must be written as #rrggbb.'],
    [setting, { colours: {}, playlistId: 1.5 }, 400, 'Invalid playlistId.'],
    [setting, { colours: {}, playlistId: 999 }, 500, 'Unable to save News Suite package colours.'],
    ['update', { template: 'NewsBadge/x', newsSuitePlaylistId: 0 }, 400, 'Unable to load rundown colours.'],
  ];
  for (const [path, body, status, error] of wrong) {
    assert.deepEqual(await post(path, body), { status, answer: { status: 'error', error } });
  }
  assert.equal((await get('render-settings/news-suite-package/unknown')).status, 404);
});

test('a data source that leads to this computer is refused, and its key never shown', async () => {
  // The address is the test server's own. Creating the source succeeds, since the host is judged
  // only when the source is used, by both actions below.
  const created = await post('api-sources', { name: 'Feed', url: `${server.url}/api/version`, auth: 'hidden' });
  assert.equal(created.status, 201);
  const { id } = created.answer.source!;
  for (const action of ['test', 'data']) {
    assert.deepEqual(await get(`api-sources/${id}/${action}`), {
      status: 400,
      answer: { error: 'Host is not allowed' },
    });
  }
  assert.doesNotMatch(JSON.stringify([created, await get('api-sources')]), /hidden|sealed/);
  // The same name is enough for a conflict, although the address differs.
  assert.deepEqual(await post('api-sources', { name: 'Feed', url: 'x' }), {
    status: 409,
    answer: { error: 'API source already exists' },
  });
});

test('a calendar tells its pages what changed', async () => {
  for (const scope of ['personal', 'team']) {
    const saved = next('playlist-scheduler:update');
    const block = { scope, dateKey: '2030-01-01', slot: 3, playlist: [] };
    const { id } = (await post('playlist-scheduler/block', block)).answer;
    // `serverTime` differs from run to run, so it is taken out before the comparison. The block
    // named no last day, and gets its first day as `endDateKey`.
    const { serverTime, ...update } = (await saved) as Record<string, unknown>;
    assert.deepEqual(update, { type: 'block-saved', id, dateKey: '2030-01-01', slot: 3, endDateKey: '2030-01-01' });
  }
  const byToken = await fetch(`${server.url}/api/playlist-scheduler?scope=personal&startDate=2030-01-01`, {
    headers: { 'X-Render-Token': ada.render_token },
  });
  // Two blocks were saved for this day, but the team's must not turn up among the personal ones.
  assert.equal(((await byToken.json()) as { blocks: [] }).blocks.length, 1);
});
