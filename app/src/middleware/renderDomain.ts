import { isIP } from 'node:net';
import type { RequestHandler } from 'express';
import { config } from '../config/index.ts';

// Uploaded templates are scripts of strangers, and may stay open until their viewer signs in. Where the hosted service
// has a host of its own for them, they run only there, and there no session counts.
const { renderHost } = config.domains;

/** Whether a `Host` names the place where only strangers' scripts are at home. */
export function isRenderHost(host = ''): boolean {
  return renderHost !== undefined && host.replace(/:\d+$/, '') === renderHost;
}

/** Sends browsers to the render domain. Also those with a session: a script could have slipped them its author's. */
export const onRenderDomain: RequestHandler = (request, response, next) => {
  const { hostname, host, protocol, originalUrl } = request;
  // No session of the service reaches a bare address or this computer's own name.
  const isAtHome = !renderHost || !hostname || [renderHost, 'localhost'].includes(hostname) || isIP(hostname);
  if (isAtHome) next();
  else response.redirect(`${protocol}://${host.replace(hostname, renderHost)}${originalUrl}`);
};
