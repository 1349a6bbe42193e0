/*
 * Turns documents of the designer and forms of the short form into graphics on disk and opens them
 * in a browser, using the same functions that produce the files of a graphic in the app. Each
 * graphic gets its own folder below a temporary one, which the stage serves until it is closed.
 * The sample documents at the end are input for this: one small graphic with known times, and one
 * that combines many layer types and settings. The players are read from dist, so the app must
 * have been built.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { PLAYER_PATH } from '../../app/shared/designer/moduleSource.ts';
import { sanitizeDesignerDocument } from '../../app/shared/designer/sanitizeDocument.ts';
import { designerFiles } from '../../app/src/services/authoring/designerFiles.ts';
import { simpleFiles } from '../../app/src/services/authoring/simpleFiles.ts';
import { openStage } from './stage.ts';

const site = join(import.meta.dirname, '../../dist/app/web/public');

/**
 * One stage holds one browser and one folder, and may open many graphics side by side.
 */
export interface DesignStage {
  /** Writes the graphic of a document as a save does, and opens its page. */
  open(document: object): Promise<Page>;
  /** The same for a graphic of the short form. */
  openSimple(form: object): Promise<Page>;
  /** Keeps fonts from arriving until they are released, and graphics from waiting for them for ever. */
  holdFonts(): Promise<{ release(): void }>;
  /**
   * Ends the browser first and then deletes the written graphics, so no page opened here can be
   * used afterwards.
   */
  close(): Promise<void>;
}

export async function openDesignStage(): Promise<DesignStage> {
  const folder = await mkdtemp(join(tmpdir(), 'designed-'));
  const stage = await openStage(folder);
  // Both players are read once and copied into each graphic that is opened later.
  const [player, simplePlayer] = await Promise.all(
    [PLAYER_PATH, 'js/authored/simple.mjs'].map((path) => readFile(join(site, path), 'utf8')),
  );
  // Counting up gives each graphic a new folder, as graphic-0, graphic-1 and so on; mkdir would
  // fail on a name used twice.
  let written = 0;
  const nextSlug = () => `graphic-${written++}`;
  const openFiles = async (slug: string, files: Record<string, string>) => {
    await mkdir(join(folder, slug));
    // All files must be written before the page opens, because it loads them right away.
    await Promise.all(Object.entries(files).map(([name, text]) => writeFile(join(folder, slug, name), text)));
    return stage.open(`${slug}/wrapper.html`);
  };
  return {
    open(input) {
      const slug = nextSlug();
      // The input is cleaned up as a document first, so tests may leave out what the sanitizer
      // fills in.
      const document = sanitizeDesignerDocument(input, slug);
      const made = { document, scopeId: '1', slug, player: player!, fontService: 'http://127.0.0.1:9' };
      return openFiles(slug, designerFiles(made));
    },
    openSimple(form) {
      const slug = nextSlug();
      const made = { name: slug, scopeId: '1', slug, player: simplePlayer! };
      return openFiles(slug, simpleFiles({ ...form }, made));
    },
    async holdFonts() {
      // The function that runs inside the promise is called at once, so release is already the
      // real one when it is returned. The empty function only satisfies the type until then.
      let release = () => {};
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      const [context] = stage.browser.contexts();
      // This reaches only pages that are open already, so a graphic has to be opened before its
      // fonts are held.
      for (const page of context!.pages()) await page.evaluate('isPatient = false');
      await context!.route('**/*.woff2', async (route) => {
        // Requests for fonts wait here for the shared promise. Once it is resolved, later ones
        // pass straight through, and releasing twice does no harm.
        await released;
        await route.continue();
      });
      return { release };
    },
    async close() {
      await stage.close();
      await rm(folder, { recursive: true });
    },
  };
}

/**
 * The properties list names exactly what the state sets, so a keyframe speaks for those properties
 * and no others.
 */
const key = (time: number, state: object) => ({ time, state, properties: Object.keys(state) });
/**
 * The times fit the durations of GUEST: the start ends at 600, the hold at 600 + 3000 = 3600, and
 * the end at 3600 + 500 = 4100.
 */
const cameAndWent = {
  timelineKeyframes: [key(0, { opacity: 0 }), key(600, { opacity: 100 }), key(4100, { opacity: 0 })],
};

/** A name on a plate that opens to the right, beside a disc that slides in. */
export const GUEST = {
  durations: { start: 600, hold: 3000, end: 500 },
  layers: [
    {
      id: 'name',
      type: 'text',
      name: 'Name',
      content: 'Ada',
      editableField: true,
      fieldName: 'name',
      states: { hold: { x: 200, y: 800, fontFamily: 'Arial', fill: '#000000' } },
      dynamicBackground: { enabled: true, targetLayerId: 'plate', minWidth: 100 },
      ...cameAndWent,
    },
    {
      id: 'plate',
      type: 'rect',
      states: { hold: { fill: '#ffcc00', roundness: 0 } },
      timelineKeyframes: [
        key(0, { plateWidthScale: 0 }),
        key(600, { plateWidthScale: 100 }),
        key(4100, { plateWidthScale: 0 }),
      ],
    },
    {
      id: 'disc',
      type: 'ellipse',
      motionBlur: true,
      states: { hold: { x: 60, y: 790, width: 90, height: 90, fill: '#cc0000' } },
      timelineKeyframes: [key(0, { x: -200 }), key(500, { x: 60 }), key(3600, { x: 60 }), key(4000, { x: -200 })],
    },
  ],
};

/**
 * The picture is twice as wide as it is high, while the layer that shows it is a square of 300, so
 * the fitting of the image matters. As a data address it needs no server.
 */
const PHOTO = `data:image/svg+xml;base64,${btoa(
  '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100"><rect width="100%" height="100%" fill="#0a5"/></svg>',
)}`;

/** A layer of each type and most that can be set on one, over the page of another graphic. */
export const everything = (otherPage: string) => ({
  durations: { start: 1000, hold: 1000, end: 500 },
  layers: [
    { type: 'rect', states: { hold: { width: 1920, height: 1080, roundness: 0, fill: '#204060' } } },
    {
      type: 'template',
      templateSrc: otherPage,
      templateFields: [{ name: 'name', title: 'Name', default: 'Nested' }],
      states: { hold: { width: 1920, height: 1080 } },
      timelineKeyframes: [key(0, { opacity: 0 }), key(800, { opacity: 80 })],
    },
    {
      type: 'image',
      imageSrc: PHOTO,
      states: { hold: { x: 100, y: 100, width: 300, height: 300 } },
      timelineKeyframes: [
        key(0, { rotation: 0, fadeDirection: 'right', fadeAmount: 0, dropShadowEnabled: true }),
        key(1000, { rotation: 30, fadeAmount: 45 }),
      ],
    },
    {
      type: 'text',
      content: 'Letter by letter',
      textAnimation: { by: 'letter' },
      states: { hold: { x: 600, y: 100, width: 1000, fontFamily: 'Arial' } },
      timelineKeyframes: [
        key(0, { textProgress: 0 }),
        key(1000, { textProgress: 100 }),
        key(2500, { textProgress: 0 }),
      ],
    },
    {
      type: 'text',
      content: 'Cut short\nand never seen',
      states: { hold: { x: 600, y: 450, fontFamily: 'Arial', dropShadowEnabled: true } },
      dynamicBackground: { enabled: true, targetLayerId: 'cut', minWidth: 10, maxWidth: 260, overflow: 'ellipsis' },
    },
    {
      id: 'cut',
      type: 'rect',
      timelineKeyframes: [key(0, { fill: '#aa3344', x: 0 }), key(1000, { fill: '#33aa44' })],
    },
    {
      type: 'text',
      content: 'Shrinks behind it',
      states: { hold: { x: 600, y: 450, fontFamily: 'Arial', innerShadowEnabled: true } },
      dynamicBackground: {
        enabled: true,
        targetLayerId: 'behind',
        maxWidth: 400,
        overflow: 'auto-fit',
        flowAfterTargetId: 'cut',
        flowGap: 12,
      },
    },
    { id: 'behind', type: 'rect', states: { hold: { innerShadowEnabled: true } } },
  ],
});
