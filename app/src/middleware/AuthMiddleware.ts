import type { Request, RequestHandler } from 'express';
import { NO_SESSION } from '../../shared/session.ts';
import { isDesktopRuntime } from '../config/index.ts';
import type { UserRecord } from '../repositories/UserRepository.ts';
import type { AuthService } from '../services/AuthService.ts';
import { messageOf, refusal } from '../utils/errors.ts';
import { asText } from '../utils/looseValues.ts';
import { cookiesNamed } from '../utils/web/cookies.ts';
import { callerOf, findLocalOperator, isFromOtherSite, isLocalOperator, mayUseSession } from './localOperator.ts';

declare global {
  namespace Express {
    interface Request {
      /** The account that makes the request; nothing for an anonymous one. */
      user?: UserRecord | undefined;
      /** Whether the caller has an account, if only by a render token that a route may not take. */
      isKnown: boolean;
    }
  }
}

export const DESKTOP_MEDIA_CONNECTIONS_ERROR = Object.freeze({
  status: 'error',
  code: 'DESKTOP_MEDIA_CONNECTIONS_ONLY',
  desktopRequired: true,
  error:
    'Local storage and TriCaster connections are disabled in Torva Online for network security. Use Torva Studio for Windows or macOS.',
  downloadUrl: '/downloads',
});

/** Finds out who makes a request, and the guards that routes put before their handlers. */
export class AuthMiddleware {
  constructor(private readonly auth: AuthService) {}

  /** Sets the request's account; never refuses. */
  authenticate(): RequestHandler {
    return (request, _response, next) => {
      request.user = this.auth.getCurrentUser(sessionTokenOf(request)) ?? this.localOperator(request);
      request.isKnown = Boolean(request.user ?? this.holderOf(renderTokenOf(request)));
      next();
    };
  }

  private localOperator(request: Request): UserRecord | undefined {
    try {
      return findLocalOperator(callerOf(request), this.auth.users) ?? undefined;
    } catch (error) {
      console.error(`[AuthMiddleware] ${messageOf(error)}`);
      return undefined;
    }
  }

  requireAuth(): RequestHandler {
    return (request, _response, next) => {
      if (request.user) next();
      else throw refusal(NO_SESSION, 401);
    };
  }

  /** Stands after `requireAuth`, so that an anonymous caller is asked to sign in first. */
  requireAdmin(): RequestHandler {
    return (request, _response, next) => {
      if (request.user?.is_admin) next();
      else throw refusal('Admin access required', 403);
    };
  }

  /**
   * All accounts that a script could speak for in the caller's browser: another page may have slipped it a second cookie,
   * and without any it speaks for a desktop's operator on his computer, also when another site led him there.
   */
  everyAccountOf(request: Request): UserRecord[] {
    const sessions = cookiesNamed('token', request.headers.cookie).map((token) => this.auth.getCurrentUser(token));
    const { peerAddress, host } = callerOf(request);
    const caller = request.user ?? findLocalOperator({ peerAddress, host }, this.auth.users);
    return [caller, ...sessions].filter((account) => account !== undefined && account !== null);
  }

  /** The account's id; 0 for an anonymous request. */
  getUserId(request: Request): number {
    return request.user?.id ?? 0;
  }

  /** Whoever is signed in, or whose render token a page or an outside system sends along. */
  senderOf(request: Request): UserRecord | undefined {
    return request.user ?? this.holderOf(request.get('X-Render-Token'));
  }

  /** The same where guests may come too: whoever says who he is, and is nobody, isn't taken for one of them. */
  senderOrGuest(request: Request): UserRecord | undefined {
    const sender = this.senderOf(request);
    if (!sender && (request.get('X-Render-Token') || bearerOf(request))) throw refusal(NO_SESSION, 401);
    return sender;
  }

  readonly requireAuthOrRenderToken: RequestHandler = (request, _response, next) => {
    request.user = this.senderOf(request);
    if (request.user) next();
    else throw refusal(NO_SESSION, 401);
  };

  /** The same for media elements, which can't send headers: the query `renderToken` counts too. */
  readonly requireMediaStreamAccess: RequestHandler = (request, response, next) => {
    const { renderToken } = request.query;
    request.user ??= this.holderOf(typeof renderToken === 'string' ? renderToken.trim() : '');
    this.requireAuthOrRenderToken(request, response, next);
  };

  /** The account of outside systems, which name its render token also where a session is sent along. */
  holderOfHeader(request: Request): UserRecord {
    const renderToken = request.get('X-Render-Token');
    if (!renderToken) throw refusal('Missing X-Render-Token header', 401);
    const account = this.holderOf(renderToken);
    if (!account) throw refusal('Invalid render token', 401);
    return account;
  }

  holderOf(renderToken: string | undefined): UserRecord | undefined {
    return renderToken ? this.auth.users.findByRenderToken(renderToken) : undefined;
  }
}

/** The `token` cookie wins over a Bearer header, even when it is no longer valid. */
function sessionTokenOf(request: Request): string | null {
  const cookie = mayUseSession(callerOf(request)) ? request.cookies?.token : undefined;
  return cookie || (bearerOf(request) ?? null);
}

const bearerOf = (request: Request) => /^Bearer (.+)$/.exec(request.get('Authorization') ?? '')?.[1];

/** Render pages send it in a header; keys of a Stream Deck, media elements and outside systems have it in the address. */
function renderTokenOf(request: Request): string {
  const { token, renderToken } = request.query;
  return request.get('X-Render-Token') || asText(token ?? renderToken);
}

/** A plain form of any other site could sign its visitor out, or into a stranger's account. */
export const refuseOtherSites: RequestHandler = (request, _response, next) => {
  const caller = callerOf(request);
  if (isFromOtherSite(caller) || !mayUseSession(caller))
    throw refusal('Only pages of this server may sign in and out here', 403);
  next();
};

/** Who has an account may use a desktop from elsewhere; who gets one is decided at the desktop itself. */
export const requireOwnComputer: RequestHandler = (request, _response, next) => {
  if (isDesktopRuntime() && !isLocalOperator(callerOf(request))) {
    throw refusal('Accounts of this desktop are made on its own computer', 403);
  }
  next();
};

/** Lets routes that reach local storage or devices run on the desktop only. */
export const requireDesktopMediaConnections: RequestHandler = (_request, response, next) => {
  if (isDesktopRuntime()) next();
  else response.status(403).set('Cache-Control', 'no-store').json(DESKTOP_MEDIA_CONNECTIONS_ERROR);
};
