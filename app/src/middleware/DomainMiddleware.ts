/*
 * Marks each request as app, render or neither, and offers guards that answer 404 for the wrong
 * kind. `route` has to run before the guards and the routes, because it sets the flags and
 * shortens the path they see.
 */
import type { Request, RequestHandler } from 'express';
import type { Config } from '../config/index.ts';

declare global {
  namespace Express {
    interface Request {
      isAppDomain: boolean;
      isRenderDomain: boolean;
    }
  }
}

/** Sorts every request by the domain it came in on: app, render, or neither (the website). */
export class DomainMiddleware {
  constructor(readonly config: Config) {}

  route(): RequestHandler {
    return (request, _response, next) => {
      const { path } = request;
      const host = request.hostname || request.headers.host || '';
      request.isAppDomain = host.includes('app.') || path === '/controller' || path.startsWith('/controller/');
      // App wins: a `/render/` path on an app host stays an app request and keeps its prefix.
      request.isRenderDomain = !request.isAppDomain && (host.includes('render.') || path.startsWith('/render/'));
      if (request.isAppDomain) stripPrefix(request, '/controller');
      if (request.isRenderDomain) stripPrefix(request, '/render');
      next();
    };
  }

  requireAppDomain(): RequestHandler {
    return onlyWhen((request) => request.isAppDomain);
  }

  /**
   * Refuses app requests alone; render requests pass as well.
   */
  requireWebsiteDomain(): RequestHandler {
    return onlyWhen((request) => !request.isAppDomain);
  }

  requireRenderDomain(): RequestHandler {
    return onlyWhen((request) => request.isRenderDomain);
  }
}

function stripPrefix(request: Request, prefix: string): void {
  // `/controller/teams` becomes `/teams`, while a bare `/controller` or `/controllers` stays as it
  // is.
  if (request.path.startsWith(`${prefix}/`)) request.url = request.path.slice(prefix.length);
}

function onlyWhen(accepts: (request: Request) => boolean): RequestHandler {
  return (request, response, next) => {
    if (accepts(request)) next();
    else response.status(404).json({ error: 'Not found' });
  };
}
