import { isIPv4 } from 'node:net';
import type { Request, Response } from 'express';
import { SESSION_SECONDS } from '../../shared/session.ts';
import { config } from '../config/index.ts';

const NAME = 'token';

/** Signs the browser in; whatever session cookie it had before is gone. */
export function replaceSessionCookie(request: Request, response: Response, token: string): void {
  clearSessionCookies(request, response);
  setSessionCookie(request, response, token);
}

export function setSessionCookie(request: Request, response: Response, token: string): void {
  const domain = resolveCookieDomain(request);
  response.cookie(NAME, token, {
    httpOnly: true,
    secure: request.secure,
    maxAge: SESSION_SECONDS * 1000,
    path: '/',
    sameSite: 'lax',
    ...(domain && { domain }),
  });
}

/** Expires the cookie under every domain that it may have been set with. */
export function clearSessionCookies(request: Request, response: Response): void {
  response.clearCookie(NAME, { path: '/' });
  const domain = resolveCookieDomain(request);
  if (!domain) return;
  response.clearCookie(NAME, { path: '/', domain });
  response.clearCookie(NAME, { path: '/', domain: `.${domain}` });
}

/** The configured cookie domain where it can hold; else the cookie belongs to the host alone. */
function resolveCookieDomain(request: Request): string | undefined {
  const host = request.hostname ?? '';
  if (host.includes('localhost') || isIPv4(host)) return undefined;
  const domain = config.domains.cookieDomain?.trim().replace(/^\./, '');
  return domain?.includes('.') && !/[:/]/.test(domain) ? domain : undefined;
}
