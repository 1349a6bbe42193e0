import type { Request, RequestHandler, Response } from 'express';
import { buildTricasterNetworkDiagnostic } from '../../services/switchers/networkDiagnostics.ts';
import { isRefusal, messageOf, ServiceError } from '../../utils/errors.ts';

/** A page asks a device that is away until it is back: that it fails as before is no news. */
let lastFailure = '';

/** One answer for every way in which a device or a request to it can fail. */
export function handleProxyError(response: Response, error: unknown, fallback: string, tag = 'Proxy'): void {
  const diagnostic = buildTricasterNetworkDiagnostic(error);
  if (diagnostic) {
    console.warn('[TricasterConnectionController] Network diagnostic:', diagnostic.body);
    response.status(diagnostic.status).json(diagnostic.body);
    return;
  }
  const status = error instanceof ServiceError ? error.statusCode : undefined;
  const failure = `${tag} error: ${messageOf(error)}`;
  if (!isRefusal(error) && failure !== lastFailure) {
    console.error(`[TricasterConnectionController] ${tag} error:`, error);
    lastFailure = failure;
  }
  response.status(status ?? 500).json({ error: (status && messageOf(error)) || fallback });
}

/** A handler whose failures are answered like those of all media sources. */
export function proxying(
  fallback: string,
  handle: (request: Request, response: Response) => unknown,
  tag?: string,
): RequestHandler {
  return async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      // who has left is told nothing
      if (response.headersSent || response.destroyed) response.destroy();
      else handleProxyError(response, error, fallback, tag);
    }
  };
}
