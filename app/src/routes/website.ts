/*
 * Puts the website's pages, the dashboard app and the admin page on the Express app. Each route is
 * a chain: guards such as websiteOnly and adminsOnly answer a request themselves or pass it on
 * with next(), and the last handler renders a template, sends a file or redirects. Express tries
 * routes in the order they are registered, so the narrower dashboard paths stand before the
 * catch-all. The templates rendered here share the values of localsOf, to which a route adds its
 * own.
 */
import { join } from 'node:path';
import express, { type Request, type RequestHandler, type Response } from 'express';
import type { AppContainer } from '../appContainer.ts';
import { config } from '../config/index.ts';
import { isLoopbackHost } from '../desktop/localNetwork.ts';
import { createChallenge } from '../middleware/ContactChallenge.ts';
import { isFromThisComputer } from '../middleware/localOperator.ts';
import { neverStored, withHeaders } from '../middleware/withHeaders.ts';
import { kalvoOrigin } from '../website/kalvoOrigin.ts';
import { menuConfig } from '../website/menuConfig.ts';
import type { ServerContext } from './context.ts';
import { neverFramedElsewhere, showController } from './operatorPages.ts';
import { keptForAYear } from './staticRoots.ts';

const { paths, publicAddress } = config;
const dashboardApp = join(paths.base, 'web/public/dashboard');

/** The website, the account's workspace and the dashboard app. */
export function registerWebsite({ app, container }: ServerContext): void {
  // The handlers named here are constants declared further down, so registerWebsite may be called
  // only once this module has finished loading.
  app.get('/', leadHome);
  app.get('/features', websiteOnly, page('features'));
  app.get(['/downloads', '/downloads.html'], websiteOnly, page('downloads'));
  app.get('/contact', neverStored, websiteOnly, page('contact', asking));
  app.get('/kalvo', leadToKalvo);
  // Has to stand before the two routes below: they end the request, so after them it would never
  // run.
  app.get(['/login', '/register'], neverFramedElsewhere);
  app.get('/login', websiteOnly, page('login', fromKalvo));
  app.get('/register', websiteOnly, page('register', fromKalvo));
  app.get('/dashboard', neverFramedElsewhere, showWorkspace);
  // The braces make the rest optional: /dashboard/v2 and /dashboard/v2/teams/3 both lead to
  // /dashboard. Below the catch-all, the longer path would get index.html instead.
  app.get('/dashboard/v2{/*path}', (_request, response) => response.redirect('/dashboard'));
  // Goes before the general mount, which would send the same files without the headers of
  // keptForAYear.
  app.use('/dashboard/assets', express.static(join(dashboardApp, 'assets'), { setHeaders: keptForAYear }));
  // Folder paths get neither an index.html nor a redirect to a trailing slash here; they go on to
  // the catch-all, which adds the header of outOfReach.
  app.use('/dashboard', neverFramedElsewhere, express.static(dashboardApp, { index: false, redirect: false }));
  app.get('/dashboard/*path', outOfReach, (request, response) => {
    console.log('[Dashboard] Serving', request.path);
    response.sendFile('index.html', { root: dashboardApp });
  });
  app.get('/admin', websiteOnly, neverFramedElsewhere, adminsOnly, (request, response) => {
    showAdministration(request, response, { microsoftMailEnabled: canConnectOutlook(container) });
  });
}

/** What every page's template gets. */
const localsOf = (request: Request, currentPage: string) => ({
  currentPage,
  showAuth: true,
  user: request.user ?? null,
  accountsSite: isFromThisComputer(request) ? request.app.locals.accountsSite : undefined,
});

/**
 * Calls `more` anew at each request and spreads it last, so its values win over the shared ones.
 */
export function page(name: string, more: (request: Request) => object = () => ({})): RequestHandler {
  return (request, response) =>
    response.render(name, {
      ...localsOf(request, name === 'index' ? 'home' : name),
      menuLinks: menuConfig.mainMenu,
      ...more(request),
    });
}

const asking = () => ({ securityChallenge: createChallenge() });
const showWorkspace: RequestHandler = (request, response) =>
  response.render('dashboard', {
    ...localsOf(request, 'dashboard'),
    dashboardMenuLinks: menuConfig.dashboardMenu,
    ...teamOutputs(request),
    invitesHereOnly: isLoopbackHost(request.hostname),
  });

/** Where the teams' outputs open, and whether they do on this computer only. */
function teamOutputs({ protocol, host }: Request) {
  const outputsAddress = config.outputsAddress ?? `${protocol}://${host}`;
  return { outputsAddress, openHereOnly: isLoopbackHost(outputsAddress.replace(/^\w+:\/\/|:\d+$/g, '')) };
}

const fromKalvo = ({ query }: Request) => ({ kalvoSource: kalvoOrigin !== undefined && query.source === 'kalvo' });

export const websiteOnly: RequestHandler = (request, response, next) => {
  if (request.isAppDomain) response.status(404).type('text').send('Not found');
  else next();
};

/** The app has outputs of the team in frames: a script that has come to the render domain could read their token there. */
const outOfReach = withHeaders({ 'Cross-Origin-Opener-Policy': 'same-origin' });

/**
 * The render domain is asked about first; of the rest, the app domain gets the controller and any
 * other host the home page.
 */
const leadHome: RequestHandler = (request, response, next) => {
  if (request.isRenderDomain) response.redirect('/1');
  else if (!request.isAppDomain) page('index')(request, response, next);
  else showController(request, response, next);
};

const leadToKalvo: RequestHandler = (request, response) => {
  if (!kalvoOrigin || request.isAppDomain) response.sendStatus(404);
  else response.set('Cache-Control', 'no-store').redirect(kalvoOrigin.href);
};

/**
 * Relies on request.user being set by then. Visitors without an account are sent to sign in, with
 * /admin encoded as the way back; for a signed-in user that would change nothing, hence the 403.
 */
const adminsOnly: RequestHandler = ({ user }, response, next) => {
  if (!user) response.redirect('/login?redirect=%2Fadmin');
  else if (!user.is_admin) response.status(403).type('text').send('Admin access required');
  else next();
};

/** Without its key the mail desk opens nothing, and says so in its views; those of people and teams stay. */
function canConnectOutlook(container: AppContainer): boolean {
  // A service that can't be resolved counts as switched off, so the admin page still renders.
  try {
    return container.resolve('mailService').microsoft.enabled;
  } catch {
    return false;
  }
}

const showAdministration = (request: Request, response: Response, more: object) =>
  response.render('admin', {
    ...localsOf(request, 'mail'),
    adminMenuLinks: menuConfig.adminMenu,
    publicAddress,
    ...more,
  });
