import { fileURLToPath } from 'node:url';
import type { Express } from 'express';
import { SHORTEST_PASSWORD } from '../../shared/shortestPassword.ts';
import { getAssetPath, refreshAssetManifest } from './assetManifest.ts';
import { downloadValues } from './downloads.ts';

/** Lets a server show the website's pages. Their templates all get the values. */
export function preparePages(app: Express, values: object): void {
  refreshAssetManifest(true);
  app.set('view engine', 'ejs');
  app.set('views', fileURLToPath(new URL('../../web/templates', import.meta.url)));
  Object.assign(app.locals, { getAssetPath, shortestPassword: SHORTEST_PASSWORD, ...downloadValues, ...values });
}
