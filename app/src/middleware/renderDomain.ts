import { isIP } from 'node:net';
import type { Request, RequestHandler } from 'express';
import { config, isDesktopRuntime } from '../config/index.ts';
import { refusal } from '../utils/errors.ts';

// Uploaded templates are scripts of strangers, and may stay open until their viewer signs in. Where the hosted service
// has a host of its own for them, they run only there, and there no session counts.
const { renderHost } = config.domains;

/** Whether a `Host` names the place where only strangers' scripts are at home. */
export function isRenderHost(host = ''): boolean {
  return renderHost !== undefined && host.replace(/:\d+$/, '') === renderHost;
}

/** Whether a browser may stay: no session of the service reaches a bare address or this computer's own name. */
const isAtHome = ({ hostname }: Request) =>
  !renderHost || !hostname || [renderHost, 'localhost'].includes(hostname) || isIP(hostname) !== 0;

/** Sends browsers to the render domain. Also those with a session: a script could have slipped them its author's. */
export const onRenderDomain: RequestHandler = (request, response, next) => {
  const { hostname, host, protocol, originalUrl } = request;
  if (isAtHome(request)) next();
  else response.redirect(`${protocol}://${host.replace(hostname, renderHost!)}${originalUrl}`);
};

/**
 * A worker stays in the browser when its graphic has long been deleted. It could change the others of its team, and sees
 * the addresses of all pages there, also of one that a restarting service has not answered yet.
 */
export const refuseServiceWorkers: RequestHandler = (request, response, next) => {
  response.vary('Service-Worker'); // or a browser would take the script that it has kept
  next(request.get('Service-Worker') && !isDesktopRuntime() ? refusal('No service workers here', 403) : undefined);
};

/**
 * An output without a token is that of the visitor's active team. Only the token tells the render domain which one that
 * is, and it isn't given to pages of other sites: scripts there could read the address that they opened or framed.
 */
export const asOwnTeam =
  (teamTokenOf: (user: number) => string | null | undefined): RequestHandler =>
  (request, response, next) => {
    const { user, query, originalUrl } = request;
    const isOwnWish = ['same-origin', 'none', undefined].includes(request.get('Sec-Fetch-Site'));
    const token = user && isOwnWish && !query.token && !isAtHome(request) && teamTokenOf(user.id);
    if (token) response.redirect(originalUrl.replace(/\/([12])\/?(?=\?|$)/, `/$1/${token}`));
    else next();
  };
