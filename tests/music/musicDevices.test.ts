/*
 * Checks over real sockets that the players of an account can be listed, commanded and followed by
 * that account's pages alone. One server and two accounts are made once and shared; each test
 * opens its own connections. Several refusals are proved indirectly: a forbidden or malformed
 * message is sent before a good one, and the first thing heard must come from the good one.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Socket } from 'socket.io-client';
import type { MusicEvents, MusicRequests } from '../../app/shared/musicDevices.ts';
import { connectPage, registerAccount, type TestAccount } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

type Page = Socket<MusicEvents, MusicRequests>;

let server: TestServer;
let ann: TestAccount;
let ben: TestAccount;
before(async () => {
  server = await startTestServer();
  ann = await registerAccount(server.url, 'ann@example.com');
  ben = await registerAccount(server.url, 'ben@example.com');
});
after(() => server.stop());

/**
 * Takes only the next event of that name, so it must be called before the message that causes it.
 * The type is claimed by the caller and not checked.
 */
const hear = <Heard>(page: Page, event: keyof MusicEvents) =>
  new Promise<Heard>((heard) => page.once(event, heard as () => void));
const listed = (page: Page) => {
  const devices = hear<{ deviceId: string; name: string }[]>(page, 'music:devices');
  page.emit('music:device-list');
  return devices;
};

test('an account’s pages list its players, command them and follow what they play, and nobody else does', async () => {
  const [player, tab, output, stranger, guest] = await Promise.all([
    connectPage(server.url, { token: ann.token }),
    connectPage(server.url, { token: ann.token }),
    connectPage(server.url, { renderToken: ann.render_token }),
    connectPage(server.url, { token: ben.token }),
    connectPage(server.url),
  ] as Promise<Page>[]);
  const others: unknown[] = [];
  for (const page of [stranger!, guest!]) page.onAny((_event, heard) => others.push(heard));
  const register = { deviceId: 'gallery', name: 'Gallery', platform: 'Linux' };
  const devices = hear(tab!, 'music:devices');
  // No list may follow from this empty id: devices resolves with the first one that arrives, and
  // that must hold the gallery alone.
  player!.emit('music:device-register', { deviceId: '' });
  player!.emit('music:device-register', register);
  assert.deepEqual(await devices, [register]);

  const commanded = hear(player!, 'music:remote-command');
  guest!.emit('music:device-command', { targetId: 'gallery', action: 'next' });
  stranger!.emit('music:device-command', { targetId: 'gallery', action: 'next' });
  assert.deepEqual(await listed(stranger!), []);
  // An unknown action is answered with the device list to the page that sent it. It may not reach
  // the player, whose first command is still being awaited.
  const refused = hear(output!, 'music:devices');
  output!.emit('music:device-command', { targetId: 'gallery', action: 'explode' as 'next' });
  assert.deepEqual(await refused, [register]);
  output!.emit('music:device-command', { targetId: 'gallery', action: 'volume', value: 0.5 });
  assert.deepEqual(await commanded, { action: 'volume', value: 0.5, controllerId: '' });

  const told = hear(tab!, 'music:remote-state');
  tab!.emit('music:device-state', { title: 'of no player' });
  player!.emit('music:device-state', 'a text' as never);
  // The name sent with the state gives way to the registered one, so x is heard as Gallery.
  player!.emit('music:device-state', { title: 'Regatta', name: 'x' });
  assert.deepEqual(await told, { title: 'Regatta', deviceId: 'gallery', name: 'Gallery' });

  const again = (await connectPage(server.url, { token: ann.token })) as Page;
  const loadedAgain = { ...register, name: 'Gallery, loaded again' };
  const renewed = hear(tab!, 'music:devices');
  again.emit('music:device-register', loadedAgain);
  assert.deepEqual(await renewed, [loadedAgain]);
  // The device id now belongs to the newer connection, so the older one's leaving must not take it
  // off the list.
  player!.disconnect();
  assert.deepEqual(await listed(again), [loadedAgain]);
  again.disconnect();
  while ((await listed(tab!)).length > 0);
  // The empty list that the stranger asked for was collected too; flat() dissolves it, while a
  // device, state or command would remain.
  assert.deepEqual(others.flat(), []);
  for (const page of [tab!, output!, stranger!, guest!]) page.disconnect();
});

test('the hosted service connects no other players', async () => {
  const page = (await connectPage(server.url, { token: ann.token })) as Page;
  assert.deepEqual(await page.emitWithAck('music:network-add', { address: '127.0.0.1' }), {
    error: 'LAN connection is available in the local desktop player only.',
  });
  page.disconnect();
});
