/*
 * Installs guest packages on a test server, plays them by commands and checks what an output page
 * shows. The tests share one server, account, browser and output page, so what one leaves on air
 * or among the recorded pictures is there for the next. WATCH runs inside that page and adds an
 * entry to its list for every picture; stands waits on the newest entries, and film takes all of
 * them out. A test therefore usually plays, waits with stands, and then checks with film what was
 * seen on the way.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { commandFor, type Look } from '../../app/pages/controller/model/command.ts';
import type { Row } from '../../app/pages/controller/model/rundown.ts';
import { fieldsOf, initialValues, type Template } from '../../app/pages/controller/model/templates.ts';
import type { AirTrouble } from '../../app/shared/protocol.ts';
import { placeOf } from '../../app/shared/templateNames.ts';
import { connectPage, postJson, type TestAccount } from '../support/accounts.ts';
import { keepOnAir, pressKey } from '../support/atController.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { rawZip } from '../support/rawZip.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';
import { freePort } from '../support/wholeDesktop.ts';

// Graphics by people who know the OGraf standard and nothing of this house, from their package to the picture.
const LOOK: Look = { colors: null, standardLogoWhiteUrl: null, standardLogoRgbUrl: null, lift: 0 };
/**
 * The borrowed files come from the built app, so the gallery needs a build in dist. They are read
 * only when it is installed, as their data are functions.
 */
const built = join(import.meta.dirname, '../../dist/app/Templates/RU3');
/** What the gallery brings along, so that it needn't lie here. */
const borrowed = [
  { name: 'caption.woff2', data: () => readFileSync(join(built, 'instrument-sans-latin-wdth-normal.woff2')) },
  { name: 'picture.webp', data: () => readFileSync(join(built, 'thumbnail.webp')) },
];

let server: TestServer;
let account: TestAccount;
let browser: Browser;
let page: Page;
before(async () => {
  ({ server, operator: account } = await startDesk({ PORT: await freePort() }));
  browser = await launchBrowser();
  page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  // An init script runs in each frame ahead of the page's own scripts, which is why WATCH first
  // checks that it is in the top one. It pauses the moves that have an end and pushes them on by
  // 40 ms a picture, so a fade of 400 ms is seen in about ten steps however slow the machine is.
  await page.addInitScript(WATCH);
  // Listening begins before the page is opened, since a connection made while it loads could
  // otherwise be missed. The promise is awaited last.
  const connected = hearsHub(page);
  await page.goto(`${server.url}/1/${account.render_token}`);
  await page.waitForFunction('window.__torvaReady');
  await connected;
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

/**
 * Notes for every picture what a viewer reads, how solid it is, and where it begins. Moves wait for the next picture: a
 * busy machine would leave out all that are between.
 */
const WATCH = `if (top === window) {
  window.pictures = [];
  const goOn = (move) => {
    const { endTime } = move.effect.getComputedTiming();
    if (endTime === Infinity || move.playState === 'finished') return;
    move.pause();
    move.currentTime += 40;
    if (move.currentTime >= endTime) move.finish();
  };
  const look = () => {
    const frames = document.querySelectorAll('#graphics iframe');
    pictures.push([...frames].filter((frame) => frame.checkVisibility({ visibilityProperty: true })).flatMap((frame) => {
      const all = [...frame.contentDocument.querySelectorAll('body *')];
      all.push(...all.flatMap(({ shadowRoot }) => [...(shadowRoot?.querySelectorAll('*') ?? [])]));
      const lines = all.filter((line) => !line.children.length && line.localName !== 'style' && line.textContent.trim())
        .filter((line) => line.checkVisibility({ visibilityProperty: true, opacityProperty: true }));
      const box = lines[0]?.parentElement;
      const picture = box ? { words: lines.map((line) => line.textContent).join(' | '),
        opacity: Number(frame.contentWindow.getComputedStyle(box).opacity), left: box.getBoundingClientRect().left } : [];
      all.flatMap((element) => element.getAnimations()).forEach(goOn);
      return picture;
    }));
    requestAnimationFrame(look);
  };
  addEventListener('DOMContentLoaded', look);
}`;

/**
 * One visible iframe at one moment. Opacity and left belong to the parent of the first line read,
 * so a fade on some other element doesn't show in them. An iframe without readable words adds no
 * entry at all.
 */
interface Picture {
  words: string;
  opacity: number;
  left: number;
}

/** Installs a guest's package and gives what the template browser then shows. */
async function install(name: string): Promise<Template> {
  const folder = join(import.meta.dirname, 'guests', name);
  // A recursive listing names folders as well, and those can't be read as files.
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((path) =>
    statSync(join(folder, path)).isFile(),
  );
  const entries = files.map((path) => ({ name: path, data: readFileSync(join(folder, path)) }));
  const more = name === 'gallery' ? borrowed.map((file) => ({ ...file, data: file.data() })) : [];
  return installPackage(name, [...entries, ...more]);
}

/**
 * Uploads the files as a zip called after the package, then asks for the list of templates and
 * picks the one whose folder has that name. The tests so play what the server made of the package,
 * not what they sent.
 */
async function installPackage(name: string, files: { name: string; data: Buffer }[]): Promise<Template> {
  const form = new FormData();
  form.append('template', new File([new Uint8Array(rawZip(files))], `${name}.zip`));
  const { headers } = account;
  const answer = await fetch(`${server.url}/api/templates/upload`, { method: 'POST', headers, body: form });
  assert.equal(answer.status, 200, await answer.text());
  const templates = (await (await fetch(`${server.url}/api/templates`, { headers })).json()) as Template[];
  return templates.find(({ filename }) => placeOf(filename).folder === name)!;
}

/**
 * Builds a rundown row as the controller would hold it. Later spreads win: the test's values
 * replace the template's initial ones, and the row's own keys come last, so a graphic's field
 * called id or duration can't displace them.
 */
function rowOf(template: Template, values: Record<string, unknown>): Row {
  const { filename, fields, defaultPlacement: placement } = template;
  const row = {
    id: 1,
    template: filename,
    fields: fields.join(),
    placement,
    renderTarget: 1,
    duration: 0,
    bucketId: null,
  };
  return { ...initialValues(template), ...values, ...row } as Row;
}

const send = (command: object) => postJson(`${server.url}/api/update`, command, account.headers);
const play = (template: Template, values: Record<string, unknown>) =>
  send({ ...commandFor(rowOf(template, values), template, LOOK), animation: 'animate-in' });
/**
 * The item is the id 1 that rowOf gives to every row, written as text.
 */
const takeOut = ({ filename }: Template) => send({ itemId: '1', template: filename, animation: 'animate-out' });

/** Waits until a viewer reads just this, and nothing moves any more. */
const stands = (words: string) =>
  page.waitForFunction(`{
    const last = pictures.slice(-5).map((picture) => JSON.stringify(picture));
    last.length === 5 && new Set(last).size === 1 && (pictures.at(-1)[0]?.words ?? '') === ${JSON.stringify(words)};
  }`);

/** What was on the picture since the last time, one after another. */
async function film(): Promise<Picture[]> {
  // splice(0) hands the pictures over and empties the list in one go, so none is lost or counted
  // twice between two calls. Moments with nothing to read are empty arrays and vanish in flat,
  // which is why an empty film means that nothing was seen. Afterwards stands needs five new
  // pictures before it can succeed.
  const pictures = await page.evaluate<Picture[][]>('pictures.splice(0)');
  return pictures.flat();
}

/**
 * A Set keeps the order of first sight, so this tells which texts came up and in what order, but
 * not whether an earlier one came back.
 */
const wordsOf = (pictures: Picture[]) => [...new Set(pictures.map(({ words }) => words))];
const isMoving = ({ opacity }: Picture) => opacity > 0 && opacity < 1;

test('a lower third plays once, changes where it stands, and leaves with its own animation', async () => {
  const strap = await install('strap');
  // Its package has no page of its own, and rundowns know it by one.
  assert.equal((await fetch(`${server.url}/${strap.filename}`)).status, 200);
  const ada = { name: 'Ada Exmaple', role: 'Engineer' };
  const [wrong, right] = ['Ada Exmaple | Engineer / Channel 9', 'Ada Example | Engineer / Channel 9'];
  // Strap leaves again on its second step, so two commands at once would take it straight out if
  // both reached it as a plain step.
  await Promise.all([play(strap, ada), play(strap, ada)]);
  await stands(wrong);
  const wayIn = await film();
  assert.ok(wayIn.some(isMoving));
  assert.deepEqual(wordsOf(wayIn), [wrong]);

  // A change can be quicker than the next picture.
  await stands(wrong);
  await postJson(`${server.url}/api/settings/font`, { font: { family: 'Georgia' } }, account.headers);
  await play(strap, { ...ada, name: 'Ada Example' });
  await stands(right);
  const changes = await film();
  assert.deepEqual(wordsOf(changes), [wrong, right]);
  // The last picture of the way in tells where the strap stands. If the new font or name made it
  // come in a second time, some picture would have another left or an opacity below 1.
  const { left } = wayIn.at(-1)!;
  for (const picture of changes) assert.deepEqual([picture.left, picture.opacity], [left, 1]);

  // The wrapper is made in the outer page, so disposedWith is kept there and can still be read
  // when the iframe is gone. bind keeps the component as this for the real dispose.
  await page.evaluate(`{
    const { ografComponent } = document.querySelector('#graphics iframe').contentWindow;
    const dispose = ografComponent.dispose.bind(ografComponent);
    ografComponent.dispose = (...given) => dispose(...(window.disposedWith = given));
  }`);
  await takeOut(strap);
  await page.locator('#graphics iframe').waitFor({ state: 'detached' });
  // An empty object has to arrive, not nothing: Strap takes its argument apart and would throw on
  // undefined.
  assert.deepEqual(await page.evaluate('disposedWith'), [{}]);
  const wayOut = await film();
  assert.ok(wayOut.some(isMoving));
  assert.deepEqual(wordsOf(wayOut), [right]);
});

test('nothing of a graphic is seen but what the operator wrote', async () => {
  // Each entry holds the package, the first values, the words they give, a change, and the words
  // after it. Lists are written as lines, as in a form: 'Merrow\nHalvik' reaches the gallery as
  // two places and reads 'Merrow, Halvik', while an empty list leaves 'Dusk ()'.
  const guests: [string, Record<string, unknown>, string, Record<string, unknown>, string][] = [
    // Builds itself in the open, and takes its time for every change.
    ['gallery', { caption: 'Dusk', places: 'Merrow\nHalvik' }, 'Dusk (Merrow, Halvik)', { places: [] }, 'Dusk ()'],
    // Has three steps, answers nothing, and is known by its manifest.
    ['quiz', { question: 'Where?', answers: 'Here\nThere' }, 'Where?', { question: 'When?' }, 'When?'],
    // Never says that it has played, nor that it has stopped; lies deep in its package, after a byte-order mark.
    ['sign', { text: 'Come in' }, 'Come in', { text: 'Closed' }, 'Closed'],
  ];
  for (const [name, values, words, change, changed] of guests) {
    const template = await install(name);
    await play(template, values);
    await stands(words);
    // For a graphic on air this has to arrive as an update. A further step would make the quiz
    // show its answers too, and the words would be 'When? | HERE | THERE'.
    await play(template, { ...values, ...change });
    await stands(changed);
    await takeOut(template);
    await stands('');
    // The film reaches from the installation to the empty picture, so a loading text or a
    // half-made change that was visible for a single picture would be one more entry here.
    assert.deepEqual(wordsOf(await film()), [words, changed], name);
  }
});

test('a graphic that refuses to load never shows, one that refuses a change stays as it was, and the operator reads why', async () => {
  const controller = await connectPage(server.url, { token: account.token });
  const trouble = () =>
    new Promise((heard) => controller.on('template:size', (told: AirTrouble) => told.trouble && heard(told.trouble)));
  // Both promises are made before the graphic is played, because the messages may come while play
  // is still being awaited.
  const [ended, refused] = [new Promise((heard) => controller.once('item:auto-stop', heard)), trouble()];
  await play(await install('refuses'), {});
  assert.equal(await refused, 'could not be shown: No licence for this renderer');
  assert.deepEqual(await ended, { itemId: '1', reason: 'render-auto-stop' });
  // The guest writes a text into its element before it refuses, so an empty film shows that this
  // text stayed hidden.
  assert.deepEqual(await film(), []);

  const quiz = await install('quiz');
  await play(quiz, { question: 'Where?' });
  await stands('Where?');
  const kept = trouble();
  // The quiz refuses a right answer whose number is above the count of its answers, and it does so
  // before it keeps the new data. The old question therefore still stands.
  await play(quiz, { question: 'When?', right: 9 });
  assert.equal(await kept, 'did not take a change: There is no such answer');
  await stands('Where?');
  await takeOut(quiz);
  controller.close();
});

test('a graphic that takes only what its manifest allows gets just that, whatever is done in its form', async () => {
  await install('forecast');
  const controller = await browser.newPage();
  await controller.goto(`${server.url}/controller`);
  await controller.getByRole('button', { name: /^Own/ }).click();
  await controller.getByRole('button', { name: 'Forecast', exact: true }).click();
  await keepOnAir(controller);
  await pressKey(controller, 'F1');
  // Forecast writes its properties in the order of its manifest, with 'none' for each that it
  // wasn't given. The words so tell which keys were left out of the data.
  await stands('Office 4 Merrow #10203080 none none left');

  const form = controller.getByLabel('Fields');
  const type = async (label: string, text: string) => {
    await form.getByLabel(label, { exact: true }).selectText();
    await controller.keyboard.type(text);
  };
  const change = async (words: string) => {
    await pressKey(controller, 'F4');
    await stands(words);
  };
  // A colour field sets only the first six digits; the opacity 80 at the end stays until its own
  // field is changed.
  await form.getByLabel('Veil', { exact: true }).fill('#a0b0c0');
  await form.getByRole('button', { name: 'right' }).click();
  await type('Degrees', '-0.5');
  await change('Office 4 Merrow #a0b0c080 none -0.5 right');
  // A quarter of 255 is 63.75, rounded to 64, which is 40 in hexadecimal: hence '#a0b0c040' below.
  await type('Veil: opacity', '25');
  await form.getByLabel('Edge').fill('#ffffff');
  await type('Office', 'Office 5');
  // An emptied number has to be left out, as an empty text would fail the guest's check of types.
  // It then reads 'none' again.
  await form.getByLabel('Degrees').clear();
  await change('Office 5 Merrow #a0b0c040 #ffffff none right');
  assert.equal(await controller.getByText('Office 5').count(), 0, 'what is hidden tells no row from another');
  await pressKey(controller, 'F2');
  await stands('');
  await controller.close();
});

test('what the guide for coding assistants shows can be installed as it stands there, and plays', async () => {
  const guide = readFileSync(
    join(import.meta.dirname, '../../app/web/public/downloads/TORVA-AI-TEMPLATE-GUIDE.md'),
    'utf8',
  );
  // Finds the code blocks that have a file name after their language, so a block opened with 'json
  // fields.json' is kept under 'fields.json'. Blocks without a name are passed over, and of two
  // with the same name the later one counts.
  const shown = new Map([...guide.matchAll(/^```\w+ (\S+)\n(.*?)^```$/gms)].map(([, name, text]) => [name!, text!]));
  const manifest = JSON.parse(shown.get('manifest.ograf.json')!);
  // New keys go behind those the manifest has already, so the fields added here come last in the
  // form. The check of kinds at the end starts from the fourth field.
  Object.assign(manifest.schema.properties, JSON.parse(shown.get('fields.json')!));
  const poll = await installPackage('poll', [
    { name: 'poll/manifest.ograf.json', data: Buffer.from(JSON.stringify(manifest)) },
    { name: 'poll/graphic.mjs', data: Buffer.from(shown.get('graphic.mjs')!) },
  ]);
  // The tags have to be read as letters. If the answer were taken as markup, only 'Merrow' would
  // be read between the bars.
  await play(poll, { question: 'Who won?', answer: '<b>Merrow</b>', share: '61' });
  await stands('Who won? | <b>Merrow</b> | 61%');
  await play(poll, { question: 'Who won?', answer: 'Merrow', share: '62' });
  await stands('Who won? | Merrow | 62%');
  await takeOut(poll);
  await stands('');
  const kinds = fieldsOf(poll).map(({ kind }) => kind);
  assert.deepEqual(kinds.slice(3), ['text', 'lines', 'colour', 'number', 'switch', 'choice', 'list', 'list']);
});
