/*
 * Runs real services behind Express servers on the loopback and checks what they tell each other,
 * what they refuse and what reaches the player. A helper starts a desktop whose hooks write into
 * arrays and leave the operator's question open until the test decides it. Another sends plain
 * HTTP requests from a chosen loopback address, so that one computer can act as many. Where
 * waiting matters the tests move the clock themselves, and several expected values depend on the
 * requests made before them.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import express from 'express';
import { passingTime } from '../../../../tests/support/passingTime.ts';
import { neverGiveUp } from '../../../../tests/support/patience.ts';
import { APPROVE_FIRST, type MusicPairingRequest } from '../../../shared/musicDevices.ts';
import { ErrorHandler } from '../../middleware/ErrorHandler.ts';
import type { Decision } from './Approvals.ts';
import { GROUP } from './Discovery.ts';
import { MusicNetworkService } from './MusicNetworkService.ts';
import { PLAYER_PATIENCE_MS } from './requestPeer.ts';

// Every desktop of these tests has the loopback for its network: nothing leaves this computer.
const loopback = [{ address: '127.0.0.1', netmask: '255.0.0.0', family: 'IPv4', internal: false }];
const interfaces = () => ({ lo: loopback as NetworkInterfaceInfo[] });

/** A desktop with an open player, and everything that its player was told. */
async function startNode(t: TestContext, discoveryPort?: number) {
  const told: unknown[] = [];
  const asked: { asker: MusicPairingRequest; decide(decision: Decision): void }[] = [];
  const node = {
    told,
    asked,
    player: { roomName: 'music_1' } as { roomName: string } | undefined,
  };
  // The hooks read the node afresh at each call, so a test closes the player by setting it to
  // undefined.
  const network = new MusicNetworkService({
    hooks: {
      getPlayer: () => node.player,
      deliverCommand: (_player, command) => told.push(command),
      deliverState: (_roomName, state) => told.push(state),
      // The question stays open until the test calls decide, as with an operator who hasn't
      // answered yet.
      askOperator: (_player, asker) => new Promise((decide) => asked.push({ asker, decide })),
    },
    discovery: discoveryPort ? { port: discoveryPort, interfaces } : undefined,
  });
  const app = express().use(express.json());
  app.use('/api/music-network', (request, response) => network.handle(request, response));
  app.use(ErrorHandler.handle());
  const server = createServer(app).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Closing the server alone would wait for connections that are still open, so these are cut as
  // well.
  t.after(() => {
    network.close();
    server.close().closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  // Object.assign extends the very object that the hooks look at; a spread copy would leave later
  // changes of the player unseen by them.
  return Object.assign(node, { network, port, url: `http://127.0.0.1:${port}/api/music-network` });
}

test('desktops find each other, pair after a yes, and each controls and follows the other', async (t) => {
  neverGiveUp(t, PLAYER_PATIENCE_MS);
  // Binding without a port lets the system choose a free one, which both desktops then share
  // through reuseAddr. This socket joins the group to overhear the adverts.
  const foreign = createSocket({ type: 'udp4', reuseAddr: true }).bind();
  t.after(() => foreign.close());
  await once(foreign, 'listening');
  foreign.addMembership(GROUP, '127.0.0.1');
  const discoveryPort = foreign.address().port;
  const [gallery, studio] = await Promise.all([startNode(t, discoveryPort), startNode(t, discoveryPort)]);
  gallery.network.start(gallery.port);
  // Only the gallery has started so far, so the first message is its own.
  const [advert] = (await once(foreign, 'message')) as [Buffer];
  assert.deepEqual(JSON.parse(advert.toString()), gallery.network.info());
  // Listens before the studio starts, or its advert could arrive before anybody waits for it.
  const heard = once(gallery.network, 'changed');
  studio.network.start(studio.port);
  await heard;
  // The gallery's first advert went out before the studio was listening, so it is sent again. The
  // loop below checks the list, as a "changed" alone doesn't say that the gallery was found.
  gallery.network.announce();
  while (studio.network.devices('music_1').length === 0) await once(studio.network, 'changed');
  const [found] = studio.network.devices('music_1');
  assert.deepEqual(found, {
    deviceId: `lan:${gallery.network.nodeId}`,
    name: gallery.network.info().name,
    platform: `127.0.0.1:${gallery.port}`,
    network: true,
    paired: false,
  });

  const connect = () => studio.network.connect(found!.deviceId, 'music_1');
  const command = { action: 'volume', value: 0.5 };
  // Refused in the studio itself: without a pairing for this room, no request is sent.
  await assert.rejects(
    studio.network.command('music_1', found!.deviceId, command),
    /Connect to this music player first/,
  );
  await assert.rejects(connect(), { message: APPROVE_FIRST });
  // The repeated request joins the question that is still open, which is why the gallery's
  // operator was asked once.
  await assert.rejects(connect(), { message: APPROVE_FIRST });
  const [{ asker, decide }] = gallery.asked as [(typeof gallery.asked)[0]];
  assert.deepEqual([asker.nodeId, asker.address, gallery.asked.length], [studio.network.nodeId, '127.0.0.1', 1]);
  decide(true);
  await connect();
  assert.equal(studio.network.devices('music_1')[0]!.paired, true);

  await studio.network.command('music_1', found!.deviceId, command);
  // One pairing serves both directions: the gallery commands the studio without a connect of its
  // own.
  await gallery.network.command('music_1', `lan:${studio.network.nodeId}`, { action: 'next' });
  assert.deepEqual([gallery.told, studio.told], [[command], [{ action: 'next', value: undefined }]]);
  await assert.rejects(
    studio.network.command('music_2', found!.deviceId, command),
    /Connect to this music player first/,
  );
  // Emptied in place, because the hook keeps pushing into this same array.
  studio.told.length = 0;
  // The first call starts sending second 0, and the next 19 only replace the waiting state. When
  // that request ends, the newest is 19 and goes out next; 1 to 18 are never sent. The state of
  // music_2 is skipped, as the pairing belongs to music_1.
  for (let second = 0; second < 20; second += 1) gallery.network.publishState('music_1', { second });
  gallery.network.publishState('music_2', { second: 'of another room' });
  while (studio.told.length < 2) await setTimeout(5);
  const { name } = gallery.network.info();
  assert.deepEqual(
    studio.told,
    [0, 19].map((second) => ({ second, deviceId: found!.deviceId, name })),
    'what came while the first was on its way is told by the newest',
  );
});

/** Asks as a computer of this address would, and answers the status and what it was told. */
async function ask(from: string, url: string, body?: object, token = '') {
  const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` };
  const asked = request(url, { method: body ? 'POST' : 'GET', headers, localAddress: from });
  asked.end(body && JSON.stringify(body));
  const [response] = (await once(asked, 'response')) as [IncomingMessage];
  const told = JSON.parse((await response.setEncoding('utf8').toArray()).join('')) as {
    error?: string;
    token?: string;
  };
  return { status: response.statusCode!, ...told };
}

test('whoever has no yes, or no token from it, learns nothing and changes nothing', async (t) => {
  const node = await startNode(t);
  const nodeId = randomUUID();
  const asker = { nodeId, name: 'Studio', port: 9156 };
  const command = { nodeId, type: 'command', action: 'next' };
  const connect = async (from = '127.0.0.1', body: object = asker) => {
    const { status, token } = await ask(from, `${node.url}/connect`, body);
    // Gives the token after a pairing and the bare status otherwise, so one value tells both
    // outcomes apart.
    return token ?? status;
  };
  const rpc = async (token: string, body: object = command, from = '127.0.0.1') =>
    (await ask(from, `${node.url}/rpc`, body, token)).status;

  // The first connect opens a question and gets 409. The text "undefined" is tried as a token
  // because an absent one could turn into it.
  assert.deepEqual([await connect(), await rpc(''), await rpc('undefined')], [409, 403, 403]);
  node.asked[0]!.decide(false);
  assert.equal(await connect(), 403);
  assert.equal(await connect('127.0.0.2'), 409);
  node.asked[1]!.decide(true);
  assert.equal(await connect(), 403, 'the yes was for another address');
  const token = await connect('127.0.0.2');
  assert.match(String(token), /^[\da-f]{64}$/);
  // The pairing used up the yes, so this opens a third question.
  assert.equal(await connect('127.0.0.2'), 409, 'one yes pairs once');

  // The first three differ from a good request in address, token or node id and get 403. The next
  // two come from the paired computer but carry an unknown action or a state that is no object,
  // and get 400. Only the last is in order.
  const attempts: [status: number, given: string, body?: object, from?: string][] = [
    [403, String(token), command, '127.0.0.1'],
    [403, 'f'.repeat(64)],
    [403, String(token), { ...command, nodeId: randomUUID() }],
    [400, String(token), { ...command, action: 'explode' }],
    [400, String(token), { nodeId, type: 'state', state: 'a text' }],
    [200, String(token)],
  ];
  for (const [status, given, body = command, from = '127.0.0.2'] of attempts) {
    assert.equal(await rpc(given, body, from), status, JSON.stringify(body));
  }
  assert.deepEqual(node.told, [{ action: 'next', value: undefined }]);
  node.player = undefined;
  assert.deepEqual([await rpc(String(token), command, '127.0.0.2'), await connect('127.0.0.3')], [409, 409]);
  assert.equal(node.asked.length, 3);
});

test('who asks too often waits for a minute, and a few questions at a time reach the operator', async (t) => {
  const pass = passingTime(t);
  const node = await startNode(t);
  const connect = async (from: string, nodeId: string = randomUUID()) =>
    (await ask(from, `${node.url}/connect`, { nodeId, port: 9156 })).status;
  const ids = [randomUUID(), randomUUID(), randomUUID()];
  const statuses: number[] = [];
  for (let times = 0; times < 40; times += 1) statuses.push(await connect('127.0.0.1', ids[times % 3]));
  // The first two ids open questions, and the third gets 429 because one address may hold two. Ids
  // one and two then repeat their open questions with 409. From the sixth try on all get 429, even
  // those two, so by then the number of tries counts.
  assert.deepEqual(statuses, [409, 409, 429, 409, 409, ...Array(35).fill(429)]);

  const others: number[] = [];
  for (let last = 2; last < 26; last += 1) others.push(await connect(`127.0.0.${last}`));
  assert.deepEqual(others, [409, 409, 409, ...Array(21).fill(429)], 'one computer alone keeps nobody else out');
  assert.equal(node.asked.length, 5);
  // Undefined is neither yes nor no: it frees the places without accepting or refusing anybody.
  for (const { decide } of node.asked) decide(undefined);
  assert.equal(await connect('127.0.0.30'), 429, 'too many tried within a minute');
  pass(60_001);
  // The same id as at the start is asked about again, since its first question ended without an
  // answer and left no refusal behind.
  assert.equal(await connect('127.0.0.1', ids[0]), 409);
  assert.equal(node.asked.length, 6, 'a player that closed before the answer is asked anew');
});

test('only desktops of private networks are listed, while they are heard of', async (t) => {
  const pass = passingTime(t);
  const { network, port } = await startNode(t);
  // Needs a node id of its own, because a desktop doesn't list itself.
  const info = { ...network.info(), nodeId: randomUUID(), port: 9156 };
  const foreign: [object, string][] = [
    [info, '192.0.2.7'],
    [info, '172.32.0.1'],
    [{ ...info, protocol: 'torva-music-2' }, '10.0.0.7'],
    [{ ...info, nodeId: network.nodeId }, '10.0.0.7'],
    [{ ...info, nodeId: 'x' }, '10.0.0.7'],
    [{ ...info, port: 80 }, '10.0.0.7'],
    [{ ...info, port: '9156' }, '10.0.0.7'],
  ];
  for (const [told, address] of foreign) assert.equal(network.remember(told, address), false, JSON.stringify(told));
  for (let peers = 0; peers < 128; peers += 1) {
    assert.ok(network.remember({ ...info, nodeId: randomUUID() }, '::ffff:10.0.0.7'));
  }
  // This description is valid and new, but 128 desktops are listed already and the list takes no
  // more.
  assert.equal(network.remember(info, '10.0.0.7'), false);
  assert.equal(network.devices('music_1').length, 128);
  pass(20_000);
  assert.deepEqual(network.devices('music_1'), []);

  const entered: [string, RegExp][] = [
    ['192.0.2.7', /Enter a private IPv4 address/],
    ['localhost', /Enter a private IPv4 address/],
    ['10.0.0.300', /Enter a private IPv4 address/],
    ['127.0.0.1:80', /Invalid LAN address/],
    [` 127.0.0.1:${port} `, /This address is this computer/],
  ];
  for (const [address, error] of entered) await assert.rejects(network.addAddress(address), error);
});

test('a desktop that was added by its address stays, however long the yes there takes', async (t) => {
  neverGiveUp(t, PLAYER_PATIENCE_MS);
  // Date and setInterval stand still until the test ticks them, while the requests between the
  // desktops run over real connections.
  t.mock.timers.enable({ apis: ['Date', 'setInterval'], now: Date.now() });
  // Without a discovery port nobody announces anything, so only the regular questions to added
  // addresses can keep the gallery listed.
  const [gallery, studio] = await Promise.all([startNode(t), startNode(t)]);
  for (const { network, port } of [gallery, studio]) network.start(port);
  const targetId = await studio.network.addAddress(`127.0.0.1:${gallery.port}`);
  const connect = () => studio.network.connect(targetId, 'music_1');
  await assert.rejects(connect(), { message: APPROVE_FIRST });
  for (let seconds = 0; seconds < 60; seconds += 5) {
    t.mock.timers.tick(5000);
    // The tick's own "changed" has fired before this line listens, so this one comes from the
    // gallery's answer. Twelve rounds make 60 seconds, well past the 20 after which a silent
    // desktop is gone from the list.
    await once(studio.network, 'changed');
  }
  gallery.asked[0]!.decide(true);
  assert.equal(await connect(), true);
});

test('another version, a peer that says too much and one that says nothing end a request in plain words', async (t) => {
  const { network } = await startNode(t);
  // Taken in order, one for each request: text that isn't JSON, valid JSON that is too long, and
  // undefined, for which the peer never answers.
  const answers = ['<html>', JSON.stringify('x'.repeat(40_000)), undefined];
  const peer = createServer((_request, response) => {
    const answer = answers.shift();
    if (answer) response.end(answer);
  }).listen(0, '127.0.0.1');
  await once(peer, 'listening');
  // The third response is never ended, so its connection has to be cut for the server to close.
  t.after(() => peer.close().closeAllConnections());
  const address = `127.0.0.1:${(peer.address() as AddressInfo).port}`;
  for (const error of [
    /Update both computers/,
    /Music response too large/,
    /The other music player is not reachable/,
  ]) {
    await assert.rejects(network.addAddress(address), error);
  }
});
