import cookieParser from 'cookie-parser';
import express, { type Express, type RequestHandler } from 'express';
import session from 'express-session';
import type { AppContainer } from '../appContainer.ts';
import { config } from '../config/index.ts';
import { registerEarlyPages } from '../routes/operatorPages.ts';
import { refusal } from '../utils/errors.ts';
import { isTooDeep } from '../utils/looseValues.ts';
import { cachePolicy } from './cachePolicy.ts';

const refuseDeepBodies: RequestHandler = ({ body }, _response, next) => {
  next(isTooDeep(body) ? refusal('The body is nested too deep') : undefined);
};

/** Sessions are for sign-ins at other services, which may keep something on the server between their steps. */
const SIGN_INS = ['/api/auth', '/api/admin/mail'];

/** What every request passes, in this order, before the routes. */
export function useMiddlewareChain(app: Express, container: AppContainer): void {
  app.use(express.json({ limit: '35mb' }));
  app.use(express.urlencoded({ extended: true }));
  app.use(refuseDeepBodies);
  app.use(cookieParser());
  app.use(SIGN_INS, session({ ...config.session, name: 'torva.session' }));
  registerEarlyPages(app);
  app.use(container.resolve('domainMiddleware').route());
  app.use(container.resolve('authMiddleware').authenticate());
  app.use(cachePolicy);
}
