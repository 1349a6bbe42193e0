/*
 * Works the designer as a person would, with mouse and keys in a real browser, and checks the
 * page, the requests it sends and the files the server stores. All tests share one server, one
 * operator and one browser. Each opens the page in a browser context of its own, but what it saves
 * stays on the server, so a new test needs a name that is not yet taken in its team. Places are
 * given in pixels of a picture 1920 wide and converted to the screen. The tests with teams at the
 * end leave the operator in another team, and whatever runs after them starts there.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import sharp from 'sharp';
import type { DesignerDocument } from '../../app/shared/designer/document.ts';
import { postJson, type TestAccount } from '../support/accounts.ts';
import { keepOnAir, pressKey } from '../support/atController.ts';
import { gate } from '../support/gate.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { type RawEntry, rawZip } from '../support/rawZip.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';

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
  // If the setup failed halfway, either of the two may be undefined; a browser that never started
  // must not keep the server from being stopped.
  await browser?.close();
  await server?.stop();
});

/**
 * The part of a template's entry in the list that these tests read. The placement is one string,
 * such as 96,54,top-right, and the duration counts seconds.
 */
interface Listed {
  name: string;
  filename: string;
  defaultPlacement: string;
  defaultDuration: number;
}

/**
 * The query is added as it stands and has to bring its own question mark. Each call makes a new
 * context, which the test closes as a whole when it is done.
 */
const openDesigner = async (query = '') => {
  const context = await browser.newContext({ viewport: { width: 1366, height: 768 } });
  const page = await context.newPage();
  await page.goto(`${server.url}/ograf-designer.html${query}`);
  return page;
};

/** A place in the picture, in its own pixels, on the screen. */
async function onScreen(page: Page, x: number, y: number): Promise<[number, number]> {
  // The width gives the scale in both directions, as the picture keeps its shape. In a frame 960
  // wide, the place 600, 300 lies 300 to the right of the frame's corner and 150 below it. The
  // frame is measured on each call, so a layout that has shifted in the meantime does no harm.
  const frame = (await page.locator('.frame').boundingBox())!;
  return [frame.x + (x * frame.width) / 1920, frame.y + (y * frame.width) / 1920];
}

/**
 * Both ends are places in the picture. The four steps send several move events between press and
 * release, as a hand would.
 */
async function drag(page: Page, from: [number, number], to: [number, number]): Promise<void> {
  await page.mouse.move(...(await onScreen(page, ...from)));
  await page.mouse.down();
  await page.mouse.move(...(await onScreen(page, ...to)), { steps: 4 });
  await page.mouse.up();
}

/**
 * Draws a box 570 wide and 60 high from 130, y, fills it and gives it a plate, which adds a second
 * layer. The words go to whatever has the focus, so this relies on the new text taking keys as
 * soon as its box is drawn.
 */
async function drawText(page: Page, y: number, words: string): Promise<void> {
  await page.getByRole('button', { name: 'Text', exact: true }).click();
  await drag(page, [130, y], [700, y + 60]);
  await page.keyboard.type(words);
  await page.getByLabel('Plate', { exact: true }).selectOption('New plate');
}

test('somebody new draws a lower third with two fields and plays it on both outputs', async () => {
  const page = await openDesigner();
  await drawText(page, 780, 'Name');
  await drawText(page, 880, 'Role');
  await page.getByRole('button', { name: 'Save' }).click();
  // Other fields on the page may carry the same label; the one that asks for the graphic's name
  // when saving comes last.
  await page.getByLabel('Name', { exact: true }).last().fill('Guests of the harbour');
  await page.keyboard.press('Enter');
  await page.getByText(/^Saved \d/).waitFor();

  // It stands where it was drawn, and is placed by that corner.
  await page.getByRole('tab', { name: 'Try it' }).click();
  assert.equal(await page.getByLabel('Corner').inputValue(), 'bottom-left');
  // The text boxes begin at 130, but their plates reach 32 further out, so the left edge of the
  // whole graphic is at 98.
  assert.equal(await page.getByLabel('Position across').inputValue(), '98');

  const context = page.context();
  const outputs = await Promise.all([1, 2].map(() => context.newPage()));
  await Promise.all(outputs.map((output, i) => output.goto(`${server.url}/${i + 1}/${operator.render_token}`)));
  const controller = await context.newPage();
  await controller.goto(`${server.url}/controller`);
  await controller.getByLabel('Find a template').fill('harbour');
  await controller.getByRole('button', { name: 'Guests of the harbour' }).click();
  const fields = controller.getByLabel('Fields');
  await fields.getByLabel('Name', { exact: true }).fill('Dr Philippa Thistlewick');
  await fields.getByLabel('Role', { exact: true }).fill('Keeper of the lighthouse');
  await keepOnAir(controller);
  for (const [i, output] of outputs.entries()) {
    await fields.getByRole('button', { name: `${i + 1}`, exact: true }).click();
    await pressKey(controller, 'F1');
    // Frames with the class waiting are left out, so the words are looked for in the graphic that
    // has its turn.
    const graphic = output.frameLocator('iframe:not(.waiting)');
    await graphic.getByText('Dr Philippa Thistlewick').waitFor();
    await graphic.getByText('Keeper of the lighthouse').waitFor();
    await pressKey(controller, 'F2');
    // The text has to be gone from the document, not merely out of sight, before the next output
    // is tried.
    await graphic.getByText('Keeper of the lighthouse').waitFor({ state: 'detached' });
  }
  await context.close();
});

test('what is drawn by hand moves, is undone step by step, and is the same when it is opened again', async () => {
  const page = await openDesigner();
  const value = (name: string) => page.getByLabel(name, { exact: true }).inputValue();
  await page.getByRole('button', { name: 'Rectangle' }).click();
  await drag(page, [200, 300], [600, 500]);
  // The first drag draws the box; this one takes it at a point inside and moves it 100 to the
  // right.
  await drag(page, [400, 400], [500, 400]);
  const held = await value('X');
  // Key 1 goes to the start and key 2 to the hold. Dragging in the start gives the box another
  // place at that moment, 300 to the left, while X in the hold has to stay as it was.
  await page.keyboard.press('1');
  await drag(page, [400, 400], [100, 400]);
  assert.ok(Number(await value('X')) < Number(held) - 200);
  await page.keyboard.press('2');
  assert.equal(await value('X'), held);
  await page.getByLabel('Round corners').fill('40');
  // The first undo takes back the round corners and the second the drag in the start, so X there
  // equals that of the hold again. The single redo further down brings back the drag alone.
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.keyboard.press('1');
  assert.equal(await value('X'), held);
  await page.getByRole('button', { name: 'Redo' }).click();
  assert.ok(Number(await value('X')) < Number(held) - 200);

  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Box');
  await page.keyboard.press('Enter');
  await page.getByText(/^Saved \d/).waitFor();
  const { pathname } = new URL(page.url());
  assert.equal(pathname, '/ograf-designer.html');
  // The undo reaches back beyond the save and changes the document again. The second save asks for
  // no name, as the graphic has one by now.
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.getByRole('button', { name: 'Save' }).click();
  // This pattern ends with the time, so a line with more words behind the time does not match, as
  // it would with the looser pattern used after the first save.
  await page.getByText(/^Saved [\d:]+$/).waitFor();
  // The path data of the line in the lanes stands for the motion: if it is the same after
  // reloading, the keyframes came back as they were saved.
  const seen = await page.locator('.lanes .line').getAttribute('d');
  await page.reload();
  await page.getByText('In the library').waitFor();
  assert.equal(await page.locator('.lanes .line').getAttribute('d'), seen);
  await page.context().close();
});

test('whoever has a contrast theme draws in the colours that viewers will see', async () => {
  const page = await openDesigner();
  await page.getByRole('button', { name: 'Rectangle' }).click();
  await drag(page, [200, 300], [600, 500]);
  // The clip begins 100 to the left of the rectangle and 100 above it, so it shows some of the
  // bare picture as well as the shape. Its width and height are pixels of the screen, not of the
  // picture.
  const [x, y] = await onScreen(page, 100, 200);
  const drawn = () => page.screenshot({ clip: { x, y, width: 300, height: 200 } });
  const plain = await drawn();
  await page.emulateMedia({ forcedColors: 'active' });
  // Forced colours replace those of ordinary page elements; equal bytes show that neither the
  // shape nor the ground behind it was touched.
  assert.ok(plain.equals(await drawn()));
  await page.context().close();
});

test('a text stands at the right or in the middle of the box in which it was drawn, and longer ones grow from there', async () => {
  const page = await openDesigner();
  await page.getByRole('button', { name: 'Text', exact: true }).click();
  await drag(page, [600, 300], [1000, 360]);
  /** Where the words begin and end in the picture. */
  const ends = () =>
    page.evaluate<[number, number]>(`{
      const picture = [...document.querySelectorAll('.frame *')].find((element) => element.shadowRoot);
      const { left, right } = picture.shadowRoot.querySelector('.text span').getBoundingClientRect();
      const frame = document.querySelector('.frame').getBoundingClientRect();
      [left, right].map((end) => ((end - frame.left) * 1920) / frame.width);
    }`);
  // A glyph rarely fills its place to the very edge, and the scale of the frame brings fractions,
  // so 5 pixels of the picture are allowed either way.
  const isNear = (place: number, wanted: number) => assert.ok(Math.abs(place - wanted) < 5, `${place} for ${wanted}`);
  // The box reaches from 600 to 1000. Aligned left the words begin at 600, centred their middle is
  // at 800, and aligned right they end at 1000, however long they are.
  for (const words of ['12', '1,234,567,890,123,456,789']) {
    await page.getByLabel('Text', { exact: true }).last().fill(words);
    await page.getByRole('button', { name: 'Left' }).click();
    isNear((await ends())[0], 600);
    await page.getByRole('button', { name: 'Centre' }).click();
    const [from, to] = await ends();
    isNear((from + to) / 2, 800);
    await page.getByRole('button', { name: 'Right', exact: true }).click();
    const [begin, end] = await ends();
    isNear(end, 1000);
    // Aligned to the right, the long number is wider than the box and sticks out on the left,
    // before 600, while 12 stays inside. The comparison is thus expected to be true for the long
    // one and false for the short one.
    assert.equal(begin < 600, words.length > 2, `${begin}`);
  }
  await page.context().close();
});

test('whoever types other lengths stays in the part where he stood, and is told where a change makes it move', async () => {
  const page = await openDesigner();
  await drawText(page, 780, 'Name');
  // The buttons of the parts show more than the name of the part, so the pattern asks for its
  // beginning and a space. Waiting for the pressed one tells in which part the playhead stands.
  const stands = (part: string) => page.getByRole('button', { name: new RegExp(`^${part} `), pressed: true }).waitFor();
  const length = page.getByLabel('Length of Start');
  const typeLength = async (part: string) => {
    // A click on an empty place lets go of the layer, so that the lengths of the graphic can be
    // edited; the last step below selects the text again.
    await page.mouse.click(...(await onScreen(page, 1500, 200)));
    // Each fill is a state that typing passes through. A length of 0 leaves the start no time at
    // all, and the playhead must still not end up in another part.
    for (const digits of ['0', '0.', '0.9', '1.2']) await length.fill(digits);
    await stands(part);
    await page.getByRole('button', { name: 'Undo' }).click();
    await stands(part);
    await page.locator('.lanes').getByText('Name', { exact: true }).click();
  };
  const warning = page.getByText('Changes set a keyframe at 0.00 s');
  await typeLength('Hold');
  // In the hold a change sets no keyframe at 0.00 s, so there is nothing to warn of. After key 1
  // the same selection stands at the beginning, and the warning has to come.
  assert.equal(await warning.count(), 0);
  await page.keyboard.press('1');
  await warning.waitFor();
  await typeLength('Start');

  await page.getByLabel('Narrowest').fill('600');
  await page.getByLabel('Widest').click();
  // On the way to 900 the field holds 9 and 90, both less than the narrowest width of 600. These
  // passing values must not drag the other limit down with them.
  for (const digits of ['9', '90', '900']) await page.getByLabel('Widest').fill(digits);
  assert.equal(await page.getByLabel('Narrowest').inputValue(), '600');
  await page.context().close();
});

test('a refused save marks the layers at fault, and work that is not saved is asked for before it goes', async () => {
  const page = await openDesigner();
  await drawText(page, 780, 'Name');
  await drawText(page, 880, 'Role');
  await page.getByLabel('Text', { exact: true }).last().fill('Rule');
  // The focus is still in the text field, so the keys are pressed there; they have to undo the
  // step in the document, which shows when the lane is called Role again.
  await page.keyboard.press('Control+z');
  await page.locator('.lanes').getByText('Role', { exact: true }).waitFor();
  // The first text already has the field name text_1, so the second now clashes with it. Both
  // lanes are marked, not just the one changed last.
  await page.getByLabel('Name of the field').fill('text_1');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Twins');
  await page.keyboard.press('Enter');
  await page.getByText('OGRAPH field name "text_1" is used more than once.').waitFor();
  assert.equal(await page.locator('.lanes .fault').count(), 2);
  // The second text is selected, so the other one at fault is the first, whose content is Name.
  await page.getByRole('button', { name: 'Show the other' }).click();
  assert.equal(await page.getByLabel('Text', { exact: true }).last().inputValue(), 'Name');

  await page.locator('.title').click();
  await page.getByRole('button', { name: 'New graphic', exact: true }).last().click();
  await page.getByRole('button', { name: 'Stay' }).click();
  // Two texts with a plate each make four lanes; staying must keep them all.
  assert.equal(await page.locator('.lanes .lane').count(), 4);
  await page.locator('.title').click();
  await page.getByRole('button', { name: 'New graphic', exact: true }).last().click();
  await page.getByRole('button', { name: 'Leave it all the same' }).click();
  await page.getByText('An empty graphic').waitFor();
  await page.context().close();
});

test('nothing is drawn that a graphic on its way to the board would replace', async () => {
  const page = await openDesigner();
  await drawText(page, 780, 'Earlier');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Slow to come');
  await page.keyboard.press('Enter');
  // The address names the graphic a moment after the save. Reloading before that would open an
  // empty designer, with nothing on its way.
  await page.waitForURL(/graphic=/);
  const line = gate();
  // The request for the drawing waits at the gate until the test opens it, which keeps the
  // designer in the state of opening for as long as the keys are tried.
  await page.route(/designer\.json\?/, (route) => line.isOpen.then(() => route.continue()));
  await page.reload();
  await page.getByText('Opening…').waitFor();
  // These two keys draw a rectangle on an empty board. While the graphic is still coming they have
  // to do nothing, as it would replace what they drew.
  await page.keyboard.press('r');
  await page.keyboard.press('Enter');
  assert.equal(await page.locator('.lanes .lane').count(), 0);
  line.open();
  await page.getByText('In the library').waitFor();
  await drawText(page, 400, 'Later');
  // The earlier text still has its lane after a new one is drawn, so the graphic that came late
  // was opened in full and then added to.
  await page.locator('.lanes').getByText('Earlier', { exact: true }).waitFor();
  await page.context().close();
});

test('what another window has saved is not written over unasked', async () => {
  const page = await openDesigner();
  await drawText(page, 780, 'First');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Shared by two');
  await page.keyboard.press('Enter');
  await page.getByText(/^Saved \d/).waitFor();
  await page.waitForURL(/graphic=/); // it comes a moment after the save
  // The second window opens the same graphic by taking over the query of the first, and both start
  // from the same saved state.
  const other = await openDesigner(new URL(page.url()).search);
  const state = { here: page.getByText(/^Saved [\d:]+$/), there: other.getByText(/^Saved [\d:]+$/) };
  const drawnAndSaved = async (window: Page) => {
    await drawText(window, 400, 'More');
    await window.keyboard.press('Control+s');
  };
  await other.getByText('In the library').waitFor();
  await drawnAndSaved(other);
  await state.there.waitFor();
  // This window still builds on the state before the other one saved, so its save has to stop and
  // ask.
  await drawnAndSaved(page);
  await page.getByText('Another window has saved this graphic since.').waitFor();
  await page.getByRole('button', { name: 'Replace it' }).click();
  await state.here.waitFor();
  // Once it has replaced the other's work, this window is up to date again, and its next save goes
  // through without a question.
  await drawnAndSaved(page);
  await state.here.waitFor();

  // Deleted elsewhere, it is saved again without a question.
  const deleted = await postJson(`${server.url}/api/templates/delete`, { name: 'shared-by-two' });
  assert.equal(deleted.status, 200);
  await drawnAndSaved(page);
  await state.here.waitFor();
  await Promise.all([page, other].map((window) => window.context().close()));
});

test('whoever gives a field another name is told that rundowns have its texts under the one before', async () => {
  const page = await openDesigner();
  const warning = page.getByText('What rundowns have for “text_1”');
  const name = (name: string) => page.getByLabel('Name of the field').fill(name);
  await drawText(page, 780, 'Guest');
  // Before the first save no rundown can have texts for the field, so renaming it there and back
  // must leave no warning behind.
  await name('guest');
  await name('text_1');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Named anew');
  await page.keyboard.press('Enter');
  await page.getByText(/^Saved \d/).waitFor();
  assert.equal(await warning.count(), 0);
  // Now text_1 is saved, and a rundown may hold texts under it. The warning hangs on the
  // difference from the saved name, so undoing the change takes it away.
  await name('guest');
  await warning.waitFor();
  await page.getByRole('button', { name: 'Undo' }).click();
  await warning.waitFor({ state: 'detached' });
  await page.context().close();
});

test('whoever has no mouse draws, finds a template and leaves it again', async () => {
  const page = await openDesigner();
  await page.getByText('An empty graphic').waitFor();
  // The letter picks the tool and Enter draws the shape without a drag. The buttons below do the
  // same when Enter is pressed on them.
  await page.keyboard.press('e');
  await page.keyboard.press('Enter');
  await page.locator('.lanes').getByText('Ellipse 1').waitFor();
  await page.getByRole('button', { name: 'Rectangle' }).press('Enter');
  await page.locator('.lanes').getByText('Rectangle 1').waitFor();
  await page.getByRole('button', { name: 'Template' }).press('Enter');
  await page.getByLabel('Find a template').press('Escape');
  await page.getByLabel('Find a template').waitFor({ state: 'detached' });
  await page.context().close();
});

test('a graphic is drawn, arranged, set in motion and saved by keys alone', async () => {
  const page = await openDesigner();
  await page.getByText('An empty graphic').waitFor();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Goes from field to field with Tab, at most 40 times, until the wanted one has the focus, then
  // replaces all it holds. If it is not reached, the words land elsewhere and the checks at the
  // end fail.
  const fillIn = async (name: string, value: string) => {
    const isThere = () => page.getByLabel(name, { exact: true }).evaluate((field) => field.matches(':focus'));
    for (let tabs = 0; tabs < 40 && !(await isThere()); tabs++) await press('Tab');
    await press('Control+a');
    await page.keyboard.type(value);
  };
  await press('t', 'Enter');
  await fillIn('Text', 'Ada');
  await fillIn('Name of the field', 'Guest name');
  // Escape leaves the field first; otherwise the r would be typed into it instead of choosing the
  // rectangle.
  await press('Escape', 'r', 'Enter');
  await fillIn('Name of the layer', 'Strip');
  await fillIn('Width', '600');
  await fillIn('Height', '90');
  // Alt with the arrow changes the order of the layers: new ones are added at the end, yet the
  // strip is saved before the text. The other arrows move it 1 down, 10 down with Shift, and 1 to
  // the left.
  await press('Escape', 'Alt+ArrowDown', 'ArrowDown', 'Shift+ArrowDown', 'ArrowLeft');
  // In the start, Shift and the arrow move the strip 10 to the left and so set a keyframe. Alt
  // with the arrow then shifts that keyframe in time, 40 ms a press.
  await press('1', 'Shift+ArrowLeft', 'Alt+ArrowRight', 'Alt+ArrowRight');
  await press('Control+s');
  await page.keyboard.type('Without a mouse');
  // The wait for the request begins before Enter is pressed, as the request could otherwise be
  // gone before anybody listens.
  const sent = page.waitForRequest((request) => request.url().endsWith('/ograf/designer'));
  await press('Enter');
  const { document: saved } = (await sent).postDataJSON() as { document: DesignerDocument };
  await page.getByText(/^Saved \d/).waitFor();
  const [strip, text] = saved.layers;
  // The layer takes its name as typed, while the name of the field has an underscore in place of
  // the space.
  assert.deepEqual([strip!.name, text!.name, text!.fieldName], ['Strip', 'Guest name', 'Guest_name']);
  const { x, y, width, height } = strip!.states.hold;
  // The strip stood at 750, 485 before it was nudged: 750 - 1 = 749 and 485 + 1 + 10 = 496.
  assert.deepEqual([x, y, width, height], [749, 496, 600, 90]);
  const keys = strip!.timelineKeyframes.map(({ time, state }) => [time, state.x]);
  // The keyframe was moved twice by 40 ms, from 0 to 80, and lies 10 to the left of the hold: 749
  // - 10 = 739.
  assert.deepEqual(keys[0], [80, 739]);
  await page.context().close();
});

test('a photo is stored no larger than the picture, and light; a logo loses nothing', async () => {
  const page = await openDesigner();
  const plain = { width: 240, height: 120, channels: 3, background: '#c03020' } as const;
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const large = { ...plain, width: 4000, height: 3000 };
  // Three pictures: a small plain one, a large plain one and a large one full of noise, which
  // stands for a photo because it is hard to compress without loss.
  const files = await Promise.all(
    [plain, large, { ...large, noise }].map((create) => sharp({ create }).png().toBuffer()),
  );
  for (const [i, buffer] of files.entries()) {
    const name = ['Logo', 'Large logo', 'Harbour'][i]!;
    await page.locator('input[type=file]').first().setInputFiles({ name, mimeType: 'image/png', buffer });
    // Waiting for the lane before the next file is chosen keeps the layers in the order of the
    // files, on which the comparison by index below depends.
    await page.locator('.lanes').getByText(name, { exact: true }).waitFor();
  }
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Photo');
  const sent = page.waitForRequest((request) => request.url().endsWith('/ograf/designer'));
  await page.keyboard.press('Enter');
  const { document } = (await sent).postDataJSON() as { document: DesignerDocument };
  // The first group is the type of the picture and the second its content. A source that is not a
  // data address gives null and fails in the next line.
  const stored = document.layers.map(({ imageSrc }) => /^data:(.*);base64,(.*)$/.exec(imageSrc)!);
  const sizes = stored.map(([, , content]) => sharp(Buffer.from(content!, 'base64')).metadata());
  // 4000 by 3000 has to fit into 1920 by 1080. The height decides: 1080 / 3000 = 0.36, and 4000 ×
  // 0.36 = 1440. The plain picture stays PNG at that size, and the noisy one becomes WebP.
  assert.deepEqual(
    (await Promise.all(sizes)).map(({ width, height }, i) => [stored[i]![1], width, height]),
    [
      ['image/png', 240, 120],
      ['image/png', 1440, 1080],
      ['image/webp', 1440, 1080],
    ],
  );
  // The small logo is stored byte for byte as it was chosen, not merely at the same size.
  assert.equal(stored[0]![2], files[0]!.toString('base64'));
  await page.getByText(/^Saved \d/).waitFor();
  await page.context().close();
});

test('a font of the studio can be chosen, and the graphic brings it', async () => {
  const form = new FormData();
  // The font is taken from the built app, so the build has to exist before this test runs. It is
  // uploaded under another file name, from which the family Harbour Sans is made.
  const file = join(import.meta.dirname, '../../dist/app/Fonts/ibm-plex-sans-latin-wght-normal.woff2');
  form.set('font', new Blob([readFileSync(file)]), 'Harbour-Sans.woff2');
  await fetch(`${server.url}/api/fonts/upload`, { method: 'POST', body: form, ...operator });
  const page = await openDesigner();
  await drawText(page, 780, 'Name');
  await page.getByLabel('Font', { exact: true }).selectOption('Harbour Sans');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('In our font');
  const saved = page.waitForResponse((response) => response.url().endsWith('/ograf/designer'));
  await page.keyboard.press('Enter');
  const { descriptor } = (await (await saved).json()) as { descriptor: { manifestUrl: string } };
  await page.getByText(/^Saved \d/).waitFor();
  // The wrapper lies beside the manifest, so its address comes from replacing the last part of the
  // manifest's. Opened by itself, it has no designer around it that could have loaded the font.
  await page.goto(new URL('wrapper.html', server.url + descriptor.manifestUrl).href);
  // A family that is merely declared is not enough: its status becomes loaded when the page has
  // fetched the file for some text.
  const isThere = `[...document.fonts].some(({ family, status }) => family.includes('Harbour Sans') && status === 'loaded')`;
  await page.waitForFunction(isThere);
  await page.context().close();
});

test('opened and saved again, a graphic has lost nothing', async () => {
  const key = (time: number, state: object, more: object = {}) => ({ time, state, ...more });
  const film = { connectionId: '7', path: 'Clips/dusk.mov', sourceDuration: 9000, start: 500, trimEnd: 1500 };
  // Brings together what is easily lost on the way through the designer: a group, a reference
  // video, a label, properties and easings of keyframes, a link from a text to its plate, a hidden
  // layer and the fields of a nested template.
  const document = {
    groups: [{ id: 'badge', name: 'Badge', ids: ['disc', 'photo'] }],
    sourcePlacement: { x: 96, y: 114, origin: 'bottom-left' },
    layers: [
      { id: 'film', type: 'video', name: 'Dusk', referenceVideo: film },
      {
        id: 'plate',
        type: 'rect',
        name: 'Plate',
        timelineKeyframes: [key(0, { plateWidthScale: 0 }, { label: 'closed' })],
      },
      {
        id: 'name',
        type: 'text',
        name: 'Name',
        editableField: true,
        fieldName: 'name',
        content: 'Ada\nLovelace',
        textAnimation: { by: 'letter' },
        dynamicBackground: { enabled: true, targetLayerId: 'plate' },
        timelineKeyframes: [key(0, { textProgress: 0 }, { properties: ['textProgress'], easing: [0, 1, 1, 0] })],
      },
      {
        id: 'disc',
        type: 'ellipse',
        name: 'Disc',
        motionBlur: true,
        visible: false,
        easing: { end: [0.1, 0.2, 0.3, 0.4] },
      },
      { id: 'photo', type: 'image', name: 'Photo', imageSrc: 'data:image/png;base64,iVBORw0KGgo=' },
      {
        id: 'clock',
        type: 'template',
        name: 'Clock',
        templateSrc: '/templates/Clock/Clock.html',
        templateFields: [{ name: 'zone' }],
      },
    ],
  };
  const name = 'Everything';
  await postJson(`${server.url}/api/v1/ograf/designer`, { name, document }, operator.headers);
  const listing = await fetch(`${server.url}/api/templates`, operator);
  const listed = (await listing.json()) as { name: string; filename: string }[];
  const { filename } = listed.find((template) => template.name === name)!;
  const stored = async () => {
    const address = `${server.url}/${filename.replace(/[^/]*$/, 'designer.json')}`;
    return (await fetch(address, operator)).json();
  };
  // The server may complete a document when it stores it, so the comparison is between the stored
  // file before and after, not with the object above.
  const before = await stored();
  const page = await openDesigner(`?${new URLSearchParams({ graphic: filename })}`);
  await page.getByText('In the library').waitFor();
  // Nothing is changed before saving, so any difference comes from opening and writing alone.
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText(/^Saved \d/).waitFor();
  assert.deepEqual(await stored(), before);
  await page.context().close();
});

test('a graphic from a package is saved where it lies, and never over the own one of its name', async () => {
  const { headers } = operator;
  // Saves a text under the same name each time, so all calls aim at the folder guest-name; the
  // second one has to ask for overwriting.
  const send = async (content: string, more = {}) => {
    const document = { layers: [{ type: 'text', content }] };
    await postJson(`${server.url}/api/v1/ograf/designer`, { name: 'Guest name', document, ...more }, headers);
  };
  // Reads the four files of a graphic as text, in a form that can be packed into an archive again
  // as it is.
  const filesIn = async (place: string) => {
    const folder = `${server.url}/UserTemplates/${await scope()}/${place}`;
    const names = ['manifest.ograf.json', 'graphic.mjs', 'wrapper.html', 'designer.json'];
    return Promise.all(names.map(async (name) => ({ name, data: await (await fetch(`${folder}/${name}`)).text() })));
  };
  // Finds the folder of the operator's team from the list: in
  // UserTemplates/x/guest-name/wrapper.html it is the second part, x. It needs a saved guest-name
  // and fails without one.
  const scope = async () => {
    const listed = (await (await fetch(`${server.url}/api/templates`, { headers })).json()) as { filename: string }[];
    return listed.find(({ filename }) => filename.endsWith('/guest-name/wrapper.html'))!.filename.split('/')[1];
  };
  const bring = async (file: string, entries: RawEntry[]) => {
    const body = new FormData();
    body.append('template', new File([new Uint8Array(rawZip(entries))], file));
    assert.equal((await fetch(`${server.url}/api/templates/upload`, { method: 'POST', headers, body })).status, 200);
  };
  await send('theirs');
  const theirs = await filesIn('guest-name');
  // The same graphic comes back twice in packages: alone, in a folder called Guest_name after its
  // archive, and inside pair, in a folder that is itself called guest-name. Both resemble the own
  // graphic, which is then overwritten so that its content can be told from theirs.
  await bring('Guest_name.zip', theirs);
  await bring(
    'pair.zip',
    ['guest-name', 'other'].flatMap((folder) => theirs.map((file) => ({ ...file, name: `${folder}/${file.name}` }))),
  );
  await send('own', { overwrite: true });
  const own = await filesIn('guest-name');

  const root = `UserTemplates/${await scope()}`;
  const page = await openDesigner(`?${new URLSearchParams({ graphic: `${root}/Guest_name/wrapper.html` })}`);
  await page.getByText('In the library').waitFor();
  await page.getByRole('button', { name: 'Save' }).click();
  // The graphic that came alone is saved at once, in its own folder Guest_name, which differs from
  // guest-name by more than its letters' case.
  await page.getByText(/^Saved \d/).waitFor();
  const nested = `@ograf/${root}/pair/guest-name/manifest.ograf.json`;
  await page.goto(`${server.url}/ograf-designer.html?${new URLSearchParams({ graphic: nested })}`);
  await page.getByText('theirs').first().waitFor();
  await page.getByRole('button', { name: 'Save' }).click();
  // For the one inside a package of several, the designer asks for a name first and does not save
  // to the own graphic of the same folder name.
  await page.getByRole('heading', { name: 'Save to the library' }).waitFor();
  assert.deepEqual(await filesIn('guest-name'), own);
  await page.context().close();
});

test('a graphic that was renamed in the controller keeps its new name, and is placed and timed as it is drawn next', async () => {
  const { headers } = operator;
  const listed = async (called: string) => {
    const all = (await (await fetch(`${server.url}/api/templates`, { headers })).json()) as Listed[];
    return all.find(({ name }) => name === called)!;
  };
  const layers = [{ type: 'text', content: 'Tide' }];
  await postJson(`${server.url}/api/v1/ograf/designer`, { name: 'Tides', document: { layers } }, headers);
  const page = await openDesigner();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'Own templates' }).click();
  // The text filter ignores case, so tides also finds the entry shown as Tides.
  await page.getByRole('listitem').filter({ hasText: 'tides' }).getByRole('button').first().click();
  await page.getByRole('region', { name: 'Set up' }).getByLabel('Name').fill('High water');
  await page.getByRole('button', { name: 'Store' }).click();
  await page.getByRole('listitem').filter({ hasText: 'High water' }).waitFor();

  const { filename } = await listed('High water');
  await page.goto(`${server.url}/ograf-designer.html?${new URLSearchParams({ graphic: filename })}`);
  await page.getByText('In the library').waitFor();
  // This save comes from a designer opened after the renaming; if it wrote the old name back, the
  // lookup of High water below would find nothing.
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText(/^Saved \d/).waitFor();
  const sourcePlacement = { x: 96, y: 54, origin: 'top-right' };
  const drawn = { layers, sourcePlacement, durations: { start: 1000, hold: 10_000, end: 500 } };
  // The slug still points to the folder of the first save, as renaming changed the name but not
  // the place.
  const again = { name: (await listed('High water')).name, slug: 'tides', document: drawn, overwrite: true };
  await postJson(`${server.url}/api/v1/ograf/designer`, again, headers);
  const { defaultPlacement, defaultDuration } = await listed('High water');
  // Start and hold make 1000 + 10,000 ms, which is 11 s; the 500 ms of the end do not raise the
  // number. The placement is that of the drawing, joined with commas.
  assert.deepEqual([defaultPlacement, defaultDuration], ['96,54,top-right', 11]);
  await page.context().close();
});

/** Saves a drawing of these words in the team where its artist works, and gives its folder on the server. */
async function saveDrawing(name: string, content: string): Promise<string> {
  const drawn = { name, document: { layers: [{ type: 'text', content }] } };
  const saved = await postJson(`${server.url}/api/v1/ograf/designer`, drawn, operator.headers);
  const { descriptor } = (await saved.json()) as { descriptor: { manifestUrl: string } };
  // Drops the leading slash and the file name: /UserTemplates/x/anthem/manifest.ograf.json becomes
  // UserTemplates/x/anthem/. The slash at the end stays, so callers can add a file name directly.
  return descriptor.manifestUrl.slice(1).replace(/[^/]*$/, '');
}

/**
 * The team is changed on the server behind the back of any page that is open, which is what the
 * two tests below need.
 */
const switchTeam = (id: number) => postJson(`${server.url}/api/teams/switch/${id}`, {}, operator.headers);

/**
 * Makes a team and goes on working in it, so drawings saved after this call belong to the new team
 * until the next switch.
 */
async function enterNewTeam(name: string): Promise<number> {
  const created = await postJson(`${server.url}/api/teams`, { name }, operator.headers);
  const { team } = (await created.json()) as { team: { id: number } };
  await switchTeam(team.id);
  return team.id;
}

test('whoever has switched to another team meanwhile saves where he opened the graphic', async () => {
  const wordsIn = async (folder: string) => {
    const drawn = (await (await fetch(`${server.url}/${folder}designer.json`)).json()) as DesignerDocument;
    // Plates are left out, so the list holds just the words that were drawn or typed.
    return drawn.layers.flatMap(({ type, content }) => (type === 'text' ? content : []));
  };
  const opened = await saveDrawing('Anthem', 'News');
  const page = await openDesigner(`?${new URLSearchParams({ graphic: `${opened}wrapper.html` })}`);
  await page.getByText('In the library').waitFor();
  await enterNewTeam('Sports');
  // A graphic of the same name in the new team is what a save to the wrong place would hit.
  const other = await saveDrawing('Anthem', 'Sports');
  await drawText(page, 780, 'Tonight');
  await page.keyboard.press('Control+s');
  await page.getByText(/^Saved [\d:]+$/).waitFor();
  // The new text is added to the graphic in the team where it was opened, and the one of the same
  // name in the other team keeps its single text.
  assert.deepEqual([await wordsIn(opened), await wordsIn(other)], [['News', 'Tonight'], ['Sports']]);
  await page.context().close();
});

test('whoever has switched to another team meanwhile exports and deletes the templates that he sees', async () => {
  const seen = await enterNewTeam('Culture');
  await saveDrawing('Overture', 'Only here');
  const deleted = await saveDrawing('Finale', 'Culture');
  const other = await enterNewTeam('Weather');
  const kept = await saveDrawing('Finale', 'Weather');
  // The page has to read its list in the first team, so the operator returns there before it is
  // opened.
  await switchTeam(seen);
  const page = await openDesigner();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up' }).click();
  await page.getByRole('button', { name: 'Own templates' }).click();
  const keyOf = (name: string, key: string) =>
    page.getByRole('listitem').filter({ hasText: name }).getByRole('button', { name: key });
  // The list must be on the screen before the team is switched again; read later, it would already
  // show that of the other team.
  await keyOf('Finale', 'Delete').waitFor();
  await switchTeam(other);
  // Overture exists in the first team alone, so a download shows that the export looked there. The
  // wait for it begins before the click, as the download could start at once.
  await Promise.all([page.waitForEvent('download'), keyOf('Overture', 'Export').click()]);
  await keyOf('Finale', 'Delete').click();
  await page.getByRole('button', { name: 'Delete for good' }).click();
  await keyOf('Overture', 'Delete').waitFor({ state: 'detached' }); // it has read the list anew
  const statusOf = async (folder: string) => (await fetch(`${server.url}/${folder}designer.json`)).status;
  // Both teams have a Finale. The one that was on the screen is gone, and the one of the team the
  // operator is in now is still there.
  assert.deepEqual([await statusOf(deleted), await statusOf(kept)], [404, 200]);
  await page.context().close();
});
