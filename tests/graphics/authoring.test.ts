/*
 * Checks the ways in which a graphic gets into the library, through the short form, the designer's
 * interface and an uploaded package, and that it can then be played. Most tests share one server,
 * one operator and one browser, so graphics made by one test are still there for the next, and
 * names must not collide by accident. Requests go out with the operator's headers unless another
 * account is given. Where an exact number of graphics or a full disk matters, a test uses a fresh
 * account or a server of its own.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { after, before, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import type { Browser } from 'playwright-core';
import { postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { keepOnAir, pressKey } from '../support/atController.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let operator: TestAccount;
let browser: Browser;

before(async () => {
  const desk = await startDesk();
  server = desk.server;
  operator = desk.operator;
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

interface Listed {
  name: string;
  filename: string;
  isUserTemplate?: true;
  fields: string[];
  defaultPlacement: string;
  defaultDuration: number;
  templateDescriptor: { id: string; format: string; mainUrl: string; manifestUrl: string };
}

/**
 * Sends as the operator by default and returns the status beside the parsed answer, so refusals
 * can be compared like successes. The answer must be JSON in either case.
 */
async function post(path: string, body: unknown, { headers } = operator) {
  const response = await postJson(server.url + path, body, headers);
  return { status: response.status, answer: (await response.json()) as Record<string, string> };
}

/**
 * Templates without the isUserTemplate flag are dropped, which leaves the graphics that were made
 * or uploaded. The second parameter allows asking a server other than the shared one.
 */
async function madeBy({ headers }: TestAccount, on = server): Promise<Listed[]> {
  const listed = (await (await fetch(`${on.url}/api/templates`, { headers })).json()) as Listed[];
  return listed.filter(({ isUserTemplate }) => isUserTemplate);
}

const aText = (fieldName: string, content: string) => ({
  type: 'text',
  name: fieldName,
  editableField: true,
  fieldName,
  content,
});
/**
 * The extra properties are spread last, so they can add overwrite or a description and would also
 * replace the name or document.
 */
const design = (name: string, more: object = {}) => ({ name, document: { layers: [aText('guest', name)] }, ...more });

test('somebody new fills in the short form, finds the graphic among the templates and plays it on both outputs', async () => {
  const context = await browser.newContext({ viewport: { width: 1366, height: 768 } });
  const controller = await context.newPage();
  await controller.goto(`${server.url}/controller`);
  // The wait for the new page is set up before the click, since a page that opened earlier would
  // be missed.
  const opened = context.waitForEvent('page');
  await controller.getByRole('button', { name: 'Make one' }).click();
  const form = await opened;
  await form.getByRole('button', { name: 'Fill in a short form' }).click();
  await form.getByPlaceholder('Name in the library').fill('Гость 1');
  // Text that looks like markup would end a script or break an attribute if it were written into
  // the page unescaped. Further down the outputs must show it literally.
  await form.getByLabel('Text of line 1').fill('</script> & "Ada"');
  await form.getByRole('button', { name: 'Add to library' }).click();
  await form.getByRole('button', { name: 'Make another' }).click();
  await form.getByPlaceholder('Name in the library').fill('Гость 1');
  await form.getByRole('button', { name: 'Add to library' }).click();
  await form.getByText('A template named "Гость 1" already exists.').waitFor();
  await form.getByPlaceholder('Name in the library').fill('Typed on');
  // The handler changes the form while the request is held, after its body was already made. The
  // saved graphic is then older than what the form shows, so the form must go on saying that it is
  // not saved.
  await form.route('**/api/v1/ograf/graphics', async (request) => {
    await form.getByLabel('Text of line 1').fill('Typed while it was saved');
    await request.continue();
  });
  const add = form.getByRole('button', { name: 'Add to library' });
  // The response is awaited together with the click, because a wait that began afterwards could
  // miss it.
  await Promise.all([form.waitForResponse('**/api/v1/ograf/graphics'), add.click()]);
  await form.locator('button:enabled', { hasText: 'Add to library' }).waitFor();
  await form.getByText('Not saved yet').waitFor();

  const outputs = await Promise.all([1, 2].map(() => context.newPage()));
  await Promise.all(outputs.map((page, i) => page.goto(`${server.url}/${i + 1}/${operator.render_token}`)));
  // The search is typed in lower case although the name begins with a capital, so it must ignore
  // case in Cyrillic too.
  await controller.getByLabel('Find a template').fill('гость');
  await controller.getByRole('button', { name: 'Гость 1' }).click();
  const fields = controller.getByLabel('Fields');
  await keepOnAir(controller);
  // Each output is switched on, checked and switched off before the next one, so a graphic that
  // appeared on the wrong output would not pass for the right one.
  for (const [i, output] of outputs.entries()) {
    await fields.getByRole('button', { name: `${i + 1}`, exact: true }).click();
    await pressKey(controller, 'F1');
    // Frames marked as waiting are passed over, so only a graphic that is really shown counts.
    const box = output.frameLocator('iframe:not(.waiting)').locator('.box.shown');
    await box.getByText('</script> & "Ada"').waitFor();
    await pressKey(controller, 'F2');
    await box.waitFor({ state: 'detached' });
  }
  await context.close();
});

test('a graphic is refused for what is wrong with it, and never takes the place of anything else', async () => {
  const [forms, designs] = ['/api/v1/ograf/graphics', '/api/v1/ograf/designer'];
  // The rows run in order and build on each other: a name must have been accepted with 201 before
  // the same name can be refused with 409. The last column is the expected error, or true where no
  // message is compared.
  const sent: [string, unknown, number, RegExp | true][] = [
    [forms, { name: '   ' }, 400, /^Template name is required\.$/],
    [forms, { name: '!!!' }, 400, /^Template name must contain letters or numbers\.$/],
    [forms, { name: 'Lower Third' }, 201, true],
    ['/api/ograf/create', { name: 'Lower Third' }, 409, /^A template named "lower-third" already exists\.$/],
    [designs, design('Lower Third', { overwrite: true }), 409, /^"lower-third" exists but was not created by OGRAPH/],
    [designs, { name: 'Empty', document: { layers: [] } }, 400, /at least one layer/],
    [designs, {}, 400, /^Template name is required\.$/],
    [designs, design('Café Zürich'), 201, true],
    ['/api/ograf/designer', design('Café Zürich'), 409, /^A template named "cafe-zurich" already exists\.$/],
    [designs, design('Café Zürich', { overwrite: true }), 201, true],
  ];
  for (const [path, body, status, told] of sent) {
    const { status: answered, answer } = await post(path, body);
    assert.equal(answered, status, JSON.stringify(answer));
    if (told !== true) assert.match(answer.error!, told);
  }
});

test('a graphic arrives whole however its request is sent, and one that is too large is refused', async () => {
  // The letter é takes two bytes in UTF-8, so a million of them make about two megabytes. A length
  // counted in characters would cut such a body short.
  const long = { description: 'é'.repeat(1_000_000), overwrite: true };
  const json = Buffer.from(JSON.stringify(design('Sent', long)));
  // One body is sent at once, compressed, and as a stream whose length is not announced. Without
  // its last byte the JSON lacks the closing brace and gives 400, while 36 MiB of spaces must be
  // refused for size with 413.
  const sent: [string, Uint8Array | ReadableStream, Record<string, string>, number][] = [
    ['at once', json, {}, 201],
    ['packed', gzipSync(json), { 'Content-Encoding': 'gzip' }, 201],
    ['without its length', new Blob([json]).stream(), {}, 201],
    ['cut short', json.subarray(0, -1), {}, 400],
    ['too large', Buffer.alloc(36 * 1024 * 1024, ' '), {}, 413],
  ];
  for (const [how, body, more, status] of sent) {
    const headers = { ...operator.headers, 'Content-Type': 'application/json', ...more };
    // Fetch accepts a stream as a body only with duplex set to half; the cast is there for this
    // option.
    const request = { method: 'POST', headers, body, duplex: 'half' } as RequestInit;
    const response = await fetch(`${server.url}/api/v1/ograf/designer`, request);
    assert.equal(response.status, status, `${how}: ${await response.text()}`);
  }
});

test('a drawn graphic that is saved again keeps what its team has set, and goes as a package into another account', async () => {
  const ben = await registerAccount(server.url, 'ben@example.com');
  const { answer } = await post('/api/v1/ograf/designer', design('Guest'));
  const [drawn] = (await madeBy(operator)).filter(({ name }) => name === answer.slug || name === 'Guest');
  // The duration is sent as the text "3" and comes back from the list as the number 3.
  const settings = { category: 'Desk', defaultDuration: '3', defaultPlacement: '1,2,center' };
  await post('/api/templates/update-meta', { templateName: drawn!.filename, ...settings });
  // This save mentions neither category, duration nor placement, so whatever is found afterwards
  // must have been carried over from the settings above.
  const saved = await post('/api/v1/ograf/designer', design('Guest', { overwrite: true, description: 'Second' }));
  assert.deepEqual([saved.status, saved.answer.updated], [201, true]);
  const again = (await madeBy(operator)).find(({ filename }) => filename === drawn!.filename)!;
  assert.deepEqual([again.defaultDuration, again.defaultPlacement], [3, '1,2,center']);
  // The account itself serves as the options of fetch, which works because it keeps its headers
  // under that name.
  const stored = await fetch(
    `${server.url}/api/templates/user-meta?name=${encodeURIComponent(drawn!.filename)}`,
    operator,
  );
  assert.equal(((await stored.json()) as { manifest: { v_category: string } }).manifest.v_category, 'Desk');

  await post('/api/v1/ograf/graphics', { name: 'Simple' });
  for (const slug of ['guest', 'simple']) {
    const exported = await fetch(`${server.url}/api/templates/export-package?name=${slug}`, operator);
    const { packageBase64 } = (await exported.json()) as { packageBase64: string };
    const form = new FormData();
    form.append('template', new File([Buffer.from(packageBase64, 'base64')], `${slug}.zip`));
    // Only the headers of the account are passed on, without a content type: fetch has to set that
    // itself, with the boundary of the form.
    const { headers } = ben;
    const uploaded = await fetch(`${server.url}/api/templates/upload`, { method: 'POST', headers, body: form });
    assert.equal(((await uploaded.json()) as { format: string }).format, 'ograf-v1');
  }
  // Ben's account is new, so the two uploads must be all it has.
  assert.equal((await madeBy(ben)).length, 2);
});

test('a client of another maker fetches a graphic from the catalogue and plays it in a page of its own', async () => {
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  // The page lives at an origin of its own. Its root is an empty document, and any other path is
  // fetched from the test server, so the module loads without a request across origins.
  await page.route('http://renderer.test/**', async (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === '/') await route.fulfill({ contentType: 'text/html', body: '<!doctype html>' });
    else await route.fulfill({ response: await page.request.get(server.url + pathname) });
  });
  await page.goto('http://renderer.test/');
  const { answer } = await post('/api/v1/ograf/graphics', { name: 'Outside', fields: 'headline' });
  const { mainUrl } = (answer as unknown as { descriptor: { mainUrl: string } }).descriptor;
  // The class is registered under a name chosen here, so the graphic cannot rely on a fixed
  // element name. Loading must finish before playing, and skipping the animation lets the box be
  // measured at once.
  const results = await page.evaluate(`(async () => {
    const { default: Graphic } = await import('${mainUrl}');
    customElements.define('a-graphic', Graphic);
    document.body.style.margin = 0;
    window.graphic = document.body.appendChild(new Graphic());
    const data = { headline: '<b>Made elsewhere</b>' };
    return [await graphic.load({ renderType: 'realtime', data }), await graphic.playAction({ skipAnimation: true })];
  })()`);
  assert.deepEqual(results, [{ statusCode: 200 }, { statusCode: 200, currentStep: 1 }]);
  const placeOfBox = async () => (await page.getByText('<b>Made elsewhere</b>').locator('..').boundingBox())!;
  const unplaced = await placeOfBox();
  // Without a placement the box stands 70 pixels from the left and ends at 1010, which is 70
  // pixels above the lower edge of 1080.
  assert.deepEqual([unplaced.x, unplaced.y + unplaced.height].map(Math.round), [70, 1010]);
  await page.evaluate("graphic.updateAction({ data: { placement: { x: 0, y: 0, origin: 'center' } } })");
  const box = await placeOfBox();
  // With the origin in the centre, an offset of 0, 0 puts the middle of the box at 960, 540, half
  // of 1920 by 1080.
  assert.deepEqual([box.x + box.width / 2, box.y + box.height / 2].map(Math.round), [960, 540]);
  assert.deepEqual(await page.evaluate('graphic.stopAction({})'), { statusCode: 200 });
  // The element remains in the page after stopping, so its opacity is compared and not its
  // presence.
  assert.equal(await page.evaluate("getComputedStyle(graphic.shadowRoot.querySelector('.box')).opacity"), '0');
  await page.close();
});

/** A computer whose disk takes two megabytes of templates. */
const SMALL_DISK = `mkdir -p "$HOME/.torva/UserTemplates"
  mount -t tmpfs -o size=2m tmpfs "$HOME/.torva/UserTemplates" && exec "$0" "$@"`;
/**
 * Tries the same kind of mount in a namespace of its own, where it disappears with the command. If
 * unshare is absent or not permitted, the status is not 0 and the test is skipped.
 */
const canHaveDisks = spawnSync('unshare', ['--mount', 'mount', '-t', 'tmpfs', 'tmpfs', '/tmp']).status === 0;

test('with a full disk the graphic that stands there stays whole', {
  skip: !canHaveDisks && 'only an administrator of Linux, and not in every container, can have such a disk',
}, async () => {
  // The shell mounts the small disk and then replaces itself with the command that follows, so the
  // server sees the limit and the rest of the computer does not.
  const small = await startTestServer({ desktop: true, runner: ['unshare', '--mount', 'sh', '-c', SMALL_DISK] });
  const ann = await registerAccount(small.url, 'ann@example.com');
  // Overwrite is set last and therefore applies to each save. The error is undefined when the save
  // succeeded.
  const save = async (body: object) => {
    const answer = await postJson(`${small.url}/api/v1/ograf/designer`, { ...body, overwrite: true }, ann.headers);
    return [answer.status, ((await answer.json()) as { error?: string }).error];
  };
  assert.deepEqual(await save(design('Guest')), [201, undefined]);
  const [guest] = await madeBy(ann, small);
  // The stored document lies beside the page of the graphic, so its address comes from exchanging
  // the file name.
  const read = async () =>
    (await fetch(`${small.url}/${guest!.filename.replace('wrapper.html', 'designer.json')}`)).text();
  const before = await read();

  // The image alone takes 1.5 million characters of a disk of two megabytes.
  const photo = { type: 'image', imageSrc: `data:image/webp;base64,${'A'.repeat(1_500_000)}` };
  const refused = await save({ name: 'Guest', document: { layers: [photo] } });
  assert.deepEqual(refused, [507, 'The disk of this computer is full']);
  assert.equal(await read(), before);
  // A small graphic still fits afterwards, which shows that the refused save did not leave the
  // disk full.
  assert.deepEqual(await save(design('Another')), [201, undefined]);
  await small.stop();
});
