/*
 * Uploads template packages to a test server over HTTP and checks what is refused, what is listed
 * and who may read the files. Packages are built in memory as raw zip entries, so a test can also
 * declare sizes and modes that don't fit the data. The server and the accounts ann and ben are
 * shared, and the tests build on each other: the template news_lt from the first one is exported,
 * shared and renamed later. Tests that need a clean slate register accounts of their own.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { connectPage, registerAccount, type TestAccount } from '../support/accounts.ts';
import { graphicFiles } from '../support/graphicFiles.ts';
import { type RawEntry, rawZip } from '../support/rawZip.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let ann: TestAccount;
let ben: TestAccount;
before(async () => {
  server = await startTestServer();
  ann = await registerAccount(server.url, 'ann@torva.test');
  ben = await registerAccount(server.url, 'ben@torva.test');
});
after(() => server.stop());

/** One request, signed in as the account if there is one; a body makes it a POST. */
async function ask<Body = Record<string, unknown>>(account: TestAccount | null, path: string, body?: unknown) {
  // A form gets no Content-Type here, because fetch has to write that header itself with the
  // boundary between the parts. Answers are parsed as JSON, which is why pages and scripts are
  // fetched without this helper.
  const isForm = body instanceof FormData;
  const response = await fetch(server.url + path, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { ...account?.headers, ...(body && !isForm ? { 'Content-Type': 'application/json' } : {}) },
    ...(body === undefined ? {} : { body: isForm ? body : JSON.stringify(body) }),
  });
  return { status: response.status, body: (await response.json()) as Body };
}

function formWith(field: string, filename: string, data: Buffer): FormData {
  const form = new FormData();
  form.append(field, new File([new Uint8Array(data)], filename));
  return form;
}

const install = (account: TestAccount, filename: string, zip: Buffer) =>
  ask(account, '/api/templates/upload', formWith('template', filename, zip));

/**
 * The folder is put directly before each name, so it has to bring its own slash: 'Lower/' and
 * 'a.html' give 'Lower/a.html'.
 */
const entriesOf = (files: Record<string, string>, folder = ''): RawEntry[] =>
  Object.entries(files).map(([name, data]) => ({ name: folder + name, data }));

interface Listed {
  filename: string;
  isUserTemplate?: true;
  templateDescriptor: { id: string; mainUrl: string; key: string } | null;
}

/**
 * The list also has entries that no team uploaded; these are dropped, so counts and first entries
 * below concern uploads only.
 */
const templatesOf = async (account: TestAccount) =>
  (await ask<Listed[]>(account, '/api/templates')).body.filter(({ isUserTemplate }) => isUserTemplate);

test('a refused package leaves the template that was there whole', async () => {
  const good = rawZip(entriesOf(graphicFiles({ id: 'kept' }), 'Lower/'));
  assert.equal((await install(ann, 'news lt.zip', good)).status, 200);
  const listed = await templatesOf(ann);
  // The template's folder is named after the zip, with the space turned into an underscore; the
  // folder 'Lower' inside it leaves no trace in the path.
  assert.match(listed[0]!.filename, /^UserTemplates\/team_\d+\/news_lt\/wrapper\.html$/);

  // Taking dispose out leaves only rest, so the faulty class has load and playAction and fails for
  // exactly one missing method.
  const { dispose, ...methods } = { dispose: 'dispose() {}', rest: 'load() {} playAction() {}' };
  const faulty = { ...graphicFiles(), 'graphic.mjs': `export default class extends HTMLElement { ${methods.rest} }` };
  // Each package is paired with the reason it must be refused for. The mode 0o120777 marks a Unix
  // symbolic link; a declared size of 1 contradicts 1 MiB of data; and 300 MiB is 314572800 bytes,
  // above the limit of 262144000, although the entry carries no such data.
  const refused: [RawEntry[], RegExp][] = [
    [[{ name: '../../../evil.html' }], /^Unsafe path/],
    [[{ name: 'a', data: '/etc', mode: 0o120777 }], /^Symbolic links/],
    [[{ name: 'a.html', data: Buffer.alloc(1 << 20), declaredSize: 1 }], /^Wrong size/],
    [[{ name: 'a.html', declaredSize: 300 * 1024 * 1024 }], /exceeds the uncompressed size limit \(262144000 bytes\)/],
    [entriesOf(faulty), /claims OGRAPH v1 .* \/main: Graphic module must implement dispose\(\)\./],
    [
      entriesOf({ 'manifest.ograf.json': '{"main":"a.js"}', 'a.html': '' }),
      /its manifest\.ograf\.json names no JavaScript/,
    ],
    [entriesOf({ 'manifest.ograf.json': '{"main":"a.mjs",}', 'a.html': '' }), /its manifest\.ograf\.json is no JSON/],
    [entriesOf({ 'pages/a.html': '', 'read me.txt': '' }), /its pages lie in folders inside it/],
  ];
  for (const [entries, reason] of refused) {
    // Sent under the name of the good template, so a package that was unpacked before being
    // refused would damage what is already there.
    const { status, body } = await install(ann, 'news lt.zip', rawZip(entries));
    assert.deepEqual([status, body.status], [400, 'error']);
    assert.match(String(body.error), reason);
  }
  // The unchanged list alone would not prove that the files survived, so the page itself is
  // fetched as well.
  assert.deepEqual(await templatesOf(ann), listed);
  assert.equal((await fetch(server.url + listed[0]!.templateDescriptor!.mainUrl)).status, 200);
  assert.equal((await ask(null, '/api/templates/upload', formWith('template', 'a.zip', good))).status, 401);
});

test('what runs uploaded scripts beside the sessions of visitors is in no frame of another site, outputs may be', async () => {
  const framedBy = async (path: string) => (await fetch(server.url + path)).headers.get('content-security-policy');
  // The last path differs in case and carries a query; the header must be there all the same.
  const runsThem = [
    '/UserTemplates/team_1/news_lt/wrapper.html',
    '/OgrafRuntime.html',
    '/ografruntime.html?manifest=x',
  ];
  for (const path of runsThem) assert.equal(await framedBy(path), "frame-ancestors 'self'", path);
  // get gives null for a header that is absent, so an output may be framed anywhere.
  assert.equal(await framedBy('/1/token'), null);
});

test('an OGraf client finds graphics and loads one by the catalogue’s address', async () => {
  // Two graphics in one zip, in folders with non-Latin names, so the addresses in the catalogue
  // have to survive encoding.
  const two = [
    ...entriesOf(graphicFiles({ id: 'clock' }), 'Часы/'),
    ...entriesOf(graphicFiles({ id: 'score' }), '得点/'),
  ];
  const page = await connectPage(server.url, { token: ben.token });
  // The listener is set before the upload, because the event may arrive before the upload's own
  // answer does.
  const told = new Promise((resolve) => page.once('templates:updated', resolve));
  const { status, body } = await install(ben, 'Табло.zip', rawZip(two));
  assert.equal(status, 200);
  assert.equal(((await told) as { action: string }).action, 'upload');
  page.disconnect();

  const { graphics } = (await ask<{ graphics: { id: string }[] }>(ben, '/ograf/v1/graphics')).body;
  const ids = graphics.map(({ id }) => id);
  // 'kept' is the graphic ann installed in the first test and must not show up for ben.
  assert.ok(ids.includes('clock') && ids.includes('score') && !ids.includes('kept'));
  const one = await ask<{ graphic: { main: string } }>(ben, '/ograf/v1/graphics/score');
  assert.equal(one.body.graphic.main, 'graphic.mjs');
  const catalog = (await ask<{ graphics: { id: string; mainUrl: string }[] }>(ben, '/api/v1/ograf/graphics')).body;
  const module = await fetch(server.url + catalog.graphics.find(({ id }) => id === 'score')!.mainUrl);
  assert.match(module.headers.get('content-type') ?? '', /javascript/);
  assert.match(await module.text(), /extends HTMLElement/);
  assert.equal((await templatesOf(ben)).length, 2);
  // One delete by the package's name removes both graphics. It also leaves ben without templates,
  // which the next test needs when it takes the first in his list.
  assert.equal((await ask(ben, '/api/templates/delete', { name: body.template_name })).status, 200);
  assert.deepEqual(await templatesOf(ben), []);
});

test('a package exported here and shared gives another account the same graphic', async () => {
  interface Package {
    name: string;
    bytes: number;
    packageBase64: string;
  }
  const exported = (await ask<Package>(ann, '/api/templates/export-package?name=news_lt')).body;
  // The stated size is that of the decoded package, not of its longer base64 text.
  assert.equal(Buffer.from(exported.packageBase64, 'base64').length, exported.bytes);
  const share = await ask(ann, '/api/templates/share-package', { ...exported, receiverId: ben.id });
  const path = `/api/templates/share-package/${share.body.shareId}`;
  const received = (await ask<Package>(ben, path)).body;
  assert.equal(received.packageBase64, exported.packageBase64);
  const eve = await registerAccount(server.url, 'eve@torva.test');
  // A third account is refused a share that exists, while an altered id is simply not found.
  assert.equal((await ask(eve, path)).status, 403);
  assert.equal((await ask(eve, path.replace(/.$/, 'x'))).status, 404);

  await install(ben, `${received.name}.zip`, Buffer.from(received.packageBase64, 'base64'));
  const [mine, his] = [await templatesOf(ann), await templatesOf(ben)];
  // The copy lies in another team's folder, so the paths differ; the key must be equal
  // nonetheless.
  assert.equal(his[0]!.templateDescriptor!.key, mine[0]!.templateDescriptor!.key);
});

test('changed metadata shows in the list, and the graphic still conforms', async () => {
  // The duration goes in as the text '3' and has to come back from the list as the number 3.
  const change = {
    templateName: 'news_lt',
    displayName: 'News',
    category: 'Desk',
    defaultDuration: '3',
    defaultPlacement: '1,2,center',
  };
  assert.equal((await ask(ann, '/api/templates/update-meta', change)).status, 200);
  const [listed] = (await ask<Record<string, unknown>[]>(ann, '/api/templates')).body.filter(
    (one) => one.isUserTemplate,
  );
  assert.deepEqual([listed!.name, listed!.defaultDuration, listed!.defaultPlacement], ['News', 3, '1,2,center']);
  assert.equal((listed!.templateDescriptor as { format: string }).format, 'ograf-v1');
  assert.equal((await ask(ben, '/api/templates/user-meta?name=/')).status, 400);
});

test("a package can't take the list of templates away from its team", async () => {
  // Valid JSON with arrays nested 20,000 deep, enough to exhaust the stack of code that walks it
  // recursively. As settings beside a page it must be tolerated; as the name in a manifest it gets
  // the package refused.
  const deep = (name: string) => `{"${name}":${'['.repeat(20_000)}${']'.repeat(20_000)}}`;
  const page = { name: 'page.html', data: '<!doctype html>' };
  const settings = { name: 'template-placement.json', data: deep('valuesArray') };
  assert.equal((await install(ann, 'deep.zip', rawZip([page, settings]))).status, 200);
  assert.ok((await templatesOf(ann)).some(({ filename }) => filename.endsWith('deep/page.html')));
  assert.equal((await ask(ann, '/api/templates/user-meta?name=deep')).status, 200);

  // With its ending the name has 304 characters, more than the 255 that common file systems allow.
  const longName = entriesOf(graphicFiles({ main: `${'x'.repeat(300)}.mjs` }));
  const manifest = { name: 'a.ograf.json', data: deep('name') };
  for (const broken of [longName, [manifest]]) {
    assert.equal((await install(ann, 'broken.zip', rawZip(broken))).status, 400);
  }

  // Five manifests with 900,000 characters of description each make 4.5 million together. The
  // refusal is 413 and not 400, since it concerns the total size and not a fault in one of them.
  const long = (id: string) => entriesOf(graphicFiles({ id, description: 'x'.repeat(900_000) }), `${id}/`);
  const { status, body } = await install(ann, 'long.zip', rawZip(['a', 'b', 'c', 'd', 'e'].flatMap(long)));
  assert.deepEqual([status, body.error], [413, 'The manifests of your templates are too large']);
});

test('an uploaded template runs for nobody who has an account and nothing to do with its team', async () => {
  const [owner, stranger] = [
    await registerAccount(server.url, 'owner@torva.test'),
    await registerAccount(server.url, 'fay@torva.test'),
  ];
  assert.equal((await install(owner, 'mine.zip', rawZip(entriesOf(graphicFiles())))).status, 200);
  assert.equal((await install(stranger, 'own.zip', rawZip(entriesOf(graphicFiles())))).status, 200);
  // The second part of the path is the team's folder: 'UserTemplates/team_7/mine/wrapper.html'
  // gives 'team_7'. At least one template must be installed before this is called.
  const scopeOf = async (account: TestAccount) => (await templatesOf(account))[0]!.filename.split('/')[1]!;
  const [scope, own] = [await scopeOf(owner), await scopeOf(stranger)];
  const address = `/UserTemplates/${scope}/mine/wrapper.html`;
  const read = async (path: string, Cookie?: string) =>
    (await fetch(server.url + path, Cookie ? { headers: { Cookie } } : {})).status;

  assert.equal(await read(address), 200, 'render pages have no account');
  assert.equal(await read(address, owner.headers.Cookie), 200);
  // Other spellings of the same address: changed case and a doubled slash, an encoded climb out of
  // the stranger's own folder, an encoded letter, and the render prefix. Since %2f is no separator
  // to fetch, the climb reaches the server as written.
  const detours = [
    address,
    address.replace('/UserTemplates/', '/usertemplates//'),
    `/UserTemplates/${own}%2f..%2f${scope}/mine/wrapper.html`,
    `/UserTemplates/${encodeURIComponent(scope).replace('t', '%74')}/mine/wrapper.html`,
    `/render${address}`,
  ];
  for (const path of detours) assert.equal(await read(path, stranger.headers.Cookie), 404, path);
  // A page on a neighbouring host can set a cookie for this one, and it comes before the visitor's own.
  assert.equal(await read(address, `${owner.headers.Cookie}; ${stranger.headers.Cookie}`), 404);

  const team = scope.replace('team_', '');
  // Being added by the owner changes nothing yet. Only when the stranger switches to the team
  // himself does the same address open for him.
  await ask(owner, `/api/teams/${team}/members/add`, { email: stranger.email });
  assert.equal(await read(address, stranger.headers.Cookie), 404, 'put into a team unasked');
  await ask(stranger, `/api/teams/switch/${team}`, {});
  assert.equal(await read(address, stranger.headers.Cookie), 200);
});
