/*
 * Checks who hears an update, with a real server and real sockets. Both tests share the server and
 * two accounts, ann and ben. Updates go in by HTTP and come out as events at the connected pages.
 * A page therefore has to be connected and listened to before anything is posted.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Socket } from 'socket.io-client';
import { connectPage, postJson, registerAccount, type TestAccount } from './support/accounts.ts';
import { startTestServer, type TestServer } from './support/startTestServer.ts';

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
 * Without an account the request carries no headers of one.
 */
const update = (body: object, account?: TestAccount) => postJson(`${server.url}/api/update`, body, account?.headers);

/** All that a page hears, and a way to wait until everything sent before has arrived. */
function listen(page: Socket) {
  const heard: [string, unknown][] = [];
  page.onAny((event, payload) => heard.push([event, payload]));
  return { heard, names: () => heard.map(([event]) => event) };
}

/** Events of one sender arrive in order: when this one is there, so is everything before it. */
async function settle(account: TestAccount, pages: Socket[]): Promise<void> {
  // The listeners are set before the marker is posted, or it could arrive unheard and the wait
  // would never end. Other updates have no `end` and are passed over.
  const arrived = pages.map((page) => new Promise<void>((done) => page.on('update', (state) => state.end && done())));
  await update({ end: true }, account);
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
  const answer = await update(
    { template: 'RU3/x.html', itemId: '7', f0: 'Ann', renderTarget: 2, broadcast: true },
    ann,
  );
  // `renderTarget` and `broadcast` say where an update goes; they are not part of the state that
  // comes back.
  assert.deepEqual(await answer.json(), {
    status: 'success',
    state: { template: 'RU3/x.html', itemId: '7', f0: 'Ann' },
  });
  await settle(ann, own);
  for (const { heard } of ownHeard) {
    assert.deepEqual(heard[0], ['update:render2', { template: 'RU3/x.html', itemId: '7', f0: 'Ann' }]);
    // The update and the end marker: a page that is in several rooms would show a second copy
    // here.
    assert.equal(heard.length, 2);
  }
  for (const { names } of othersHeard) assert.ok(!names().includes('update:render2'));
  for (const page of [...own, ...others]) page.disconnect();
});

test("a team hears what its members broadcast, and a stranger's token opens no room", async () => {
  const team = async (account: TestAccount) => {
    const answer = await fetch(`${server.url}/api/teams/active-by-token`, {
      headers: { 'X-Render-Token': account.render_token },
    });
    return ((await answer.json()) as { team: { broadcast_token: string } }).team.broadcast_token;
  };
  const [annTeam, benTeam] = [await team(ann), await team(ben)];
  const annDisplay = await connectPage(server.url, { renderToken: annTeam });
  const benDisplay = await connectPage(server.url, { renderToken: benTeam });
  // Keeps the first update alone, so one that strays into a team's room comes before the right one
  // and fails the test.
  const firstAt = (display: Socket) => new Promise((done) => display.once('update', done));
  const firsts = [firstAt(annDisplay), firstAt(benDisplay)];
  // Ann names ben's team and is answered before ben sends. If her token opened his room, his
  // display would hear 'from ann' first; instead her own team hears it.
  await update({ f0: 'from ann', broadcast: true, teamBroadcastToken: benTeam }, ann);
  await update({ f0: 'from ben', broadcast: true }, ben);
  assert.deepEqual(await Promise.all(firsts), [{ f0: 'from ann' }, { f0: 'from ben' }]);
  annDisplay.disconnect();
  benDisplay.disconnect();
});
