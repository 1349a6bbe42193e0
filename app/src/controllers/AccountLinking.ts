import type { Request, RequestHandler, Response } from 'express';
import { PendingSignIns, SIGN_IN_MS } from '../config/oauth/PendingSignIns.ts';
import type { OAuthProfile, ProviderName } from '../config/oauth/provider.ts';
import type { UserRecord } from '../repositories/UserRepository.ts';
import type { AuthService } from '../services/AuthService.ts';
import type { PassportAuthService } from '../services/PassportAuthService.ts';
import { refusal } from '../utils/errors.ts';
import { typedIn } from './answers.ts';
import { inTheirTurn } from './inTheirTurn.ts';
import { replaceSessionCookie } from './sessionCookie.ts';

const COOKIE = 'torva_oauth_link';

/** Somebody whom a provider knows by the address of an account that has a password. */
interface WaitingIdentity {
  provider: ProviderName;
  profile: OAuthProfile;
  userId: number;
  /** Where the browser goes once it is signed in. */
  next: string;
}

/** Anybody can register with any address: whoever comes with a verified one proves that its account is his, too. */
export class AccountLinking {
  private readonly waiting = new PendingSignIns<WaitingIdentity>();

  constructor(
    private readonly accounts: PassportAuthService,
    private readonly auth: AuthService,
  ) {}

  /** Keeps the identity here, where no page can change it, and sends the browser to the question. */
  ask(request: Request, response: Response, identity: WaitingIdentity): void {
    response.cookie(COOKIE, this.waiting.begin(identity), { ...cookieOptions(request), maxAge: SIGN_IN_MS });
    response.redirect('/login/link');
  }

  readonly requireWaiting: RequestHandler = (request, response, next) => {
    if (this.waitingOf(request)) next();
    else response.redirect('/login?error=auth_failed');
  };

  /** What the page with the question tells. */
  readonly question = (request: Request) => {
    const { provider, user } = this.waitingOf(request)!;
    return { provider: titleOf(provider), email: user.email };
  };

  readonly link: RequestHandler = async (request, response) => {
    response.set('Cache-Control', 'no-store');
    const waiting = this.waitingOf(request);
    if (!waiting) throw refusal('This sign-in has expired. Please start again.');
    const { proof } = typedIn(request, 'proof');
    if (!proof) throw refusal('Password or recovery code required');
    const { user, provider, profile, next } = waiting;
    const { token, usedCode } = await inTheirTurn(request, user.email, () => this.auth.signInAsOwner(user.id, proof));
    this.accounts.linkProviderToUser(user.id, provider, profile);
    this.waiting.end(request.cookies[COOKIE]);
    response.clearCookie(COOKIE, cookieOptions(request));
    replaceSessionCookie(request, response, token);
    response.json({ success: true, next, usedCode });
  };

  /** Nobody once the account has been deleted: the next sign-in makes a new one. */
  private waitingOf(request: Request): (WaitingIdentity & { user: UserRecord }) | undefined {
    const identity = this.waiting.find(request.cookies?.[COOKIE]);
    const user = identity && this.auth.users.findById(identity.userId);
    return user && { ...identity, user };
  }
}

export const titleOf = (name: ProviderName) => name[0]!.toUpperCase() + name.slice(1);

const cookieOptions = (request: Request) =>
  ({ httpOnly: true, secure: request.secure, sameSite: 'lax', path: '/' }) as const;
