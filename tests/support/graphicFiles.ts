/*
 * Builds a minimal OGraf graphic as texts in memory and writes such a set of files into a folder.
 * Changes given to `graphicFiles` reach only the manifest, whose `main` has to keep matching the
 * module's file name.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { OGRAF_V1_SCHEMA_URL } from '../../app/src/services/templates/OgrafValidationService.ts';

export const GRAPHIC_MODULE = `export default class extends HTMLElement {
  async load() {} async dispose() {} async playAction() {} async stopAction() {} async updateAction() {}
  async customAction() {}
}`;

/**
 * Spread last, the changes replace defaults; `{ main: undefined }` drops the key altogether, since
 * JSON leaves out undefined values.
 */
export const graphicManifest = (changes: Record<string, unknown> = {}) =>
  JSON.stringify({
    $schema: OGRAF_V1_SCHEMA_URL,
    id: 'torva.test',
    name: 'Test',
    main: 'graphic.mjs',
    supportsRealTime: true,
    supportsNonRealTime: false,
    ...changes,
  });

/** The files of one conforming graphic, by name. */
export const graphicFiles = (changes?: Record<string, unknown>) => ({
  'manifest.ograf.json': graphicManifest(changes),
  'graphic.mjs': GRAPHIC_MODULE,
  'wrapper.html': '<!doctype html>',
});

export function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    // A name may hold subfolders, as in `images/logo.svg`.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}
