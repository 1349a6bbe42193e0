import type { CookieOptions, Request, RequestHandler, Response } from 'express';
import { config } from '../config/index.ts';
import { PendingSignIns, SIGN_IN_MS } from '../config/oauth/PendingSignIns.ts';
import type { OAuthProfile, ProviderName } from '../config/oauth/provider.ts';
import type { PassportConfig } from '../config/PassportConfig.ts';
import type { AuthService } from '../services/AuthService.ts';
import type { PassportAuthService } from '../services/PassportAuthService.ts';
import { messageOf, refusal } from '../utils/errors.ts';
import { kalvoOrigin } from '../website/kalvoOrigin.ts';
import { type AccountLinking, titleOf } from './AccountLinking.ts';
import { setSessionCookie } from './sessionCookie.ts';

const STATE_COOKIE = 'torva_oauth_state';
const KALVO_COOKIE = 'torva_kalvo_return';

/** Sign-in with Google, Apple and Facebook. */
export class OAuthController {
  private readonly pending = new PendingSignIns();

  constructor(
    private readonly passport: PassportConfig,
    private readonly accounts: PassportAuthService,
    private readonly auth: AuthService,
    private readonly linking: AccountLinking,
  ) {}

  /** Sends the browser to the provider's consent page. */
  start(name: ProviderName): RequestHandler {
    return (request, response) => {
      const provider = this.passport.providerNamed(name);
      const cookie = callbackCookie(request, name);
      if (kalvoOrigin && request.query.source === 'kalvo') {
        response.cookie(KALVO_COOKIE, '1', { ...cookie, maxAge: SIGN_IN_MS });
      } else response.clearCookie(KALVO_COOKIE, cookie);
      const state = this.pending.begin();
      response.cookie(STATE_COOKIE, state, { ...cookie, maxAge: SIGN_IN_MS });
      response.redirect(provider.consentUrl(state));
    };
  }

  /** Takes the browser back from the provider and signs it in, or asks whether the account is its visitor's. */
  callback(name: ProviderName): RequestHandler {
    return async (request, response) => {
      const profile = await this.profileFrom(name, request, response);
      const opened = profile && this.accounts.findOrCreateOAuthUser(name, profile);
      if (!opened) return response.redirect(`/login?error=${name}_auth_failed`);
      try {
        const next = placeAfterSignIn(name, request, response);
        if ('toProve' in opened) {
          return this.linking.ask(request, response, { provider: name, profile, userId: opened.toProve.id, next });
        }
        setSessionCookie(request, response, this.auth.generateToken(opened.user));
        response.redirect(next);
      } catch (error) {
        console.error(`[OAuth] ${titleOf(name)} callback error:`, error);
        response.redirect('/login?error=auth_failed');
      }
    };
  }

  /** Who the provider's answer names; nobody when this browser hasn't asked for it or the provider fails. */
  private async profileFrom(name: ProviderName, request: Request, response: Response): Promise<OAuthProfile | null> {
    const provider = this.passport.providerNamed(name);
    const answer = (request.method === 'POST' ? request.body : request.query) ?? {};
    const expected = request.cookies?.[STATE_COOKIE];
    response.clearCookie(STATE_COOKIE, callbackCookie(request, name));
    try {
      if (!expected || answer.state !== expected || !this.pending.end(expected)) throw new Error('Unknown state');
      return await provider.profileOf(answer);
    } catch (error) {
      console.warn(`[OAuth] ${titleOf(name)} sign-in failed: ${messageOf(error)}`);
      return null;
    }
  }

  readonly getConfig: RequestHandler = (_request, response) => {
    response.json({ providers: this.passport.getConfiguredProviders() });
  };

  readonly getProviders: RequestHandler = (request, response) => {
    response.json({ providers: this.accounts.getLinkedProviders(request.user!.id) });
  };

  readonly unlink: RequestHandler = (request, response) => {
    const { provider } = request.body ?? {};
    if (!provider) throw refusal('Provider name required');
    this.accounts.unlinkProvider(request.user!.id, provider);
    response.json({ success: true, message: `${provider} unlinked successfully` });
  };
}

/**
 * A cookie for the way to the provider and back. Apple posts its answer from its own site, and browsers send only
 * secure cookies along with that.
 */
function callbackCookie(request: Request, name: ProviderName): CookieOptions {
  return {
    httpOnly: true,
    secure: request.secure || name === 'apple',
    sameSite: name === 'apple' ? 'none' : 'lax',
    path: `/api/auth/${name}/callback`,
  };
}

function placeAfterSignIn(name: ProviderName, request: Request, response: Response): string {
  const returnsToKalvo = kalvoOrigin && request.cookies?.[KALVO_COOKIE] === '1';
  response.clearCookie(KALVO_COOKIE, callbackCookie(request, name));
  return returnsToKalvo ? '/kalvo' : `${request.protocol}://${config.domains.app}/`;
}
