/*
 * Puts the shipped graphics at their default places in a real browser and compares what one paints
 * with what is read on another. `before` opens the stage and reads the templates, and `show` needs
 * both. It turns each graphic into plain data: its row, the state of the air with it on, its boxes
 * of text and its painted points. The pages are closed by then, so the tests compare pairs in
 * memory. `inPlaceOf` says which pairs may overlap, because the newer one puts the older off.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import sharp from 'sharp';
import { commandFor } from '../../app/pages/controller/model/command.ts';
import { isPlaced } from '../../app/pages/controller/model/placement.ts';
import { inPlaceOf } from '../../app/pages/controller/model/places.ts';
import type { Row } from '../../app/pages/controller/model/rundown.ts';
import type { Template } from '../../app/pages/controller/model/templates.ts';
import { afterCommand } from '../../app/shared/air.ts';
import type { GraphicData } from '../../app/shared/graphicPage.ts';
import { ConfigService } from '../../app/src/services/ConfigService.ts';
import { BucketService } from '../../app/src/services/templates/BucketService.ts';
import { OgrafCatalogService } from '../../app/src/services/templates/OgrafCatalogService.ts';
import { OgrafValidationService } from '../../app/src/services/templates/OgrafValidationService.ts';
import { TemplateService } from '../../app/src/services/templates/TemplateService.ts';
import { openTestDatabase } from '../support/testDatabase.ts';
import { alphabets, translate } from './alphabets.ts';
import { inPage } from './inPage.ts';
import { samples } from './samples.ts';
import { openStage, type Stage } from './stage.ts';

/**
 * Goes to `commandFor` and to `inPlaceOf` alike, so that the place a graphic is shown at and the
 * place it is judged by come from the same look.
 */
const LOOK = { colors: null, standardLogoWhiteUrl: null, standardLogoRgbUrl: null, lift: 0 };

let stage: Stage;
let templates: Map<string, Template>;
before(async () => {
  stage = await openStage();
  templates = await readTemplates();
});
// `stage` is still undefined if it could not be opened, and then there is nothing to close.
after(() => stage?.close());

/** The shipped templates as the desk gets them. */
async function readTemplates() {
  const { database, cleanUp } = openTestDatabase();
  // These are the built templates, so `dist` has to be there and up to date before the test runs.
  const templatesRoot = join(import.meta.dirname, '../../dist/app/Templates');
  const catalog = new OgrafCatalogService(new OgrafValidationService(), { templatesRoot });
  const config = new ConfigService(join(templatesRoot, 'none.json'));
  const service = new TemplateService(config, database.getDb(), new BucketService(database.getDb()), catalog);
  // The way through JSON leaves what a response would carry: undefined fields drop out and dates
  // become strings.
  const list: Template[] = JSON.parse(JSON.stringify(await service.getTemplates()));
  cleanUp();
  return new Map(list.map((template) => [template.filename, template]));
}

/**
 * In CSS pixels from the top left of the window, which at 1920 × 1080 are also the points of the
 * screenshot.
 */
interface Box {
  text: string;
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** Where something is read: each line from its feet to its capitals, rolling figures and codes. */
const READ = `
  const boxOf = (element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    return { text: element.textContent, left, right, top, bottom };
  };
  const lines = [...scene.querySelectorAll('.stage *')].flatMap((element) => {
    const words = document.createRange(), { fontSize, visibility } = getComputedStyle(element);
    const texts = [...element.childNodes].filter((node) => node.nodeType === Node.TEXT_NODE && node.data.trim());
    if (visibility === 'hidden' || element.closest('.digit')) return [];
    const plate = boxOf(element.closest('.crawl, .plate') ?? graphic), rise = parseFloat(fontSize) * 0.36;
    return texts.flatMap((text) => (words.selectNode(text), [...words.getClientRects()])).map((line) => ({
      text: element.textContent, left: Math.max(line.left, plate.left), right: Math.min(line.right, plate.right),
      top: (line.top + line.bottom) / 2 - rise, bottom: (line.top + line.bottom) / 2 + rise }));
  });
  return [...lines, ...[...scene.querySelectorAll('.code svg, .bars svg, .digit')].map(boxOf)]`;

/** One that stands at its default place, and what it paints there. */
async function show(path: string, data: GraphicData) {
  const template = templates.get(path)!;
  const { defaultPlacement: placement, defaultDuration: duration } = template;
  // The data comes first, so none of its fields can replace the row's own.
  const row = { ...data, id: path, template: path, placement, duration, renderTarget: 1 } as unknown as Row;
  const command = commandFor(row, template, LOOK);
  const page = await stage.open(path, { ...data, placement: command.placement });
  await inPage(page, 'await graphic.playAction({ skipAnimation: true })');
  const read = await inPage<Box[]>(page, READ);
  // Without the page's background, alpha is above zero just where the graphic paints.
  const picture = sharp(await page.screenshot({ omitBackground: true }));
  const paint = await picture.ensureAlpha().extractChannel('alpha').raw().toBuffer();
  await page.close();
  return { row, air: afterCommand(new Map(), { ...command, animation: 'animate-in' }, 1, 0), read, paint };
}

/**
 * Looks at every second point of every second row; the faintest paint counts. The picture has one
 * byte a point, row after row: a box from left 100.4 and top 50.2 starts at x 101, y 51, which is
 * byte 51 × 1920 + 101 = 98021. The limits keep x below 1920, where the next row would begin.
 */
function isCovered({ left, right, top, bottom }: Box, paint: Buffer): boolean {
  for (let y = Math.max(0, Math.ceil(top)); y < Math.min(bottom, 1080); y += 2)
    for (let x = Math.max(0, Math.ceil(left)); x < Math.min(right, 1920); x += 2) if (paint[y * 1920 + x]) return true;
  return false;
}

/** The usual texts, mirrored ones, and the longest. */
for (const alphabet of ['Latin', 'Arabic', 'Vietnamese']) {
  test(`what is played after another graphic covers nothing that is read there, or takes its place: ${alphabet}`, async () => {
    const placed = Object.values(samples).filter(({ page }) => isPlaced(templates.get(page)));
    const words = alphabets[alphabet];
    const shown = await Promise.all(
      placed.map(({ page, data }) => show(page, words ? translate(page, data, words) : data)),
    );
    // With no graphics or no boxes the list below would be empty and the test would pass without
    // having compared anything.
    assert.ok(shown.length > 20 && shown.every(({ read }) => read.length));
    // Takes each pair in both orders, since either may be played last: 21 graphics make 420 pairs.
    const covered = shown.flatMap(({ row, air, read }) =>
      shown
        .filter((newer) => newer.row !== row && !inPlaceOf(newer.row, { air, templates, look: LOOK }).length)
        .map(({ row: { template }, paint }) => [template, read.filter((box) => isCovered(box, paint))] as const)
        .filter(([, boxes]) => boxes.length)
        .map(([template, boxes]) => `${template} on ${row.template}: ${boxes.map(({ text }) => text)}`),
    );
    assert.deepEqual(covered, []);
  });
}

test('a long quotation and a long news box lie on each other: either takes the place of the other', async () => {
  const long = [samples.Spotlight!, samples.NewsBox!].map(({ page, data, long }) => show(page, { ...data, ...long }));
  const shown = await Promise.all(long);
  for (const [older, newer] of [shown, shown.toReversed()]) {
    // First that the two really overlap, then that the rule knows it; one without the other would
    // prove little.
    assert.ok(older!.read.some((line) => isCovered(line, newer!.paint)));
    assert.equal(inPlaceOf(newer!.row, { air: older!.air, templates, look: LOOK }).length, 1);
  }
});
