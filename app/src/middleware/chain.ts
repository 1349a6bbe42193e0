import cookieParser from 'cookie-parser';
import type { Express, Request } from 'express';
import session from 'express-session';
import type { AppContainer } from '../appContainer.ts';
import { config } from '../config/index.ts';
import { registerEarlyPages } from '../routes/operatorPages.ts';
import { keepPieces, letAccountsTakeTurns, letStrangersWait, parseJsonBody, readBody } from './bodies.ts';
import { cachePolicy } from './cachePolicy.ts';

/** Sessions are for sign-ins at other services, which may keep something on the server between their steps. */
const SIGN_INS = ['/api/auth', '/api/admin/mail'];

/** Thousands of files, or photos, in one text: a thread of their own reads them. */
const READ_ELSEWHERE = [
  /^\/api\/media-server\/catalog\/connection-sync\/?$/i,
  /^\/api(?:\/v1)?\/ograf\/designer\/?$/i,
  /^\/api\/(?:v1\/ograf\/graphics|ograf\/create)\/?$/i,
];
const isReadElsewhere = ({ path }: Request) => READ_ELSEWHERE.some((known) => known.test(path));

/** What every request passes, in this order, before the routes. */
export function useMiddlewareChain(app: Express, container: AppContainer): void {
  app.use(cookieParser());
  app.use(container.resolve('authMiddleware').authenticate());
  app.use((...passing) => (isReadElsewhere(passing[0]) ? keepPieces(...passing) : readBody(...passing)));
  app.use(letStrangersWait);
  app.use(parseJsonBody);
  app.use(letAccountsTakeTurns);
  app.use(SIGN_INS, session({ ...config.session, name: 'torva.session' }));
  registerEarlyPages(app, container);
  app.use(container.resolve('domainMiddleware').route());
  app.use(cachePolicy);
}
