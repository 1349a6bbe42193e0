/*
 * Tests friendships, private messages and team messages over HTTP, and the socket events that
 * follow from them, with three accounts on one server. Pages connect with different credentials
 * and note the chat events they hear, while requests are posted in the accounts' names. To prove
 * that somebody heard nothing, the tests send a later update to the pages and wait for it before
 * they compare. The accounts and their data are shared, so the friendship test cleans up after
 * itself.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Socket } from 'socket.io-client';
import { connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let ann: TestAccount;
let ben: TestAccount;
let eve: TestAccount;
before(async () => {
  server = await startTestServer();
  ann = await registerAccount(server.url, 'ann@example.com');
  ben = await registerAccount(server.url, 'ben@example.com');
  eve = await registerAccount(server.url, 'eve@example.com');
});
after(() => server.stop());

type Answer = [status: number, body: Record<string, unknown>];

/**
 * Without an account no credentials are sent, which is how the refusal with 401 is reached.
 */
async function post(path: string, body: unknown, account?: TestAccount): Promise<Answer> {
  const response = await postJson(server.url + path, body, account?.headers);
  return [response.status, (await response.json()) as Answer[1]];
}

/**
 * The method can be replaced, so this also sends the DELETE requests, which need no body.
 */
async function get(path: string, account: TestAccount, method = 'GET'): Promise<Answer> {
  const response = await fetch(server.url + path, { method, headers: account.headers });
  return [response.status, (await response.json()) as Answer[1]];
}

test('friends: asked by address, accepted by either, refused with a reason', async () => {
  const request = (email: unknown, account?: TestAccount) => post('/api/friends/request', { email }, account);
  // Takes the first field of the answer whatever its name, so one helper serves friends and
  // pending requests. The list has to come first in the body.
  const list = async (path: string, account: TestAccount) =>
    Object.values((await get(path, account))[1])[0] as { id: number }[];

  assert.deepEqual(await request(' BEN@example.com ', ann), [200, { success: true, message: 'Friend request sent' }]);
  const [pending, ...more] = await list('/api/friends/pending', ben);
  assert.deepEqual(
    [pending, more],
    [{ id: pending!.id, status: 'pending', friend_id: ann.id, email: ann.email, name: 'ann' }, []],
  );
  // Both sides see the same request under the same id, each with the other person's details.
  assert.deepEqual(await list('/api/friends/pending', ann), [
    { ...pending, friend_id: ben.id, email: ben.email, name: 'ben' },
  ]);

  const requestId = pending!.id;
  // All of these requests are sent while the array is built and may overlap. That does no harm,
  // because each one is refused and changes nothing the others depend on.
  const refusals: [Promise<Answer>, number, string][] = [
    [request(ann.email), 401, 'Authentication required'],
    [request('', ann), 400, 'Email is required'],
    [request('nobody@example.com', ann), 400, 'User not found'],
    [request(ann.email, ann), 400, 'You cannot add yourself as a friend'],
    [request(ann.email, ben), 400, 'A friend request is already pending'],
    [post('/api/friends/accept', {}, ben), 400, 'Request ID is required'],
    [post('/api/friends/accept', { requestId: 999 }, ben), 400, 'Friend request not found'],
    [post('/api/friends/accept', { requestId }, eve), 400, 'Unauthorized'],
    [post('/api/friends/decline', { requestId }, eve), 400, 'Unauthorized'],
  ];
  for (const [answer, status, error] of refusals) assert.deepEqual(await answer, [status, { error }]);

  const accepted = [200, { success: true, message: 'Friend request accepted' }];
  // The one who asked may accept too, and the id may be a string. Accepting again as ben gives the
  // same answer, so a repeated click is no error.
  assert.deepEqual(await post('/api/friends/accept', { requestId: String(requestId) }, ann), accepted);
  assert.deepEqual(await post('/api/friends/accept', { requestId }, ben), accepted);
  assert.deepEqual(await request(ann.email, ben), [400, { error: 'You are already friends' }]);
  assert.deepEqual(
    (await list('/api/friends', ben)).map(({ id }) => id),
    [requestId],
  );
  assert.deepEqual(await list('/api/friends/pending', ben), []);

  const removed = [200, { success: true, message: 'Friend removed' }];
  // Removal goes by the friend's account id, not by the request id used for accepting. A second
  // removal succeeds as well, and the friendship is gone from ann's list too.
  assert.deepEqual(await get(`/api/friends/${ann.id}`, ben, 'DELETE'), removed);
  assert.deepEqual(await get(`/api/friends/${ann.id}`, ben, 'DELETE'), removed);
  assert.deepEqual(await list('/api/friends', ann), []);
});

/** Connects a page and notes the chat events that it hears. */
async function listen(auth: Record<string, unknown>) {
  const page = await connectPage(server.url, auth);
  const heard: [string, Record<string, unknown>][] = [];
  // Other events, such as the update that settle() waits for, are left out, so the notes can be
  // compared exactly.
  page.onAny((event, payload) => event.startsWith('message:') && heard.push([event, payload]));
  return { page, heard };
}

/** Events arrive in order: when an update sent now is there, so is everything before it. */
async function settle(pages: Socket[]): Promise<void> {
  // The listeners are in place before the updates go out. One update is sent for each account and
  // one without any, so that every kind of page used here gets its own; a page that got none would
  // leave the test waiting.
  const arrived = pages.map((page) => new Promise((done) => page.once('update', done)));
  for (const account of [ann, ben, eve, undefined]) await post('/api/update', { end: true }, account);
  await Promise.all(arrived);
}

test('private messages reach the two people they are between, and nobody else', async () => {
  const annPage = await listen({ token: ann.token });
  const benPage = await listen({ token: ben.token });
  // Three who must hear nothing: eve signed in, eve's render page, and a page without credentials.
  const strangers = await Promise.all([{ token: eve.token }, { renderToken: eve.render_token }, {}].map(listen));
  const pages = [annPage, benPage, ...strangers].map(({ page }) => page);

  const [, sent] = await post('/api/message/send', { receiverId: `${ben.id}`, text: ' Ready? ' }, ann);
  const message = sent.message as { timestamp: string };
  // The receiver was sent as a string and comes back as a number, and the text is trimmed. The
  // timestamp is the server's, so it is taken from the answer itself.
  assert.deepEqual(sent, {
    status: 'ok',
    message: {
      sender_id: ann.id,
      receiver_id: ben.id,
      sender_email: ann.email,
      text: 'Ready?',
      timestamp: message.timestamp,
      type: 'text',
      metadata: null,
    },
  });
  const refused = [400, { status: 'error', error: 'Receiver ID is required' }];
  // What is not a usable account id gets the same answer as a missing one: a word, an address,
  // zero.
  for (const receiverId of ['guest', eve.email, 0, undefined]) {
    assert.deepEqual(await post('/api/message/send', { receiverId, text: 'x' }, ann), refused);
  }
  assert.deepEqual(await get(`/api/message/history/${ann.id}`, ben), [200, { status: 'ok', messages: [message] }]);
  // Eve asks for her own conversation with ann, which is empty; the one between ann and ben stays
  // hidden from her.
  assert.deepEqual(await get(`/api/message/history/${ann.id}`, eve), [200, { status: 'ok', messages: [] }]);

  const { timestamp } = message;
  // The receiver may delete a message that the other one wrote; the timestamp identifies it.
  await post('/api/message/delete', { friendId: ann.id, timestamp }, ben);
  // With both ids given, the friend decides: the pages hear message:clear, not the event for a
  // cleared team.
  await post('/api/message/clear', { friendId: ann.id, teamId: 1 }, ben);
  await settle(pages);
  // The new message looks the same to both, but deleting and clearing name the other person, so
  // ann's page gets ben's id and ben's page gets ann's.
  const heardBy = (other: TestAccount) => [
    ['message:new', message],
    ['message:delete', { timestamp, friendId: other.id }],
    ['message:clear', { friendId: other.id }],
  ];
  assert.deepEqual(annPage.heard, heardBy(ben));
  assert.deepEqual(benPage.heard, heardBy(ann));
  for (const { heard } of strangers) assert.deepEqual(heard, []);
  for (const page of pages) page.disconnect();
});

test('a history keeps the last hundred messages', async () => {
  // Sent one after another to fix their order. Of 101 messages the oldest is dropped, so the
  // history runs from '2' to '101'.
  for (let number = 1; number <= 101; number += 1) {
    await post('/api/message/send', { receiverId: ben.id, text: String(number) }, ann);
  }
  const [, { messages }] = await get(`/api/message/history/${ben.id}`, ann);
  const texts = (messages as { text: string }[]).map(({ text }) => text);
  assert.deepEqual([texts.length, texts[0], texts.at(-1)], [100, '2', '101']);
});

test('team messages reach every member, and strangers neither read, write nor clear them', async () => {
  const [, { team }] = await post('/api/teams', { name: 'Gallery' }, ann);
  const teamId = (team as { id: number }).id;
  await post(`/api/teams/${teamId}/members/add`, { email: ben.email }, ann);
  const members = [await listen({ token: ann.token }), await listen({ token: ben.token })];
  const stranger = await listen({ token: eve.token });

  const denied = [403, { status: 'error', error: 'You are not a member of this team' }];
  // A team that does not exist answers a stranger exactly like a real one, so the answer does not
  // tell which ids are in use.
  for (const team of [teamId, 999]) {
    assert.deepEqual(await post('/api/message/team', { teamId: team, text: 'x' }, eve), denied);
    assert.deepEqual(await get(`/api/message/team?teamId=${team}`, eve), denied);
    assert.deepEqual(await post('/api/message/clear', { teamId: team }, eve), denied);
  }
  const [, { message }] = await post(
    '/api/message/team',
    { teamId: `${teamId}`, text: 'On air', type: 'cue', metadata: { take: 1 } },
    ben,
  );
  assert.deepEqual(await get(`/api/message/team?teamId=${teamId}`, ann), [200, { status: 'ok', messages: [message] }]);
  await post('/api/message/clear', { teamId }, ann);
  assert.deepEqual(await get(`/api/message/team?teamId=${teamId}`, ben), [200, { status: 'ok', messages: [] }]);

  await settle([...members, stranger].map(({ page }) => page));
  for (const { heard } of members) {
    // Exactly two events: eve's refused attempts caused none, and the team id arrives as a number.
    assert.deepEqual(heard, [
      ['message:team', message],
      ['message:team:cleared', { teamId }],
    ]);
  }
  assert.deepEqual(stranger.heard, []);
  for (const { page } of [...members, stranger]) page.disconnect();
});
