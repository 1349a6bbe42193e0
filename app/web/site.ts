/*
 * Assembles the website as an Express app and starts it. The settings come in, the database and
 * the administrator's account are made ready, and then middleware, accounts, contacts and pages
 * are registered before the port is opened. One database connection serves both the users and the
 * contact messages. The route groups share one SiteAuth, which guards the admin data and tells the
 * pages who is signed in.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import cookieParser from 'cookie-parser';
import express, { type Express, type RequestHandler } from 'express';
import { answerInTurn } from '../src/answerInTurn.ts';
import { answerSlices } from '../src/controllers/answerInSlices.ts';
import { createChallenge, requireContactChallenge } from '../src/middleware/ContactChallenge.ts';
import { ErrorHandler } from '../src/middleware/ErrorHandler.ts';
import { neverStored } from '../src/middleware/withHeaders.ts';
import { ContactRepository } from '../src/repositories/ContactRepository.ts';
import { leadingInteger, recordOf, typedText } from '../src/utils/looseValues.ts';
import { assetNames, getAssetPath } from '../src/website/assetManifest.ts';
import { FALLBACK_MAIN_MENU, link, readMenus } from '../src/website/menus.ts';
import { preparePages } from '../src/website/preparePages.ts';
import { SiteAuth } from './auth.ts';
import { openSiteDatabase, SiteUsers } from './db.ts';

export interface SiteSettings {
  port: number;
  /** Signs the sessions. */
  secret: string;
  administrator: { email: string; password: string };
  isProduction: boolean;
}

/** A desktop's controller may ask this site from its own page. */
const LOCAL_CONTROLLER = ['http://localhost:9156', 'http://127.0.0.1:9156'];
const RULE = '='.repeat(60);

export async function startSite({ port, secret, administrator, isProduction }: SiteSettings): Promise<void> {
  const app = express();
  // Forwarded headers count only when the request comes from a proxy on this machine, so a distant
  // client can't set its own address by them.
  app.set('trust proxy', 'loopback');
  preparePages(app, isProduction ? { getAssetPath: requireAssetPath } : {});
  if (assetNames().length === 0) {
    console.error(`${RULE}\n[Server] The pages have no styles and scripts. Build them first: npm run build\n${RULE}`);
  }

  const db = openSiteDatabase();
  const users = new SiteUsers(db);
  const auth = new SiteAuth(users, secret);
  // Awaited before the port is opened, so no request is answered until the administrator's account
  // has been seen to.
  await auth.ensureAdministrator(administrator);

  // These stand before the routes because Express runs handlers in the order of registration: the
  // contact form's handler reads request.body, which the parsers fill, and the origin headers must
  // be set before an answer is sent.
  app.use(express.json(), express.urlencoded({ extended: true }), cookieParser(), allowLocalController);
  // Browsers ask for both by themselves.
  app.get(['/favicon.ico', '/.well-known/appspecific/com.chrome.devtools.json'], (_request, response) => {
    response.sendStatus(204);
  });
  // A folder in `public` must not take the place of a page: `index` off keeps its index.html from
  // being served for the folder's path, and `redirect` off keeps that path from being sent on to
  // one with a slash.
  app.use(express.static(join(import.meta.dirname, 'public'), { redirect: false, index: false }));
  app.get('/studioclock', (_request, response) => {
    response.sendFile('index.html', { root: join(import.meta.dirname, '../studioclock') });
  });
  registerAccounts(app, auth, users);
  // The repository asks for its connection through getDb, so it gets a small object that hands out
  // the one opened above.
  registerContacts(app, auth, new ContactRepository({ getDb: () => db }));
  registerPages(app, auth);
  // These come last because error middleware gets only the errors of handlers registered before
  // it, and a handler for unknown addresses would otherwise answer in place of the routes.
  app.use(ErrorHandler.handle(), ErrorHandler.notFound());

  const server = app.listen(port);
  answerInTurn(server);
  await once(server, 'listening');
  // Asked of the server rather than taken from the settings: with port 0, the system picks a free
  // one.
  const { port: taken } = server.address() as AddressInfo;
  console.log(
    `\n${RULE}\nTORVA WEBSITE\n\nServer: http://localhost:${taken}\nAdministrator: ${administrator.email}\n${RULE}\n`,
  );
}

/** Visitors of the published site never get a page without its styles. */
function requireAssetPath(entry: string): string {
  const path = getAssetPath(entry);
  // An empty manifest throws, so the page isn't rendered. When only this entry is lacking, the
  // known names are logged and the empty result goes back to the page.
  const known = assetNames();
  if (known.length === 0) throw new Error('The assets of the website are not built');
  if (!path) console.warn(`[Server] The asset manifest has: ${known.join(', ')}`);
  return path;
}

const allowLocalController: RequestHandler = (request, response, next) => {
  // A request without an Origin header counts as '', which isn't in the list, so it goes on
  // without the extra headers.
  const { origin = '' } = request.headers;
  if (LOCAL_CONTROLLER.includes(origin)) {
    // The asking origin is named itself, since browsers refuse the wildcard `*` for requests with
    // credentials.
    response.set({
      'Access-Control-Allow-Origin': origin,
      'Access-Control-Allow-Credentials': 'true',
      'Access-Control-Allow-Headers': 'Content-Type, Authorization',
      'Access-Control-Allow-Methods': 'GET, POST, OPTIONS',
    });
  }
  // Every OPTIONS request ends here, whatever its origin. A preflight from an origin that isn't
  // listed gets its 200 without the headers above, and the browser then holds back the real
  // request.
  if (request.method === 'OPTIONS') response.sendStatus(200);
  else next();
};

function registerAccounts(app: Express, auth: SiteAuth, users: SiteUsers): void {
  app.post('/api/auth/register', auth.register);
  app.post('/api/auth/login', auth.login);
  app.post('/api/auth/logout', auth.logout);
  app.get('/api/auth/me', auth.requireUser, auth.me);
  app.get('/api/admin/users', auth.requireAdmin, (_request, response) => {
    response.json({ users: users.findAll() });
  });
}

function registerContacts(app: Express, auth: SiteAuth, contacts: ContactRepository): void {
  app.post('/api/contact', requireContactChallenge, (request, response) => {
    const form = recordOf(request.body);
    const [name, email, message] = [typedText(form.name), typedText(form.email), typedText(form.message)];
    // Made before the fields are checked, because both answers carry it: the form can be sent
    // again, after a mistake or a success, without loading the page anew.
    const challenge = createChallenge();
    if (!name || !email || !message) {
      response.status(400).json({ error: 'All fields required', challenge });
      return;
    }
    contacts.create({ name, email, message });
    response.json({ success: true, message: 'Message sent successfully', challenge });
  });
  app.get('/api/admin/contacts', auth.requireAdmin, (_request, response) =>
    answerSlices(response, 'contacts', contacts.findAll()),
  );
  app.post('/api/admin/contacts/:id/read', auth.requireAdmin, (request, response) => {
    contacts.markAsRead(leadingInteger(request.params.id));
    response.json({ success: true });
  });
}

function registerPages(app: Express, auth: SiteAuth): void {
  // The stored menu leads to a mail desk, too.
  const adminMenuLinks = [link('Users', '/admin'), link('Contacts', '/admin#contacts')];
  const menus = readMenus({
    mainMenu: FALLBACK_MAIN_MENU,
    dashboardMenu: [link('Features', '/features'), link('Downloads', '/dashboard#downloads')],
    adminMenu: adminMenuLinks,
  });
  const menuLinks = menus.mainMenu;
  /** Of what the shared pages offer, this site has no teams, no dashboard app, and no way to change a password. */
  const isAlone = true;
  // Makes the handler of one template. `values` is fixed at registration, while `valuesNow` is
  // called at each request. Later spreads win, so the page at `/` renders the template `index`
  // with currentPage 'home'.
  const page =
    (name: string, values: object, valuesNow = () => ({})): RequestHandler =>
    (request, response) => {
      const user = auth.userOf(request);
      response.render(name, { currentPage: name, showAuth: true, isAlone, user, ...values, ...valuesNow() });
    };

  app.get('/', page('index', { menuLinks, currentPage: 'home' }));
  for (const name of ['features', 'downloads', 'login', 'register']) app.get(`/${name}`, page(name, { menuLinks }));
  // A function rather than a value: a challenge made here directly would be made once at the start
  // and shared by all visitors.
  const asking = () => ({ securityChallenge: createChallenge() });
  app.get('/contact', neverStored, page('contact', { menuLinks }, asking));
  app.get('/dashboard', page('dashboard', { dashboardMenuLinks: menus.dashboardMenu }));
  app.get('/admin', page('admin', { adminMenuLinks }));
}
