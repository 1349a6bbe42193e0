/*
 * Sends the server bodies that are too deep, too large, half sent, broken or of the wrong kind,
 * and checks that it refuses them in words and goes on serving. One server and the account ann are
 * shared by the tests; one test starts a desktop beside them. The server's own OpenAPI document is
 * read once at the start and drives the last test, which puts wrong values into the fields it
 * lists. Requests held open half way have to be finished or destroyed by the test that began them.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request } from 'node:http';
import { after, before, test } from 'node:test';
import { postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

/**
 * Just the parts of a schema that the helpers below read. Fields can stand in properties, behind a
 * $ref or spread over allOf.
 */
interface Schema {
  $ref?: string;
  allOf?: Schema[];
  type?: string;
  enum?: unknown[];
  properties?: Record<string, Schema>;
}
interface Operation {
  requestBody?: { $ref?: string; content: { 'application/json'?: { schema: Schema } } };
}
interface Document {
  paths: Record<string, Record<string, Operation>>;
}

let server: TestServer;
let ann: TestAccount;
let document: Document;
before(async () => {
  server = await startTestServer();
  ann = await registerAccount(server.url, 'ann@example.com');
  document = (await (await fetch(`${server.url}/api-docs/openapi.json`)).json()) as Document;
});
after(() => server.stop());

/**
 * Follows one reference through the loaded document: "#/components/schemas/Team" becomes the steps
 * components, schemas, Team. What it finds is returned as it is, even if that is a reference
 * again; a node without one comes back unchanged.
 */
function resolved<Node extends { $ref?: string }>(node: Node): Node {
  if (!node.$ref) return node;
  const steps = node.$ref.slice('#/'.length).split('/');
  return steps.reduce<unknown>((place, step) => (place as Record<string, unknown>)[step], document) as Node;
}

/**
 * Collects the fields of a schema and, by calling itself, of those it is put together from. Where
 * a name occurs twice, the later part of allOf wins.
 */
function fieldsOf(schema: Schema): Record<string, Schema> {
  const { allOf = [], properties } = resolved(schema);
  return Object.assign({}, properties, ...allOf.map(fieldsOf));
}

/**
 * The string is the address of a registered account, so a field that asks for an address gets one
 * that exists.
 */
const PLAIN: Record<string, unknown> = { string: 'ann@example.com', integer: 1, number: 1, boolean: true, array: [] };

/**
 * The first allowed choice goes before the type: an enum of "a" and "b" gives "a", not the plain
 * string. A type without an entry gives an empty object.
 */
function plainValue(schema: Schema): unknown {
  const { enum: choices, type = '' } = resolved(schema);
  return choices?.[0] ?? PLAIN[type] ?? {};
}

test('a body that could never be written out again is refused, and disturbs nobody', async () => {
  // About 40 KB, so it is the depth that gets it refused and not the size. Written by hand,
  // because JSON.stringify would itself run out of stack on such a value.
  const deep = `{"colors":${'['.repeat(20_000)}${']'.repeat(20_000)}}`;
  for (const path of ['/api/settings/colors', '/api/update', '/api/message/send']) {
    const headers = { 'Content-Type': 'application/json', ...ann.headers };
    const answer = await fetch(server.url + path, { method: 'POST', headers, body: deep });
    assert.deepEqual([answer.status, await answer.json()], [400, { error: 'The JSON is nested too deep' }], path);
  }
  assert.equal((await postJson(`${server.url}/api/settings/colors`, { enabled: true }, ann.headers)).status, 200);
});

test('what would burden everybody is refused', async () => {
  // Fewer characters than the 1,100,000 that an account may send to /api/update in the next test:
  // what is too much depends on where it goes.
  const huge = 'x'.repeat(1_000_000);
  const cases: [string, object][] = [
    ['/api/color-profiles', { name: 'huge', colors: huge }],
    ['/api/settings/brand-colours', { colours: [huge] }],
    ['/api/settings/font', { font: huge }],
    ['/api/message/send', { receiverId: ann.id, text: huge }],
    ['/api/message/send', { receiverId: ann.id, text: 'hello', metadata: huge }],
  ];
  for (const [path, body] of cases) {
    assert.equal((await postJson(server.url + path, body, ann.headers)).status, 413, path);
  }
  // Runs from a[0][b] to a[299][b]. That is only a few kilobytes, so the number of fields is what
  // is refused.
  const form = new URLSearchParams(Array.from({ length: 300 }, (_, field) => `a[${field}][b]=`).join('&'));
  assert.equal((await fetch(`${server.url}/api/update`, { method: 'POST', body: form })).status, 413);
});

test('strangers may send little, whoever has an account as much as the system needs', async () => {
  const byToken = { 'X-Render-Token': ann.render_token };
  const [long, many] = [{ f0: 'x'.repeat(1_100_000) }, { f0: Array(30_000).fill(1) }];
  assert.equal((await postJson(`${server.url}/api/update?token=${ann.render_token}`, many)).status, 200);
  // Without an account, one long text is too large (413), and 30,000 numbers are refused with 400
  // although they take only about 60 KB. A forged token counts like none. Session and render token
  // both raise the limits, but more than a million values are too many even then.
  const cases: [object, Record<string, string>, number][] = [
    [long, {}, 413],
    [many, {}, 400],
    [many, { 'X-Render-Token': 'forged' }, 400],
    [long, ann.headers, 200],
    [many, byToken, 200],
    [{ f0: Array(1_100_000).fill(1) }, ann.headers, 400],
  ];
  for (const [body, headers, status] of cases) {
    assert.equal((await postJson(`${server.url}/api/update`, body, headers)).status, status);
  }
});

const LARGE = JSON.stringify({ f0: 'x'.repeat(20_000) });

/** Sends half of something large. */
async function begin(url: string, { headers }: TestAccount, type = 'application/json') {
  // The length announces all 20,009 characters while only 10,000 follow, so the server goes on
  // waiting for the rest. Its "continue" tells that it has received the headers; before that the
  // request might still be on its way.
  const about = { 'Content-Type': type, 'Content-Length': LARGE.length, Expect: '100-continue' };
  const begun = request(url, { method: 'POST', headers: { ...headers, ...about } });
  // Destroying the request later can raise an error on it, which would end the test process if
  // nobody listened.
  begun.on('error', () => {}).write(LARGE.slice(0, 10_000));
  await once(begun, 'continue');
  return begun;
}
const beginFive = (...what: Parameters<typeof begin>) => Promise.all(Array.from({ length: 5 }, () => begin(...what)));

test('an account that sends much at once waits for itself, and nobody else does', async () => {
  const bob = await registerAccount(server.url, 'bob@example.com');
  // Five halves are as much as the account may have under way, so the sixth request waits although
  // its body is sent in full below.
  const half = await beginFive(`${server.url}/api/update`, ann);
  const next = await begin(`${server.url}/api/update`, ann);
  let isAnswered = false;
  const answered = once(next, 'response').then(() => {
    isAnswered = true;
  });
  next.end(LARGE.slice(10_000));
  // Bob's complete round trip also gives the server time to answer the sixth request, which makes
  // the check after it mean something.
  assert.equal((await postJson(`${server.url}/api/update`, JSON.parse(LARGE), bob.headers)).status, 200);
  assert.equal(isAnswered, false);
  // Giving up one of the five makes room, and only then may the answer come.
  half.pop()!.destroy();
  await answered;
  for (const begun of half) begun.destroy();
});

test('a graphic waits for no upload of its account, and on a desktop for nothing', async (t) => {
  const desktop = await startTestServer({ desktop: true });
  t.after(() => desktop.stop());
  const eve = await registerAccount(desktop.url, 'eve@example.com');
  const half = [
    ...(await beginFive(`${server.url}/api/templates/upload`, ann, 'multipart/form-data; boundary=x')),
    ...(await beginFive(`${desktop.url}/api/playlist/save`, eve)),
  ];
  assert.equal((await postJson(`${server.url}/api/update`, JSON.parse(LARGE), ann.headers)).status, 200);
  assert.equal((await postJson(`${desktop.url}/api/update`, JSON.parse(LARGE), eve.headers)).status, 200);
  // Had the server dropped one of the halves, the two answers above would not show that a graphic
  // gets past them.
  assert.ok(
    half.every(({ destroyed }) => !destroyed),
    'nothing was given up before',
  );
  for (const begun of half) begun.destroy();
});

test('an upload whose form is broken is refused in words', async () => {
  const post = async (path: string, body: string, type = 'multipart/form-data; boundary=x') => {
    const headers = { ...ann.headers, 'Content-Type': type };
    const answer = await fetch(`${server.url}/api/${path}`, { method: 'POST', headers, body });
    return [answer.status, ((await answer.json()) as { error: string }).error];
  };
  const part = (name: string) => `--x\r\nContent-Disposition: form-data; name="${name}"\r\n\r\n1\r\n`;
  // The name closes its own quote: for "font" the header reads name="font"; filename="half", which
  // makes the part a file. As no closing boundary follows, the upload breaks off inside it.
  const half = (name: string) => part(`${name}"; filename="half`);
  const broken = (why: string) => [400, `The upload can't be read: ${why}`];
  const uploads = { 'fonts/upload': 'font', 'logos/upload': 'logo', 'templates/upload': 'template' };
  for (const [path, field] of Object.entries(uploads)) {
    // The header names no boundary here, so the body can't be split at all, though it is complete.
    const unbounded = await post(path, `${part('a')}--x--\r\n`, 'multipart/form-data');
    assert.deepEqual(unbounded, broken('Multipart: Boundary not found'), path);
    for (const cut of [half(field), part('a')]) {
      assert.deepEqual(await post(path, cut), broken('Unexpected end of form'), path);
    }
  }
  // Well formed up to its closing boundary; only the number of fields is wrong.
  const many = `${part('a').repeat(20)}--x--\r\n`;
  assert.deepEqual(await post('fonts/upload', many), broken('Too many fields'));
});

/** What a machine says of itself when it stumbles over a value. */
const STUMBLES = /sqlite|constraint|is not a function|cannot read|primitive|argument must|parameter|ENAMETOOLONG/i;

/** Makes a film for every answer. */
const TAKES_MINUTES = '/api/record';

test('whatever stands in a field, the answer is in words and names no place on the computer', async () => {
  // A real row for the ids below. With invented ones many requests would end at "not found" before
  // the wrong field was looked at.
  const added = await postJson(`${server.url}/api/playlist/add`, { bucketId: 'ann@example.com' }, ann.headers);
  const { id } = ((await added.json()) as { item: { id: number } }).item;
  const known = { id, sourceId: id, draggedId: id, targetId: id, itemIds: [id], playlistId: null };
  // The first can't be turned into text or a number, since its toString and valueOf aren't
  // functions; JavaScript then throws an error that speaks of a "primitive", one of the words
  // looked for in the answers.
  const wrongKinds = [{ toString: 1, valueOf: 1 }, [], null, 'x'.repeat(5000)];

  // Parameters can stand beside the methods of a path and must not be taken for one.
  for (const [path, { parameters: _, ...operations }] of Object.entries(document.paths)) {
    if (path === TAKES_MINUTES) continue;
    // Each placeholder becomes 1: "/api/teams/{id}" is asked as "/api/teams/1".
    const url = `${server.url}${path.replace(/\{\w+\}/g, '1')}?token=${ann.render_token}`;
    for (const [method, { requestBody }] of Object.entries(operations)) {
      const schema = requestBody && resolved(requestBody).content['application/json']?.schema;
      const fields = Object.entries(schema ? fieldsOf(schema) : {});
      const sensible = { ...Object.fromEntries(fields.map(([name, field]) => [name, plainValue(field)])), ...known };
      // One request for each pair of field and wrong value, the other fields staying sensible:
      // three fields make twelve requests. An operation without a JSON body makes none, which also
      // keeps fetch from being given a GET with a body, which it refuses.
      const tries = fields.flatMap(([name]) => wrongKinds.map((wrong) => ({ [name]: wrong })));
      await Promise.all(
        tries.map(async (wrong) => {
          const answer = await fetch(url, {
            method: method.toUpperCase(),
            headers: { 'Content-Type': 'application/json', ...ann.headers },
            body: JSON.stringify({ ...sensible, ...wrong }),
          });
          const text = await answer.text();
          const sent = `${method} ${path} with ${JSON.stringify(wrong).slice(0, 60)}`;
          // Only refusals are searched for these words, as a successful answer may rightly contain
          // them. The server's folder may stand in no answer at all.
          if (answer.status >= 400) assert.doesNotMatch(text, STUMBLES, sent);
          assert.ok(!text.includes(server.folder), sent);
        }),
      );
    }
  }
});
