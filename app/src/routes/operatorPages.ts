import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import express, { type Express, type RequestHandler } from 'express';
import type { AppContainer } from '../appContainer.ts';
import { config, isDesktopRuntime } from '../config/index.ts';
import { hideRenderToken } from '../middleware/outputOwner.ts';
import { asOwnTeam, onRenderDomain, refuseServiceWorkers } from '../middleware/renderDomain.ts';
import { withHeaders } from '../middleware/withHeaders.ts';
import type { ServerContext } from './context.ts';

/** What is shown to others: another site may have it in a frame. */
const DISPLAY_FILES = ['OgrafRuntime.html', 'Prompter.html', 'StageTimer.html', 'controller-design.css'];

/** What an operator works with. */
const TOOL_FILES = [
  'audio-mixer.html',
  'export-render.html',
  'music-player.html',
  'ograf-designer.html',
  'scheduler.html',
  'studio-planner.html',
];

const { base } = config.paths;

/** Answers a file of the application folder; one that isn't there goes on to the 404 answer. Who has left gets none. */
const appFile =
  (name: string): RequestHandler =>
  (_request, response, next) =>
    response.sendFile(name, { root: base }, (error) => {
      if (error && !response.headersSent && !response.destroyed) next(isMissing(error) ? undefined : error);
    });

const isMissing = (error: Error) => (error as { statusCode?: number }).statusCode === 404;

/** In a frame of another site the operator would click on things without seeing them. */
export const neverFramedElsewhere = withHeaders({ 'Content-Security-Policy': "frame-ancestors 'self'" });

/** Uploaded graphics that run on a domain of their own can't be told anything from here, but would take the keyboard. */
const framesNothingElse = withHeaders({ 'Content-Security-Policy': "frame-ancestors 'self'; frame-src 'self'" });

/**
 * For what runs uploaded scripts. In a frame of another site nobody knows whose visitor they have, and the windows that
 * they open have his session, unless a render domain keeps them from it.
 */
export const neverFramedBesideSessions =
  isDesktopRuntime() || config.domains.renderHost ? withHeaders({}) : neverFramedElsewhere;

/** The hosted service has none, and offers the desktop. */
export const showController: RequestHandler = (request, response, next) =>
  neverFramedElsewhere(request, response, () => {
    if (isDesktopRuntime()) appFile('controller.html')(request, response, next);
    else response.redirect(302, `${config.publicAddress}/dashboard#downloads`);
  });

const neverStored = withHeaders({
  'Cache-Control': 'no-store, no-cache, must-revalidate',
  Pragma: 'no-cache',
  Expires: '0',
});

function threeFolder(): string {
  return dirname(dirname(createRequire(import.meta.url).resolve('three')));
}

/** Shows uploaded graphics, which are strangers' programs on the hosted service. */
const outputPage = (file: string, container: AppContainer) => [
  hideRenderToken(container),
  onRenderDomain,
  appFile(file),
];

/** What answers before domain routing and authentication: the controller's gate and the page files. */
export function registerEarlyPages(app: Express, container: AppContainer): void {
  app.get(['/controller', '/controller.html'], showController);
  app.get('/studioclock', appFile('studioclock/index.html'));
  app.use('/vendor/three', express.static(threeFolder(), { redirect: false }));
  app.use('/templates/RU3-Solid/', neverStored);
  app.use('/OgrafRuntime.html', neverFramedBesideSessions);
  for (const file of DISPLAY_FILES) app.get(`/${file}`, hideRenderToken(container), appFile(file));
  for (const file of ['Render1.html', 'Render2.html']) app.get(`/${file}`, outputPage(file, container));
  for (const file of TOOL_FILES) app.get(`/${file}`, framesNothingElse, appFile(file));
  app.use('/studioclock', express.static(join(base, 'studioclock'), { redirect: false }));
}

/** The pages that displays, browsers and the hidden output windows open by address. */
export function registerPageRoutes({ app, container }: ServerContext): void {
  const teams = container.resolve('teamService');
  app.get(['/stage-timer{/:token}', '/stagetimer{/:token}'], hideRenderToken(container), appFile('StageTimer.html'));
  app.get('/prompter{/:token}', hideRenderToken(container), appFile('Prompter.html'));
  app.get(
    ['/1', '/2'],
    asOwnTeam((user) => teams.getActiveTeam(user)?.broadcast_token),
  );
  app.get(['/1{/:name}', '/render1'], outputPage('Render1.html', container));
  app.get(['/2{/:name}', '/render2'], outputPage('Render2.html', container));
  app.get('/manifest.json', appFile('manifest.json'));
  const script = withHeaders({ 'Content-Type': 'application/javascript' });
  app.get('/service-worker.js', refuseServiceWorkers, script, appFile('service-worker.js'));
}
