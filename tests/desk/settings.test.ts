/*
 * Exercises the settings, fonts, logos, suggestions and asset proxies of one running server over
 * plain HTTP. Two registered accounts and requests without an account take the parts of owner,
 * stranger and guest, and every request goes through one helper that returns status and decoded
 * body. Server and accounts are shared by all tests, so what one test stores is still there for
 * the next. That is why the upload tests delete their files: later ones compare whole lists of
 * fonts.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request } from 'node:http';
import { after, before, test } from 'node:test';
import { connectPage, registerAccount, type TestAccount } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let ann: TestAccount;
let ben: TestAccount;
/** Of the team that Ann owns. */
let broadcastToken: string;
before(async () => {
  // Nothing answers there, as on a computer without a network.
  const nowhere = 'https://127.0.0.1:1';
  const env = { TORVA_FONT_STYLES_ORIGIN: nowhere, TORVA_FONT_FILES_ORIGIN: nowhere, TORVA_MODEL_HOST: '127.0.0.1' };
  // Has to come first: registering and asking both need the address of the running server.
  server = await startTestServer({ env });
  ann = await registerAccount(server.url, 'ann@torva.test');
  ben = await registerAccount(server.url, 'ben@torva.test');
  // Ann has just registered, so the first team in her list is the one whose token the tests use.
  const { teams } = (await ask(ann, 'GET', '/api/teams')).body as { teams: { broadcast_token: string }[] };
  broadcastToken = teams[0]!.broadcast_token;
});
after(() => server.stop());

async function ask(account: TestAccount | null, method: string, path: string, body?: unknown) {
  // A form gets no content type here, because fetch has to write it itself together with the
  // boundary between the parts.
  const isForm = body instanceof FormData;
  const response = await fetch(server.url + path, {
    method,
    headers: { ...account?.headers, ...(body && !isForm ? { 'Content-Type': 'application/json' } : {}) },
    ...(body === undefined ? {} : { body: isForm ? body : JSON.stringify(body) }),
  });
  const text = await response.text();
  // A body can be read once, so it is taken as text and parsed only when the server calls it JSON.
  // Logo files and proxy errors stay strings.
  const isJson = response.headers.get('content-type')?.includes('json');
  return { status: response.status, body: isJson ? JSON.parse(text) : text };
}

const post = (account: TestAccount | null, path: string, body: unknown) => ask(account, 'POST', path, body);
/**
 * Drops the status, so a refused request shows up here only through its body.
 */
const read = async (account: TestAccount | null, path: string) => (await ask(account, 'GET', path)).body;

test('colours, profiles and brand colours are each account’s own', async () => {
  // Before anything is saved the answer has no colours or profile name at all, just the switch.
  assert.deepEqual(await read(ann, '/api/settings/colors'), { status: 'ok', enabled: false });
  const colours = { colors: { base: '#123456' }, profileName: 'News', enabled: true };
  await post(ann, '/api/settings/colors', colours);
  assert.deepEqual(await read(ann, '/api/settings/colors'), { status: 'ok', ...colours });
  assert.equal((await read(ben, '/api/settings/colors')).enabled, false);

  // A is saved twice and B is deleted afterwards, so one profile remains, with the later value 3
  // instead of 1.
  for (const [name, colors] of [
    ['A', 1],
    ['B', 2],
    ['A', 3],
  ])
    await post(ann, '/api/color-profiles', { name, colors });
  await ask(ann, 'DELETE', '/api/color-profiles/B');
  assert.deepEqual((await read(ann, '/api/color-profiles')).profiles, [{ name: 'A', colors: 3 }]);

  // The setting's own route refuses an object where a list belongs.
  assert.equal((await post(ann, '/api/settings/brand-colours', { colours: {} })).status, 400);
  await post(ann, '/api/settings/brand-colours', { colours: ['#fff'] });
  assert.deepEqual((await read(ann, '/api/settings/brand-colours')).colours, ['#fff']);
  // The general route, with an underscore in the key, stores a value of whatever shape under the
  // same setting. Reading has to cope with it and gives an empty list.
  await post(ann, '/api/settings/brand_colours', { value: { not: 'a list' } });
  assert.deepEqual((await read(ann, '/api/settings/brand-colours')).colours, []);
});

test('the subtitle offset keeps to its range, and survives what was stored in its place', async () => {
  const offset = async () => (await read(ann, '/api/settings/subtitle-offset')).offset;
  // The value that holds as long as nothing was stored.
  assert.equal(await offset(), 140);
  // Each row has the value sent, the status and the offset that holds afterwards. The range is
  // checked before the fraction is dropped: 150.5 is kept as 150, but 300.1 is refused although
  // 300 would be left of it. The text '99' is refused for its type, and a refusal leaves the
  // former offset in place.
  for (const [value, status, kept] of [
    [70, 200, 70],
    [69.9, 400, 70],
    [150.5, 200, 150],
    ['99', 400, 150],
    [300.1, 400, 150],
  ]) {
    assert.equal((await post(ann, '/api/settings/subtitle-offset', { offset: value })).status, status);
    assert.equal(await offset(), kept);
  }
  // Goes around the check through the general route. The answer is then null, not the 140 of an
  // account that never stored an offset.
  await post(ann, '/api/settings/subtitle_offset', { value: 'wide' });
  assert.equal(await offset(), null);
});

test('render pages read the font by token: the account’s own, or that of the team’s owner', async () => {
  // Asks without an account, as a render page does: the token in the path is all it has.
  const fontOf = (token: string) => ask(null, 'GET', `/api/render-settings/font/${token}`);
  assert.deepEqual((await fontOf(ann.render_token)).body, { status: 'ok' });
  await post(ann, '/api/settings/font', { font: { family: 'Inter' } });
  // Ann owns the team, so her one upload of settings answers for both tokens.
  for (const token of [ann.render_token, broadcastToken]) {
    assert.deepEqual((await fontOf(token)).body, { status: 'ok', font: { family: 'Inter' } });
  }
  assert.equal((await fontOf('unknown')).status, 404);
});

test('a team has its own render background, and its outputs hear of a change', async () => {
  const output = await connectPage(server.url, { renderToken: broadcastToken });
  // Listens before the change is posted, since an event that came earlier would be lost and the
  // test would wait for ever.
  const told = new Promise((resolve) => output.once('render-background:change', resolve));
  const camera = { mode: 'video-input', deviceId: 'd'.repeat(600), renderTarget: 2 };
  const saved = await post(ann, '/api/settings/render-background', { ...camera, scope: 'team' });
  // The device id of 600 characters is cut to 500, and the output given as the number 2 comes back
  // as text.
  assert.deepEqual(
    [saved.body.mode.deviceId.length, saved.body.mode.renderTarget, saved.body.scope],
    [500, '2', 'team'],
  );
  // Outputs are told the stored form, with the shortened id, and not what was sent.
  assert.deepEqual(await told, { mode: saved.body.mode, scope: 'team' });
  output.disconnect();
  // A page that shows a team in which she doesn't work any more.
  const late = { mode: 'chroma-green', scope: 'team', teamName: 'Another' };
  // The page names the team it believes it is changing. Because that isn't the team she works in,
  // the save is a conflict and not a change to the wrong team.
  assert.equal((await post(ann, '/api/settings/render-background', late)).status, 409);

  // Sent without a scope. Her own token still reads transparent afterwards, so such a save doesn't
  // touch her personal background.
  await post(ann, '/api/settings/render-background', { mode: 'video-input' });
  const modeOf = async (token: string) =>
    (await read(null, `/api/render-settings/render-background/${token}`)).mode.mode;
  assert.deepEqual([await modeOf(broadcastToken), await modeOf(ann.render_token)], ['video-input', 'transparent']);
});

test('named settings keep their rules, and credentials stay private', async () => {
  // Method, key and expected status. The first three are refused for what they name, the last two
  // for their form: a dot, and 65 characters.
  const refused: [string, string, number][] = [
    ['GET', 'ograf_ai_key', 403],
    ['POST', 'ograf_ai_key', 403],
    ['POST', 'ograf_ai_provider', 403],
    ['GET', 'a.b', 400],
    ['POST', 'k'.repeat(65), 400],
  ];
  for (const [method, key, status] of refused) {
    // fetch throws when a GET request carries a body.
    const body = method === 'POST' ? { value: 1 } : undefined;
    assert.equal((await ask(ann, method, `/api/settings/${key}`, body)).status, status, key);
  }
  await post(ann, '/api/settings/layout', { value: [1] });
  // Ben gets null for a key that he never stored, whatever Ann has under it.
  assert.deepEqual(
    [await read(ann, '/api/settings/layout'), await read(ben, '/api/settings/layout')].map(({ value }) => value),
    [[1], null],
  );
});

test('nobody stores what would hold up everybody else whenever it is read', async () => {
  const long = 'x'.repeat(100_000);
  // The same long text goes through four different routes, as a bare value, inside a list and as a
  // name. The path is the message of a failure, to tell them apart.
  for (const [path, body] of [
    ['/api/settings/font', { font: long }],
    ['/api/settings/global_font', { value: long }],
    ['/api/templates/order', { order: [long] }],
    ['/api/buckets', { name: long }],
  ] as const) {
    assert.equal((await post(ann, path, body)).status, 413, path);
  }
});

test('guests fill neither the memory nor the disk', async () => {
  const font = (name: string, bytes: number) => {
    const form = new FormData();
    form.append('font', new Blob([Buffer.alloc(bytes)]), name);
    return form;
  };
  // The first is 5,242,880 bytes. One byte more is refused for a guest and accepted for an
  // account.
  const [large, small] = [5 * 1024 * 1024, 5_000_000];
  assert.match((await post(null, '/api/fonts/upload', font('large.ttf', large + 1))).body.error, /too large/i);
  assert.equal((await post(ann, '/api/fonts/upload', font('large.ttf', large + 1))).status, 200);

  await post(ann, '/api/fonts/delete', { name: 'Large' });

  // Functions and not running requests, so that the loop below can send them one after the other
  // and the order of the statuses is certain.
  const uploads = [...'abcdefghijkl'].map((name) => () => post(null, '/api/fonts/upload', font(`${name}.ttf`, small)));
  const statuses: number[] = [];
  for (const upload of uploads) statuses.push((await upload()).status);
  // Ten files of 5,000,000 bytes are taken, 50,000,000 together. The eleventh and twelfth are
  // refused.
  assert.deepEqual(statuses, [...Array(10).fill(200), 413, 413]);
  // Makes room for the guest uploads that follow, and leaves guests the empty list that a later
  // test expects.
  for (const { name } of (await ask(null, 'GET', '/api/fonts')).body.fonts) {
    await post(null, '/api/fonts/delete', { name });
  }

  // Asks for permission to send the body, which then never comes. That keeps one guest's upload
  // open for as long as the test likes.
  const headers = { 'Content-Type': 'multipart/form-data; boundary=x', Expect: '100-continue' };
  // Destroying the request later raises an error on it, which would end the process if nobody
  // listened.
  const slow = request(`${server.url}/api/fonts/upload`, { method: 'POST', headers }).on('error', () => {});
  slow.flushHeaders();
  // The go-ahead shows that the server has begun with this request, so the next guest really comes
  // second.
  await once(slow, 'continue');
  let isNext = false;
  // Left running on purpose: it can't finish while the slow upload is open.
  const next = post(null, '/api/fonts/upload', font('next.ttf', 10)).finally(() => {
    isNext = true;
  });
  // An account isn't held up by the waiting guest. The time this upload takes also gives the next
  // guest a chance to finish wrongly early.
  assert.equal((await post(ann, '/api/fonts/upload', font('own.ttf', small))).status, 200);
  assert.ok(!isNext, 'one guest after the other');
  // Breaking off the slow upload has to let the waiting one through.
  slow.destroy();
  assert.equal((await next).status, 200);
  await post(null, '/api/fonts/delete', { name: 'Next' });
  await post(ann, '/api/fonts/delete', { name: 'Own' });

  const suggest = (field_name: string, suggestion_text: string) =>
    post(null, '/api/field-suggestions', { template: 'full', field_name, suggestion_text });
  assert.equal((await suggest('f0', 'x'.repeat(30_000))).status, 413);
  // Sent one by one, because the order decides what is dropped: of 205 fields 200 remain, f0 is
  // gone and f204 is there.
  for (let field = 0; field < 205; field += 1) await suggest(`f${field}`, 'x');
  const { suggestions } = (await ask(null, 'GET', '/api/field-suggestions/full')).body;
  assert.deepEqual([Object.keys(suggestions).length, 'f0' in suggestions, 'f204' in suggestions], [200, false, true]);
});

test('guests share fonts, logos and remembered texts; accounts keep theirs to themselves', async () => {
  const formWith = (field: string, filename: string) => {
    const form = new FormData();
    form.append(field, new File(['bytes'], filename));
    return form;
  };
  const suggestion = { template: 'RU3/RU3.html', field_name: 'f0', suggestion_text: 'Ann' };
  // The template's name holds a slash, which would otherwise split the path.
  const path = `/api/field-suggestions/${encodeURIComponent(suggestion.template)}`;
  // Each pair is one who stores and one who must not see it: guest and account in both directions,
  // then two accounts. Each round deletes what it stored, since the next one expects empty lists
  // for the same people.
  for (const [user, other] of [
    [null, ann],
    [ann, null],
    [ann, ben],
  ] as const) {
    await post(user, '/api/field-suggestions', suggestion);
    assert.deepEqual((await read(user, path)).suggestions, { f0: 'Ann' });
    assert.deepEqual((await read(other, path)).suggestions, {});
    await ask(user, 'DELETE', '/api/field-suggestions', suggestion);

    // The ending decides, in capitals too: the content is the same five letters both times.
    assert.equal((await post(user, '/api/logos/upload', formWith('logo', 'logo.jpg'))).status, 400);
    assert.equal((await post(user, '/api/logos/upload', formWith('logo', 'logo.PNG'))).status, 200);
    // Uploaded without a type, the logo is found under white.
    assert.equal(await read(user, '/api/logos/file/white'), 'bytes');
    assert.deepEqual(await read(other, '/api/logos/white'), { exists: false });
    await post(user, '/api/logos/delete', { type: 'white' });
    assert.equal((await ask(user, 'GET', '/api/logos/file/white')).status, 404);

    const { font } = (await post(user, '/api/fonts/upload', formWith('font', 'My Font!.TTF'))).body;
    // In the file name the space and the exclamation mark each become an underscore. The name is
    // derived separately and keeps its space.
    assert.deepEqual(font, { name: 'My Font .TTF', filename: 'My_Font_.TTF' });
    assert.deepEqual([(await read(user, '/api/fonts')).fonts, (await read(other, '/api/fonts')).fonts], [[font], []]);
    assert.equal((await post(user, '/api/fonts/delete', { name: font.name })).status, 200);
  }
});

test('of two files of one font the one that is meant is deleted', async () => {
  // Both files get the name Inter, so the name alone can't tell them apart.
  for (const name of ['Inter.ttf', 'Inter.woff2']) {
    const form = new FormData();
    form.append('font', new Blob(['bytes']), name);
    await post(ann, '/api/fonts/upload', form);
  }
  // The file name picks the second of the two, and the list afterwards has to hold just the first.
  const woff2 = { name: 'Inter', filename: 'Inter.woff2' };
  assert.equal((await post(ann, '/api/fonts/delete', woff2)).status, 200);
  assert.deepEqual((await read(ann, '/api/fonts')).fonts, [{ name: 'Inter', filename: 'Inter.ttf' }]);
  await post(ann, '/api/fonts/delete', { name: 'Inter' });
});

test('asset proxies refuse other addresses, and fail at once where no service answers', async () => {
  const nowhere = 'https://127.0.0.1:1';
  // A 400 means the address was refused before any request, a 502 that it was accepted and nobody
  // answered. Appending 0 turns port 1 into port 10: the text still begins with the permitted
  // origin, yet it is another one. For models the host has to match as written, so localhost is
  // refused, and the ending may be in capitals.
  const cases: [string, string, number, string][] = [
    ['/api/fonts/google-proxy?family=', 'In;ter', 400, 'Invalid family'],
    ['/api/fonts/google-proxy?family=', 'Open Sans', 502, 'Font proxy error'],
    ['/api/fonts/google-file?url=', `${nowhere}0/a.woff2`, 400, 'Invalid font URL'],
    ['/api/fonts/google-file?url=', `${nowhere}/a.woff2`, 502, 'Font file proxy error'],
    ['/api/studio/model-proxy?url=', `${nowhere}/dimma/assets/a.obj`, 400, 'Model URL is not allowed'],
    ['/api/studio/model-proxy?url=', 'https://localhost/dimma/assets/a.glb', 400, 'Model URL is not allowed'],
    ['/api/studio/model-proxy?url=', `${nowhere}/dimma/assets/a.GLB`, 502, 'Model proxy error'],
  ];
  for (const [path, value, status, body] of cases) {
    // The value is encoded so that its own special characters reach the proxy as part of it.
    // Comparing the whole answer also proves that errors come as plain text.
    assert.deepEqual(await ask(null, 'GET', path + encodeURIComponent(value)), { status, body });
  }
});
