import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { PLAYER_PATH } from '../../app/shared/designer/moduleSource.ts';
import { sanitizeDesignerDocument } from '../../app/shared/designer/sanitizeDocument.ts';
import { designerFiles } from '../../app/src/services/authoring/designerFiles.ts';
import { openStage } from './stage.ts';

const site = join(import.meta.dirname, '../../dist/app/web/public');

export interface DesignStage {
  /** Writes the graphic of a document as a save does, and opens its page. */
  open(document: object): Promise<Page>;
  /** Keeps fonts from arriving until they are released. */
  holdFonts(): Promise<{ release(): void }>;
  close(): Promise<void>;
}

export async function openDesignStage(): Promise<DesignStage> {
  const folder = await mkdtemp(join(tmpdir(), 'designed-'));
  const stage = await openStage(folder);
  const player = await readFile(join(site, PLAYER_PATH), 'utf8');
  let written = 0;
  return {
    async open(input) {
      const slug = `graphic-${written++}`;
      const document = sanitizeDesignerDocument(input, slug);
      const files = designerFiles({ document, scopeId: '1', slug, player, fontService: 'http://127.0.0.1:9' });
      await mkdir(join(folder, slug));
      await Promise.all(Object.entries(files).map(([name, text]) => writeFile(join(folder, slug, name), text)));
      return stage.open(`${slug}/wrapper.html`);
    },
    async holdFonts() {
      let release = () => {};
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      await stage.browser.contexts()[0]!.route('**/*.woff2', async (route) => {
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

const key = (time: number, state: object) => ({ time, state, properties: Object.keys(state) });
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
