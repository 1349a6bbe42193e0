import { existsSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import express, { type RequestHandler } from 'express';
import { config } from '../config/index.ts';
import { onRenderDomain, refuseServiceWorkers } from '../middleware/renderDomain.ts';
import { inside } from '../utils/files/paths.ts';
import { percentDecoded } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';
import { neverFramedBesideSessions } from './operatorPages.ts';

const YEAR_SECONDS = 31_536_000;
const { paths } = config;
const site = (folder: string) => join(paths.base, 'web/public', folder);

/** The folders whose files anybody may read, after every API route. */
export function registerStaticRoots(server: ServerContext): void {
  const { app } = server;
  app.use('/templates', express.static(paths.templates));
  app.use('/functions', express.static(paths.functions));
  app.use('/Resources', express.static(paths.resources));
  app.use('/UserTemplates', onRenderDomain, neverFramedBesideSessions, refuseServiceWorkers, uploadedTemplates(server));
  app.use('/Logos', express.static(paths.logos));
  app.use('/fonts', express.static(paths.fonts));
  for (const folder of ['css', 'images', 'js', 'config']) app.use(`/${folder}`, express.static(site(folder)));
  app.use('/dist', express.static(site('dist'), { setHeaders: keptForAYear }));
  app.use('/downloads', replacedInPlace, express.static(site('downloads')));
  app.get('/favicon.ico', (_request, response) => {
    response.sendStatus(204);
  });
}

/**
 * What somebody uploaded runs with the rights of whoever opens it, and a link is enough for that: accounts get only what
 * they trust. Callers without an account, as render pages are, have nothing to lose.
 */
function uploadedTemplates({ auth, container }: ServerContext): RequestHandler {
  const files = express
    .Router()
    .use(express.static(paths.userTemplates))
    .get('/:scope/:folder/wrapper.html', showGraphic);
  const scopes = container.resolve('templateScopes');
  return (request, response, next) => {
    const scope = scopeOf(request.path);
    if (auth.everyAccountOf(request).every(({ id }) => scopes.mayOpen(id, scope))) files(request, response, next);
    else next();
  };
}

/** Folders with a graphic are shown by their wrapper page. One that came without has the page that shows any graphic. */
const showGraphic: RequestHandler<{ scope: string; folder: string }> = ({ params }, response, next) => {
  const manifest = inside(paths.userTemplates, join(params.scope, params.folder, 'manifest.ograf.json'));
  if (manifest && existsSync(manifest)) response.sendFile('OgrafRuntime.html', { root: paths.base });
  else next();
};

/** The folder where a path ends up, whatever way it takes. */
function scopeOf(path: string): string {
  const file = inside(paths.userTemplates, `.${percentDecoded(path)}`);
  return file ? relative(paths.userTemplates, file).split(sep)[0]! : '';
}

/** Built assets carry their content's hash in the name. */
export function keptForAYear(response: express.Response): void {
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
