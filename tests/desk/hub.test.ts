/*
 * Checks with bare sockets and HTTP calls, and no browser, which pages hear what one sender says,
 * who is refused, and that malformed, oversized or unread traffic costs the page concerned its
 * connection and not the others theirs. Pages connect with an account's token, a render token or
 * nothing, which decides whose events reach them. Since silence can't be waited for, many tests
 * send a later event that has to arrive and then look at what came before it.
 */
import assert from 'node:assert/strict';
import type { Duplex } from 'node:stream';
import { after, before, test } from 'node:test';
import { io, type Socket } from 'socket.io-client';
import {
  ask,
  connectPage,
  postJson,
  registerAccount,
  signInAdmin,
  type TestAccount,
  WITH_ADMIN,
} from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let ann: TestAccount;
let ben: TestAccount;
before(async () => {
  server = await startTestServer({ env: WITH_ADMIN });
  ann = await registerAccount(server.url, 'ann@example.com');
  ben = await registerAccount(server.url, 'ben@example.com');
});
after(() => server.stop());

/**
 * Without an account no headers go along, and the server treats the sender as a guest.
 */
const update = (body: object, account?: TestAccount) => postJson(`${server.url}/api/update`, body, account?.headers);

const teamOf = async (account: TestAccount) => {
  const headers = { 'X-Render-Token': account.render_token };
  const answer = await fetch(`${server.url}/api/teams/active-by-token`, { headers });
  return ((await answer.json()) as { team: { broadcast_token: string } }).team.broadcast_token;
};
/**
 * Call it before the action that causes the event: one that came earlier is missed, and the
 * promise stays open.
 */
const next = (page: Socket, event: string) => new Promise<Record<string, unknown>>((heard) => page.once(event, heard));

/** All that a page hears, and a way to wait until everything sent before has arrived. */
function listen(page: Socket) {
  const heard: [string, unknown][] = [];
  page.onAny((event, payload) => heard.push([event, payload]));
  return { heard, names: () => heard.map(([event]) => event) };
}

/** Events of one sender arrive in order: when this one is there, so is everything before it. */
async function settle(account: TestAccount, pages: Socket[]): Promise<void> {
  const arrived = pages.map((page) => new Promise<void>((done) => page.on('update', (state) => state.end && done())));
  await update({ end: true }, account);
  // This second mark goes out as a guest's. The first test relies on it to see that a page with a
  // forged token gets none.
  await update({ end: true });
  await Promise.all(arrived);
}

test('one update reaches every page of the account once, whatever rooms it is in, and nobody else', async () => {
  const own = await Promise.all([
    ...Array.from({ length: 200 }, () => connectPage(server.url, { renderToken: ann.render_token })),
    ...Array.from({ length: 5 }, () => connectPage(server.url, { token: ann.token })),
  ]);
  const others = [
    await connectPage(server.url, { renderToken: ben.render_token }),
    await connectPage(server.url, { token: ben.token }),
    await connectPage(server.url, { renderToken: 'forged' }),
    await connectPage(server.url),
  ];
  const ownHeard = own.map(listen);
  const othersHeard = others.map(listen);
  // The update names output 2 and asks for broadcast, so a page could qualify for it both through
  // the account and through its team. The two fields steer the delivery and are gone from the
  // state that is passed on.
  const answer = await update(
    { template: 'RU3/x.html', itemId: '7', f0: 'Ann', renderTarget: 2, broadcast: true },
    ann,
  );
  assert.deepEqual(await answer.json(), {
    status: 'success',
    state: { template: 'RU3/x.html', itemId: '7', f0: 'Ann' },
  });
  await settle(ann, own);
  for (const { heard } of ownHeard) {
    assert.deepEqual(heard[0], ['update:render2', { template: 'RU3/x.html', itemId: '7', f0: 'Ann' }]);
    assert.equal(heard.length, 2);
  }
  for (const { names } of othersHeard) assert.ok(!names().includes('update:render2'));
  // Guests may play for each other, and not on an output that is nobody's.
  await others[2]!.emitWithAck('display:clock');
  assert.ok(!othersHeard[2]!.names().includes('update'));
  for (const page of [...own, ...others]) page.disconnect();
});

test("a team hears what its members broadcast, and a stranger's token opens no room", async () => {
  const [annTeam, benTeam] = [await teamOf(ann), await teamOf(ben)];
  const displays = await Promise.all([annTeam, benTeam].map((renderToken) => connectPage(server.url, { renderToken })));
  const heard = displays.map((display) => listen(display).heard);
  const foreign = await update({ f0: 'from ann', broadcast: true, teamBroadcastToken: benTeam }, ann);
  assert.equal(
    ((await foreign.json()) as { teamError: string }).teamError,
    'Broadcast token does not belong to this user',
  );
  // Former members keep a team's address.
  displays[1]!.emit('clear:all');
  const last = displays.map((display) => next(display, 'update'));
  await update({ f0: 'from ann', broadcast: true }, ann);
  await update({ f0: 'from ben', broadcast: true }, ben);
  await Promise.all(last);
  // Status messages are left out. What remains is one update for each team, which also proves that
  // neither the foreign token nor the display's clear:all got through.
  const updates = heard.map((events) => events.filter(([event]) => event !== 'broadcast:status'));
  assert.deepEqual(updates, [[['update', { f0: 'from ann' }]], [['update', { f0: 'from ben' }]]]);
  for (const display of displays) display.disconnect();
});

test('whoever is removed from a team hears it no more, also where he has been listening', async () => {
  const headers = ann.headers;
  const [, { team }] = await ask(server.url, 'POST /api/teams', headers, { name: 'Newsroom' });
  const members = `/api/teams/${team.id}/members`;
  const [, { invitation }] = await ask(server.url, `POST ${members}/invite`, headers, { email: ben.email });
  await ask(server.url, 'POST /api/teams/invitations/accept', ben.headers, { token: invitation.token });
  await ask(server.url, `POST /api/teams/switch/${team.id}`, ben.headers);
  const controller = await connectPage(server.url, { token: ben.token });
  const { heard } = listen(controller);
  const member = next(controller, 'update');
  await update({ f0: 'for members', broadcast: true }, ann);
  await member;
  await ask(server.url, `DELETE ${members}/${ben.id}`, headers);
  await update({ f0: 'among ourselves', broadcast: true }, ann);
  // Ben's own update is sent after 'among ourselves', so had that one been passed on to him, it
  // would stand in `heard` as well. The clear:all there belongs to his removal.
  const own = next(controller, 'update');
  await update({ f0: 'from ben' }, ben);
  await own;
  assert.deepEqual(heard, [
    ['update', { f0: 'for members' }],
    ['clear:all', {}],
    ['update', { f0: 'from ben' }],
  ]);
  controller.disconnect();
});

test('a team display that comes late sees what is live, and nothing once the team is off the air', async () => {
  const token = await teamOf(ann);
  const controller = await connectPage(server.url, { token: ann.token });
  const stageTimer = (body: object) =>
    postJson(`${server.url}/api/stage-timer/update`, { teamBroadcastToken: token, ...body }, ann.headers);
  assert.equal((await stageTimer({ active: true, state: [] })).status, 400);
  assert.equal((await stageTimer({ active: true, state: { rows: 'x'.repeat(1_000_000) } })).status, 413);
  assert.deepEqual(await (await stageTimer({ active: true, state: { left: 5 } })).json(), { status: 'active' });
  const prompted = next(controller, 'prompter:update');
  // Wrong values are brought into range or replaced: size 500 becomes 180, ratio -1 becomes 0,
  // speed 'x' becomes 50, and 'yes' doesn't count as true, so nothing runs. The missing owner is
  // taken from the source. `generatedAt` can't be foretold and is set aside before comparing.
  controller.emit('prompter:update', { fontSize: 500, speed: 'x', scrollRatio: -1, running: 'yes', sourceId: 's' });
  const { generatedAt, ...prompter } = await prompted;
  assert.deepEqual(prompter, {
    type: 'torva-prompter-state',
    teamToken: token,
    sourceId: 's',
    ownerId: 's',
    rowId: '',
    scrollRatio: 0,
    fontSize: 180,
    speed: 50,
    running: false,
  });

  // Connected by hand, because the replay may follow the connection at once; the listeners below
  // are attached before anything can come in.
  const late = io(server.url, { auth: { renderToken: token }, transports: ['websocket'], forceNew: true });
  const replayed = await Promise.all(
    ['broadcast:status', 'stage-timer:update', 'prompter:update'].map((e) => next(late, e)),
  );
  assert.deepEqual(replayed[0], { active: true });
  assert.equal(replayed[1]?.left, 5);
  assert.equal(replayed[2]?.fontSize, 180);

  const off = next(late, 'broadcast:status');
  // The controller still says it is active, but for another token. For this team that means its
  // broadcast has ended.
  controller.emit('broadcast:status', { active: true, token: 'of another team' });
  assert.deepEqual(await off, { active: false });
  for (const page of [controller, late]) page.disconnect();
});

test('what a member has on air for a team leaves with him, and what the others have stays', async () => {
  // Fails with the server's own words when an answer isn't 200. A body can be read only once, so
  // the message is made from a clone.
  const tell = async (path: string, body: object = {}, { headers } = ann, method = 'POST') => {
    const json = { 'Content-Type': 'application/json', ...headers };
    const answer = await fetch(server.url + path, { method, headers: json, body: JSON.stringify(body) });
    assert.equal(answer.status, 200, `${path}: ${await answer.clone().text()}`);
    return answer.json();
  };
  const { team } = (await tell('/api/teams', { name: 'Studio' })) as { team: { id: number; broadcast_token: string } };
  const here = { teamBroadcastToken: team.broadcast_token };
  const display = await connectPage(server.url, { renderToken: team.broadcast_token });
  const { heard } = listen(display);
  const play = async (account: TestAccount) => {
    await tell('/api/stage-timer/update', { ...here, active: true, state: {} }, account);
    const graphic = { itemId: account.email, template: 'RU3/x.html', animation: 'animate-in' };
    const shown = next(display, 'update');
    await tell('/api/update', { ...graphic, ...here, broadcast: true }, account);
    await shown; // what is heard and what is answered come by different ways
  };
  await play(ann);
  const members = `/api/teams/${team.id}/members`;
  // Three ways to go: ending the broadcast, being removed, and leaving. Ann's graphic is on air
  // throughout, so the single animate-out for Ben's item shows that hers was left alone.
  for (const leave of [
    () => tell('/api/stage-timer/update', { ...here, active: false }, ben),
    () => tell(`${members}/${ben.id}`, {}, ann, 'DELETE'),
    () => tell(`/api/teams/${team.id}/leave`, {}, ben),
  ]) {
    // Ben is added in the first round and again in the third, after his removal; in the second he
    // still belongs, as he had only gone off the air. The account object can serve as fetch
    // options because of its `headers`.
    const isMember = ((await (await fetch(server.url + members, ann)).json()) as { members: unknown[] }).members.length;
    if (isMember < 2) await tell(`${members}/add`, { email: ben.email });
    await play(ben);
    // Empties the very array that `listen` fills, so the count below covers the leaving alone.
    heard.length = 0;
    const out = next(display, 'update');
    await leave();
    assert.deepEqual(await out, { itemId: ben.email, template: 'RU3/x.html', animation: 'animate-out' });
    assert.equal(heard.length, 1);
  }
  const cleo = await registerAccount(server.url, 'cleo@example.com');
  await tell(`${members}/add`, { email: cleo.email });
  await play(cleo);
  const out = next(display, 'update');
  await ask(server.url, `DELETE /api/admin/users/${cleo.id}`, await signInAdmin(server.url));
  assert.equal((await out).animation, 'animate-out');
  // Her desktop doesn't know it yet.
  const guest = await connectPage(server.url);
  // Had the refused update gone out to guests instead, this would hear 'for members' first.
  const first = next(guest, 'update');
  const refused = await update({ f0: 'for members', ...here, broadcast: true }, cleo);
  assert.ok(((await refused.json()) as { teamError?: string }).teamError);
  await update({ f0: 'for guests' });
  assert.deepEqual(await first, { f0: 'for guests' });
  guest.disconnect();

  const cleared = next(display, 'clear:all');
  await tell(`/api/teams/${team.id}`, {}, ann, 'DELETE');
  await cleared;
  display.disconnect();
});

test('what one page tells reaches exactly those it concerns', async () => {
  const render = await connectPage(server.url, { renderToken: ann.render_token });
  const controller = await connectPage(server.url, { token: ann.token });
  const forged = await connectPage(server.url, { token: 'forged' });
  const display = await connectPage(server.url, { localDisplay: true });

  const stopped = next(controller, 'item:auto-stop');
  render.emit('item:auto-stop', { itemId: 7 });
  assert.deepEqual(await stopped, { itemId: '7', reason: 'render-auto-stop' });

  // A sender's events stay in order: what is refused would have come before the size.
  const { names } = listen(display);
  const size = next(display, 'template:size');
  // A page with a forged token may not speak to the stage, and a size without an item is dropped.
  // Item 0 is a real id although it counts as false in a condition, so it has to pass.
  forged.emit('stage-timer:local-update', { left: 3 });
  forged.emit('template:size', {});
  forged.emit('template:size', { itemId: 0 });
  assert.deepEqual(await size, { itemId: 0 });
  assert.deepEqual(names(), ['template:size']);

  const shown = next(display, 'stage-timer:update');
  controller.emit('stage-timer:local-update', { left: 4 });
  assert.equal((await shown).transport, 'local');
  for (const page of [render, controller, forged, display]) page.disconnect();
});

test('controllers of an account are told its show, and nobody else is', async () => {
  const [controller, other, renderPage, stranger] = await Promise.all([
    connectPage(server.url, { token: ann.token }),
    connectPage(server.url, { token: ben.token }),
    connectPage(server.url, { renderToken: ann.render_token }),
    connectPage(server.url),
  ]);
  await update({ itemId: 7, template: 'RU3/x.html', f0: 'News', animation: 'animate-in', renderTarget: 1 }, ann);
  // The show arrives as pairs of key and item. The number 7 has become the key '7', and the item
  // lists the outputs it is on, here [1].
  const [[key, item]] = (await controller.emitWithAck('show:join')).items;
  assert.deepEqual([key, item.command.f0, item.outputs], ['7', 'News', [1]]);
  assert.deepEqual((await other.emitWithAck('show:join')).items, []);
  // The callback runs only if the server answers, which it must not do for these two.
  for (const page of [renderPage, stranger]) page.emit('show:join', () => assert.fail('It was told a show'));

  const cleared = next(controller, 'show');
  await postJson(`${server.url}/api/clear-all`, {}, ann.headers);
  assert.deepEqual((await cleared).order, []);

  const output = await connectPage(server.url, { token: ann.token, output: 1 });
  for (const [act, order] of [
    [() => update({ itemId: 7, template: 'RU3/x.html', animation: 'animate-in', renderTarget: 1 }, ann), ['7']],
    [() => output.emit('item:auto-stop', { itemId: '7' }), []],
  ] as const) {
    const told = next(controller, 'show');
    act();
    assert.deepEqual((await told).order, order, 'also an output without a token tells what ended there');
  }
  for (const page of [controller, other, renderPage, stranger, output]) page.disconnect();
});

test('who says who he is and is nobody is refused, and who says nothing is a guest', async () => {
  const outdated = { Cookie: 'token=outdated' };
  const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });
  // An outdated cookie is passed over, alone or beside a valid render token. A forged token in a
  // header is refused, except that a forged render token does no harm when the account's own
  // headers come with it.
  for (const [headers, status] of [
    [{}, 200],
    [outdated, 200],
    [bearer(ann.token), 200],
    [{ ...outdated, 'X-Render-Token': ann.render_token }, 200],
    [{ ...ann.headers, 'X-Render-Token': 'forged' }, 200],
    [{ 'X-Render-Token': 'forged' }, 401],
    [{ ...outdated, 'X-Render-Token': 'forged' }, 401],
    [bearer('forged'), 401],
  ] as [Record<string, string>, number][])
    for (const path of ['/api/update', '/api/clear-all']) {
      const answer = await postJson(server.url + path, { f0: 'x' }, headers);
      assert.equal(answer.status, status, `${path} ${JSON.stringify(headers)}`);
    }
});

test('whatever a stranger sends, the show goes on', async () => {
  // Neither property is a function, so turning this object into a text or a number throws. A
  // handler that does so without catching it would show up here.
  const hostile = { toString: 1, valueOf: 1 };
  const payloads = [null, 'x', [hostile], { itemId: hostile, layout: hostile, rowId: hostile, speed: hostile }];
  const events = ['colors:change', 'clear:all', 'template:size', 'item:auto-stop', 'render:reload', 'broadcast:status'];
  const displayEvents = ['stage-timer:update', 'stage-timer:local-update', 'stage-timer:layout-update'];
  const musicEvents = ['register', 'list', 'command', 'state'].map((what) => `music:device-${what}`);
  const networkEvents = ['status', 'add', 'connect'].map((what) => `music:network-${what}`);
  const prompterEvents = ['prompter:update', 'prompter:local-update'];
  const showEvents = ['show:join', 'air:shown', 'air:began', 'air:unseen'];
  for (const auth of [
    { renderToken: hostile },
    { token: hostile },
    { localDisplay: hostile },
    { localDisplay: true },
  ]) {
    const stranger = await connectPage(server.url, auth);
    for (const event of [
      ...events,
      ...displayEvents,
      ...musicEvents,
      ...networkEvents,
      ...prompterEvents,
      ...showEvents,
    ]) {
      for (const payload of payloads) stranger.emit(event, payload);
    }
    // Can be read, but not written out again to the displays that come later.
    const deep = `{"layout":"classic","sizing":${'['.repeat(20_000)}${']'.repeat(20_000)}}`;
    // Written as a finished packet, 2 being an event in Socket.IO's protocol, so the client need
    // not encode such depth itself.
    stranger.io.engine.write(`2["stage-timer:layout-update",${deep}]`);
    // An answer shows that the server got through what was sent above. The empty message below
    // costs this page its connection, and the connection made after the loop proves that new pages
    // are still let in.
    await stranger.emitWithAck('display:clock');
    const left = next(stranger, 'disconnect');
    stranger.io.engine.write(''); // a message without a word in it
    await left;
  }
  (await connectPage(server.url)).disconnect();
});

test('a page that sends more than any page has to say is cut off', async () => {
  const values = JSON.stringify(Array(60_000).fill(0));
  const page = await connectPage(server.url, { token: ann.token });
  const left = next(page, 'disconnect');
  page.io.engine.write(`2["template:size",{"itemId":1,"values":${values}}]`);
  await left;
  const stranger = await connectPage(server.url);
  const gone = next(stranger, 'disconnect');
  stranger.emit('colors:change', 'x'.repeat(300_000));
  await gone;

  const road = `${server.url}/socket.io/?EIO=4&transport=polling`;
  // Long polling by hand lets many messages share one request. The first answer is the digit 0
  // followed by JSON, hence the slice, and a record separator character stands between the
  // messages of a body.
  const { sid } = JSON.parse((await (await fetch(road)).text()).slice(1)) as { sid: string };
  const send = (messages: string[]) => fetch(`${road}&sid=${sid}`, { method: 'POST', body: messages.join('\x1e') });
  // '40' opens the connection, and the 500 events after it are taken. With 5,000 more the session
  // is ended, so the next request comes with an id that is no longer valid and gets 400.
  assert.equal((await send(['40', ...Array(500).fill('42["x"]')])).status, 200);
  await send(Array(5000).fill('42["x"]'));
  assert.equal((await send(['42["x"]'])).status, 400);
});

test('a page that takes nothing any more is let go, and the others hear everything', async () => {
  const output = { renderToken: ann.render_token };
  const pages = [{ token: ann.token }, output, output].map((auth) => connectPage(server.url, auth));
  const [talker, hearing, deaf] = await Promise.all(pages);
  // Pausing the raw stream beneath the WebSocket stops the reading altogether, so what is sent to
  // this page piles up on the way and then on the server's side.
  const { _socket: connection } = (deaf!.io.engine.transport as unknown as { ws: { _socket: Duplex } }).ws;
  // If clear:all got through to the deaf page first, its payload would win the race and the
  // comparison with 'let go' would fail.
  const outcome = Promise.race([next(deaf!, 'disconnect').then(() => 'let go'), next(deaf!, 'clear:all')]);
  connection.pause();
  const colour = 'x'.repeat(900_000);
  // 140 times 900,000 characters are 126 million, far more than a connection's own buffers usually
  // hold. Waiting for `hearing` in each round proves that it misses none and keeps the talker from
  // running ahead.
  for (let times = 0; times < 140; times += 1) {
    const heard = next(hearing!, 'colors:change');
    talker!.emit('colors:change', colour);
    await heard;
  }
  talker!.emit('clear:all');
  // Reading has to go on again, or the page would not notice that its connection has ended.
  connection.resume();
  assert.equal(await outcome, 'let go');
  for (const page of [talker!, hearing!]) page.disconnect();
});
