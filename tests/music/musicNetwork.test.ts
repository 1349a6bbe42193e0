/*
 * These tests run desktops on two joined computers and check that their music players find one
 * another, pair after a yes, and then pass commands and states both ways. A desk's listeners store
 * whatever its player is told, and the tests poll those fields with `until`. The first test fills
 * `desks`, and the next two go on with the same desktops, addresses and pairing, so the order
 * counts. The last test needs no joined computers: it links two servers of its own by address.
 */
import assert from 'node:assert/strict';
import { type EventEmitter, once } from 'node:events';
import { after, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { io, type Socket } from 'socket.io-client';
import {
  APPROVE_FIRST,
  type MusicDeviceListItem,
  type MusicEvents,
  type MusicPairingRequest,
  type MusicRequests,
} from '../../app/shared/musicDevices.ts';
import { connectPage, registerAccount } from '../support/accounts.ts';
import { startMusicPlayer } from '../support/devices/musicPlayer.ts';
import { type JoinedComputer, joinComputers, NO_COMPUTERS } from '../support/otherComputer.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

type Page = Socket<MusicEvents, MusicRequests>;

/** A desktop on a computer of its own, with an open music player. */
interface Desk {
  computer: JoinedComputer;
  server: TestServer;
  port: number;
  player: Page;
  /** The newest list that the player got. */
  devices: MusicDeviceListItem[];
  /** All that the player was told, besides lists. */
  heard: [string, unknown][];
  /**
   * Holds the latest request together with the callback that answers it. It stays after the
   * answer, so a test that waits for a new request has to delete the old one first.
   */
  pairing?: { request: MusicPairingRequest; decide(decision: { accept: boolean }): void };
}

/**
 * Without joined computers this is empty, and the three tests that need them skip themselves.
 */
const computers = joinComputers();
const desks: Desk[] = [];
after(async () => {
  for (const { player, server } of desks) {
    player.disconnect();
    // The servers run through the runners of their computers, so the computers are unplugged only
    // after all servers have stopped.
    await server.stop();
  }
  for (const computer of computers ?? []) computer.unplug();
});

/**
 * The id equals the name, which lets a page address the desktop as plain `gallery` later on.
 */
const register = (player: Page, name: string) => player.emitWithAck('music:device-register', { deviceId: name, name });

async function startDesk(computer: JoinedComputer, name: string): Promise<Desk> {
  const env = { HOST: '0.0.0.0', TORVA_MUSIC_DISCOVERY: 'true' };
  const server = await startTestServer({ desktop: true, env, runner: computer.runner });
  const port = Number(new URL(server.url).port);
  const url = await computer.lead(port);
  const { token } = await registerAccount(url, `${name}@example.com`);
  const player = (await connectPage(url, { token })) as Page;
  const desk: Desk = { computer, server, port, player, devices: [], heard: [] };
  // Listed before the registration is checked, so that `after` also stops a desktop whose
  // registration was refused.
  desks.push(desk);
  // The listeners stand before the registration, since a list may follow it at once.
  player.on('music:devices', (devices) => {
    desk.devices = devices;
  });
  player.on('music:pair-request', (request, decide) => {
    desk.pairing = { request, decide };
  });
  player.on('music:remote-command', (command) => desk.heard.push(['command', command]));
  player.on('music:remote-state', (state) => desk.heard.push(['state', state]));
  assert.deepEqual(await register(player, name), { ok: true });
  return desk;
}

/**
 * Looks again every 20 ms until the result is truthy. It has no time limit, and 0, an empty string
 * or null count as not found yet.
 */
async function until<Found>(look: () => Found | undefined | false): Promise<Found> {
  for (;;) {
    const found = look();
    if (found) return found;
    await setTimeout(20);
  }
}

/**
 * `network` marks the entries that come from another computer; a desk's own player is in the same
 * list without it.
 */
const neighbourOf = (desk: Desk) => until(() => desk.devices.find(({ network }) => network));

test('a desktop speaks to private networks only, and finds one that it comes into later', async (t) => {
  if (!computers) return t.skip(NO_COMPUTERS);
  const [first, second] = computers;
  first.setAddress('192.0.2.1');
  second.setAddress('192.0.2.2');
  const gallery = await startDesk(first, 'gallery');
  assert.equal(second.received(), 0);
  // The gallery is not started again: it has to notice the private address that its computer gets
  // while it runs.
  first.setAddress('10.213.7.1');
  await until(() => second.received() > 0);
  second.setAddress('10.213.7.2');
  const studio = await startDesk(second, 'studio');
  // Each desk gives the other one, so the gallery's find, with the studio's address and port,
  // comes first.
  const found = await Promise.all([gallery, studio].map(neighbourOf));
  assert.deepEqual(
    found.map(({ platform, paired }) => [platform, paired]),
    [
      [`10.213.7.2:${studio.port}`, false],
      [`10.213.7.1:${gallery.port}`, false],
    ],
  );
});

test('without a yes nobody outside learns what plays or changes it; with one each desktop controls the other', async (t) => {
  if (!computers) return t.skip(NO_COMPUTERS);
  const [gallery, studio] = desks as [Desk, Desk];
  // Each name is seen from the other side: `there` is the gallery as the studio lists it, `here`
  // the studio as the gallery lists it.
  const [there, here] = [await neighbourOf(studio), await neighbourOf(gallery)];
  const connect = () => studio.player.emitWithAck('music:network-connect', { targetId: there.deviceId });
  const next = { targetId: there.deviceId, action: 'next' } as const;
  // A command has no answer of its own, and its refusal comes as an event, so the listener has to
  // stand before the command goes out.
  const failed = new Promise((tell) => studio.player.once('music:network-error', tell));
  gallery.player.emit('music:device-state', { title: 'Secret' });
  studio.player.emit('music:device-command', next);
  assert.deepEqual(await failed, { error: 'Connect to this music player first.' });

  // The first try is refused at once but puts the request before the gallery. A second try while
  // nobody has decided gets the same refusal.
  assert.deepEqual(await connect(), { error: APPROVE_FIRST });
  const { request, decide } = await until(() => gallery.pairing);
  assert.equal(request.address, '10.213.7.2');
  assert.deepEqual(await connect(), { error: APPROVE_FIRST });
  decide({ accept: true });
  // Messages of one connection arrive in order, so the answer to this registration shows that the
  // server has taken in the decision.
  await register(gallery.player, 'gallery'); // comes after the yes
  assert.deepEqual(await connect(), { ok: true });

  const heardOf = (desk: Desk, sought: string) => until(() => desk.heard.find(([what]) => what === sought));
  // Emptied so that nothing heard before the pairing can satisfy `heardOf`.
  for (const desk of desks) desk.heard.length = 0;
  studio.player.emit('music:device-command', next);
  // Only the studio asked and only the gallery agreed, yet the command in the other direction must
  // work too. What arrives no longer carries the `targetId`.
  gallery.player.emit('music:device-command', { targetId: here.deviceId, action: 'volume', value: 0.3 });
  assert.deepEqual(await heardOf(gallery, 'command'), ['command', { action: 'next' }]);
  assert.deepEqual(await heardOf(studio, 'command'), ['command', { action: 'volume', value: 0.3 }]);
  // Drops the volume command, because the comparison below wants the state to be the only entry.
  studio.heard.length = 0;
  gallery.player.emit('music:device-state', { title: 'Regatta' });
  // The state arrives with the id and name under which the studio lists the gallery, not with
  // those the gallery registered.
  const state = { title: 'Regatta', deviceId: there.deviceId, name: there.name };
  await until(() => studio.heard.length > 0);
  assert.deepEqual(studio.heard, [['state', state]]);
});

test('a page on another computer becomes a remote control after a yes, and hears nothing before', async (t) => {
  if (!computers) return t.skip(NO_COMPUTERS);
  const [gallery] = desks as [Desk];
  const address = await computers[1].lead(gallery.port, '10.213.7.1');
  const open = async (extraHeaders = {}) => {
    // `forceNew` gives each page a connection of its own; without it pages with the same address
    // could share one.
    const page: Page = io(address, { transports: ['websocket'], forceNew: true, reconnection: false, extraHeaders });
    const heard: unknown[] = [];
    // Listens before the connection stands, so that an empty `heard` really means that nothing
    // came.
    page.onAny((event) => heard.push(event));
    await new Promise<void>((done, fail) => page.once('connect', done).once('connect_error', fail));
    t.after(() => page.disconnect());
    return { page, heard };
  };
  const phone = { deviceId: 'drawn by the phone', name: 'Phone' };
  // Each header alone has to be enough for a refusal. The connection itself succeeds, and the
  // refusal comes as the answer to the registration.
  for (const headers of [
    { Origin: 'http://example.com' },
    { Host: 'example.com' },
    { 'Sec-Fetch-Site': 'cross-site' },
  ]) {
    const { page } = await open(headers);
    assert.deepEqual(await page.emitWithAck('music:device-register', phone), { error: 'LAN music access only' });
  }

  const { page, heard } = await open();
  // The studio's request from the test before is still here and would end the wait below at once.
  delete gallery.pairing;
  gallery.heard.length = 0;
  page.emit('music:device-command', { targetId: 'gallery', action: 'next' });
  page.emit('music:device-list');
  // Not awaited yet: unlike `music:network-connect`, this answer is held back until somebody
  // decides.
  const admitted = page.emitWithAck('music:device-register', phone);
  const { request, decide } = await until(() => gallery.pairing);
  assert.deepEqual(request, { nodeId: phone.deviceId, name: 'Phone', address: '10.213.7.2' });
  gallery.player.emit('music:device-state', { title: 'Secret' });
  const isSecret = ([, told]: [string, unknown]) => (told as { title?: string }).title === 'Secret';
  // The gallery's player hears its own state back. Once it has, the state has been passed on, and
  // the phone's silence can be judged.
  await until(() => gallery.heard.some(isSecret));
  assert.ok(!gallery.heard.some(([what]) => what === 'command'));
  assert.equal(heard.length, 0);
  decide({ accept: true });
  assert.deepEqual(await admitted, { ok: true });

  // A second connection with the same device id gets its ok without another decision.
  const again = await open();
  assert.deepEqual(await again.page.emitWithAck('music:device-register', phone), { ok: true });
  const listed = new Promise<MusicDeviceListItem[]>((tell) => again.page.once('music:devices', tell));
  again.page.emit('music:device-list');
  // For a network player this gives true, for one of the desktop itself its name. The expected
  // result is thus the gallery and the studio, without the phone.
  assert.deepEqual(
    (await listed).map(({ name, network }) => network || name),
    ['gallery', true],
  );
  again.page.emit('music:device-command', { targetId: 'gallery', action: 'pause' });
  await until(() => gallery.heard.some(([what]) => what === 'command'));
  gallery.player.emit('music:device-state', { title: 'Regatta' });
  // `heard` belongs to the first page, so this shows that the page that waited for the yes now
  // gets states as well.
  await until(() => heard.includes('music:remote-state'));
});

test('a player that was added by its address does what it is told, and is followed', async (t) => {
  const [home, other] = await Promise.all([startTestServer({ desktop: true }), startTestServer({ desktop: true })]);
  t.after(() => Promise.all([home.stop(), other.stop()]));
  const { address, events, close } = await startMusicPlayer(other.url);
  t.after(close);
  const { token } = await registerAccount(home.url, 'home@example.com');
  const page = (await connectPage(home.url, { token })) as Page;
  t.after(() => page.disconnect());
  const added = await page.emitWithAck('music:network-add', { address });
  assert.ok('targetId' in added, JSON.stringify(added));
  // Set up before the request, because the other player may be told before the refusal is back
  // here.
  const allowed = once(events, 'told');
  assert.deepEqual(await page.emitWithAck('music:network-connect', added), { error: APPROVE_FIRST });
  await allowed;
  assert.deepEqual(await page.emitWithAck('music:network-connect', added), { ok: true });
  const told = once(page as unknown as EventEmitter, 'music:remote-state');
  // `added` carries the `targetId`, and the state that comes back has to bear the same id beside
  // the track at index 2.
  page.emit('music:device-command', { ...added, action: 'play-index', value: 2 });
  const [{ now, deviceId }] = (await told) as [{ now: { name: string }; deviceId: string }];
  assert.deepEqual([now.name, deviceId], ['Harbour lights', added.targetId]);
});
