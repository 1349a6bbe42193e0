import { join } from 'node:path';
import express, { type Express } from 'express';
import { config } from '../config/index.ts';

const YEAR_SECONDS = 31_536_000;
const { paths } = config;
const site = (folder: string) => join(paths.base, 'web/public', folder);

export function registerExportFiles(app: Express): void {
  app.use('/exports', express.static(paths.exports));
}

/** The folders whose files anybody may read, after every API route. */
export function registerStaticRoots(app: Express): void {
  app.use('/templates', express.static(paths.templates));
  app.use('/functions', express.static(paths.functions));
  app.use('/Resources', express.static(paths.resources));
  app.use('/UserTemplates', express.static(paths.userTemplates));
  app.use('/Logos', express.static(paths.logos));
  app.use('/fonts', express.static(paths.fonts));
  for (const folder of ['css', 'images', 'js', 'config']) app.use(`/${folder}`, express.static(site(folder)));
  app.use('/dist', express.static(site('dist'), { setHeaders: keptForAYear }));
  app.use('/downloads', replacedInPlace, express.static(site('downloads')));
  app.get('/favicon.ico', (_request, response) => {
    response.sendStatus(204);
  });
}

/** Built assets carry their content's hash in the name. */
function keptForAYear(response: express.Response): void {
  response.set('Cache-Control', `public, max-age=${YEAR_SECONDS}, immutable`);
}

/** Installers are replaced under stable names. */
const replacedInPlace: express.RequestHandler = (_request, response, next) => {
  response.set({
    'Cache-Control': 'no-store, no-cache, must-revalidate, proxy-revalidate',
    'CDN-Cache-Control': 'no-store',
    'Surrogate-Control': 'no-store',
  });
  next();
};
