import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { RequestListener, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { type AtemStandIn, startAtem } from '../../../../tests/support/devices/atem.ts';
import { startTricaster, type TricasterStandIn } from '../../../../tests/support/devices/tricaster.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import type { TricasterCapabilities } from '../../../shared/switchers.ts';

const { server, url, close } = await openServerHere();

let sources: string;
let operator: TestAccount;
let stranger: TestAccount;
let tricaster: TricasterStandIn;
let atem: AtemStandIn;

before(async () => {
  sources = `${url}/api/tricaster-connections`;
  operator = await registerAccount(url, 'operator@example.com');
  stranger = await registerAccount(url, 'stranger@example.com');
  [tricaster, atem] = await Promise.all([startTricaster(), startAtem()]);
});
after(async () => {
  // Either device is still undefined if the before hook failed early, hence the optional calls.
  tricaster?.close();
  atem?.close();
  await close();
});

type Answer = Record<string, unknown> & { error?: string };

/**
 * Turns the new connection's id into the base address that the other requests extend.
 */
async function add(name: string, url: string, sourceType: string): Promise<string> {
  const answer = await postJson(sources, { name, url, sourceType }, operator.headers);
  const { connection } = (await answer.json()) as { connection: { id: number } };
  return `${sources}/${connection.id}`;
}
async function get(url: string, { headers } = operator): Promise<[number, Answer]> {
  const answer = await fetch(url, { headers });
  return [answer.status, (await answer.json()) as Answer];
}
async function post(url: string, body: object, { headers } = operator): Promise<[number, Answer]> {
  const answer = await postJson(url, body, headers);
  return [answer.status, (await answer.json()) as Answer];
}
/**
 * Takes the pair from get as it is and joins id and label, so that one comparison checks both, as
 * in "input2 Presenter".
 */
const inputsOf = ([, { capabilities }]: [number, Answer]) =>
  (capabilities as { inputs: { id: string; label: string }[] }).inputs.map(({ id, label }) => `${id} ${label}`);

test('inputs of both makes are known by name and cut where they are asked to, nowhere else', async () => {
  const desk = await add('Desk', tricaster.url, 'tricaster');
  assert.equal(inputsOf(await get(`${desk}/switcher-capabilities`))[1], 'input2 Presenter');
  const isWaitedFor = async (answer: RequestListener) => {
    // Replaces this one document for a single reading of the capabilities; the override is cleared
    // before the result is looked at.
    tricaster.instead.set('key=switcher_ui_effects', answer);
    const [, { capabilities }] = await get(`${desk}/switcher-capabilities`);
    tricaster.instead.clear();
    return (capabilities as TricasterCapabilities).isWaitedFor;
  };
  // A connection that breaks off leaves the question open, so the effects are still waited for. A
  // 404 settles it.
  assert.equal(await isWaitedFor((request) => request.destroy()), true);
  assert.equal(await isWaitedFor((_request, response) => response.writeHead(404).end()), false); // older models lack it
  // The label "Input 4" becomes the id input4, and PREVIEW is lowered to preview, which selects
  // the b row.
  const [status, cut] = await post(`${desk}/switcher-route`, { input: 'Input 4', destination: 'PREVIEW' });
  assert.deepEqual([status, cut.destination, cut.command], [200, 'preview', 'main_b_row_named_input']);
  assert.deepEqual(tricaster.received, ['main_b_row_named_input=input4']);
  // The id is well formed but not among the inputs found for this desk, so the cut is refused
  // before a command is made.
  const unknown = await post(`${desk}/switcher-route`, { inputId: 'input9' });
  assert.deepEqual(unknown, [400, { error: 'TriCaster input input9 is not available' }]);

  const truck = await add('Truck', atem.address, 'atem');
  assert.equal(inputsOf(await get(`${truck}/switcher-capabilities`))[2], '3 Guest');
  await post(`${truck}/switcher-route`, { inputId: '3', destination: 'preview' });
  // Here the id is a number and no destination is given: 2 becomes the text "2", and program is
  // the default.
  await post(`${truck}/switcher-route`, { inputId: 2 });
  assert.deepEqual(atem.received, ['preview 3', 'program 2']);

  for (const path of [desk, truck]) {
    // A stranger gets 404, the answer for a connection that doesn't exist, and so learns nothing
    // about it.
    assert.equal((await get(`${path}/switcher-capabilities`, stranger))[0], 404);
    assert.equal((await post(`${path}/switcher-route`, { inputId: '1' }, stranger))[0], 404);
  }
  // A media server is a valid connection but no switcher: its source type alone makes the cut
  // fail, before anything is sent to its address.
  const folder = await add('Pool', 'https://10.0.0.9', 'media_server');
  assert.deepEqual(await post(`${folder}/switcher-route`, { inputId: '1' }), [
    400,
    { error: 'This connection is not a video switcher' },
  ]);
});

test('a document that hangs holds up no cut, known inputs or not', async () => {
  const desk = await add('Slow desk', tricaster.url, 'tricaster');
  const hanging: ServerResponse[] = [];
  // Keeps each response open without an answer, so that the test decides when the waiting ends.
  const hang: RequestListener = (_request, response) => hanging.push(response);
  for (const path of ['/v1/version', 'key=switcher', 'key=shortcut_states']) tricaster.instead.set(path, hang);
  const slow = get(`${desk}/switcher-capabilities`);
  // The capabilities request hasn't been awaited: this cut has to go through while that one still
  // hangs on the held documents.
  assert.equal((await post(`${desk}/switcher-route`, { inputId: 'input3' }))[0], 200);
  assert.equal(tricaster.received.at(-1), 'main_a_row_named_input=input3');
  tricaster.instead.clear();
  // The overrides are already cleared, so whatever is asked after this break gets a normal answer.
  // The held request must then still end with a list of inputs.
  for (const response of hanging) response.destroy();
  assert.equal(inputsOf(await slow)[2], 'input3 Input 3');
});

test('a cut that arrives late leaves the newest on program, and nobody takes one that gave way for a failure', async () => {
  const desk = await add('Far desk', tricaster.url, 'tricaster');
  const cut = (inputId: string) => post(`${desk}/switcher-route`, { inputId });
  // Resolves once the command for input1 has reached the device, and hands over the response so
  // that the test can end it late.
  const onItsWay = new Promise<ServerResponse>((resolve) => {
    tricaster.instead.set('value=input1', (_request, response) => resolve(response));
  });
  // Commands from earlier tests are still in the record, which is compared whole at the end.
  tricaster.received.length = 0;
  const slow = cut('input1');
  const response = await onItsWay;
  tricaster.instead.clear();
  // Listens before the post goes out, as the event could otherwise be missed. Waiting for it makes
  // sure that input2 is asked for before input3.
  const arrived = once(server, 'request');
  const between = cut('input2');
  await arrived;
  const sent = once(tricaster.events, 'shortcut');
  const newest = cut('input3');
  // The newest cut reaches the device while the first one is still unanswered; it doesn't queue
  // behind it.
  await sent;
  // Plays the late arrival: the device now shows input1 although input3 was sent after it.
  tricaster.states.set('main_a_row_named_input', 'input1');
  response.end();
  const answers = await Promise.all([slow, between, newest]);
  // Only the cut in the middle gave way. It is answered with 200 as well, marked as overtaken.
  assert.deepEqual(
    answers.map(([status, { overtaken }]) => [status, overtaken]),
    [
      [200, undefined],
      [200, true],
      [200, undefined],
    ],
  );
  // The second input3 repairs what the late input1 did. The cut to input2 was never sent, and the
  // overridden answer for input1 leaves no entry.
  assert.deepEqual(tricaster.received, Array(2).fill('main_a_row_named_input=input3'));
});

test('layouts are built one after the other; pictures and failures have the forms that pages know', async () => {
  const truck = await add('Layout truck', atem.address, 'atem');
  atem.received.length = 0;
  const layout = { layout: 'side-by-side', sources: { input1: '1', input2: '2' }, background: '1000' };
  const arrived = once(server, 'request');
  const first = post(`${truck}/visual-layout`, { layout: { ...layout, destination: 'program' } });
  // The second layout is posted once the server has the first, which fixes their order although
  // neither has been awaited.
  await arrived;
  const second = post(`${truck}/visual-layout`, { layout: { ...layout, destination: 'preview' } });
  const [[, prepared], [status, { success, error }]] = await Promise.all([first, second]);
  assert.equal(prepared.destination, 'program');
  // The first layout has gone to program by now, so the second finds no SuperSource that isn't
  // live and is refused instead of changing the picture on air.
  assert.deepEqual([status, success], [400, false]);
  assert.match(error!, /All available SuperSource outputs are live/);
  // The last command is still the first layout's cut, so the refused layout sent nothing after it.
  assert.equal(atem.received.at(-1), 'program 6000');

  const desk = await add('Layout desk', tricaster.url, 'tricaster');
  // The device answers with something that is no picture; the page gets a PNG with 200 all the
  // same.
  tricaster.instead.set('/v1/icon', (_request, response) => response.end('<none/>'));
  const picture = await fetch(`${desk}/pip-state-thumbnail?output=V1&preset=2`, operator);
  assert.deepEqual([picture.status, picture.headers.get('content-type')], [200, 'image/png']);
  // The lower case isn't what fails here, as V1 and v2 both pass elsewhere: there is no output v9.
  assert.equal((await get(`${desk}/pip-state-thumbnail?output=v9&preset=2`))[0], 400);
  tricaster.instead.clear();

  const url = `${desk}/streaming-configurations`;
  assert.equal((await get(url))[1].success, true);
  // The body is accepted as valid and still ends in 501, with a code by which the page knows that
  // the device can't do it.
  const [refused, { code }] = await post(url, { name: 'Web', serverUrl: 'rtmp://a/b' });
  assert.deepEqual([refused, code], [501, 'TRICASTER_STREAMING_CONFIGURATION_UNSUPPORTED']);
  assert.equal((await get(`${truck}/streaming-configurations`))[1].code, 'TRICASTER_MODEL_UNSUPPORTED');
  assert.equal((await get(url, stranger))[0], 404);
});

test('a test tells what a source has, or what is wrong with it', async () => {
  const desk = await add('Tested desk', tricaster.url, 'tricaster');
  // Finds the connection by its name in the list, so the name has to stay unique among the
  // operator's connections.
  const lastConnected = async () => {
    const [, { connections }] = await get(sources);
    return (connections as { name: string; last_connected: string }[]).find(({ name }) => name === 'Tested desk')!
      .last_connected;
  };
  tricaster.instead.set('/', (_request, response) => response.writeHead(401).end('<b>Sign in</b>'));
  const [, refused] = await get(`${desk}/test`);
  // A device that asks for a sign-in has answered, so the test reports its 401 with ok false. The
  // input count is 4 here, against 8 below, and last_connected stays null.
  assert.deepEqual([refused.ok, refused.status, refused.inputCount, await lastConnected()], [false, 401, 4, null]);
  tricaster.instead.clear();
  // The capabilities are set aside so that all the other fields can be compared exactly.
  const [, { capabilities, ...found }] = await get(`${desk}/test`);
  const counts = { ddrCount: 1, clipCount: 1, inputCount: 8, model: 'TriCaster Stand-in' };
  assert.deepEqual(found, { success: true, ok: true, status: 200, live: true, liveText: 'true', ...counts });
  assert.ok(await lastConnected());

  // Stands for a device that can't be reached at all: unlike the 401 above, this fails the request
  // itself, with 502 and a hint.
  const away = await add('Away', 'http://127.0.0.2:1', 'tricaster');
  const [status, { code, hint }] = await get(`${away}/test`);
  assert.deepEqual([status, code], [502, 'TRICASTER_UNREACHABLE']);
  assert.match(String(hint), /reachable/);
});
