/*
 * Opens, closes and recovers sessions, and changes the name or password of the signed-in account.
 * Handlers take text fields from the body, refuse incomplete input, and only then call the auth
 * service; work on passwords and recovery codes goes through inTheirTurn under an email address. A
 * token from a successful sign-in goes to the browser as a session cookie, while the JSON carries
 * the user. Handlers that read request.user! need a guard before them that has set it.
 */
import type { Request, RequestHandler, Response } from 'express';
import { PASSWORD_TOO_SHORT, SHORTEST_PASSWORD } from '../../shared/shortestPassword.ts';
import { isDesktopRuntime } from '../config/index.ts';
import { resolveDesktopSessionUser } from '../middleware/localOperator.ts';
import type { AuthService, RecoveryCodeGrant } from '../services/AuthService.ts';
import { type UserService, withoutSecrets } from '../services/UserService.ts';
import { refusal } from '../utils/errors.ts';
import { refuseLongNames } from '../utils/files/refuseLongNames.ts';
import { leadingInteger, typedText } from '../utils/looseValues.ts';
import { kalvoOrigin } from '../website/kalvoOrigin.ts';
import { bodyOf, refusing, typedIn } from './answers.ts';
import { inTheirTurn } from './inTheirTurn.ts';
import { clearSessionCookies, replaceSessionCookie } from './sessionCookie.ts';

const ADDRESS_STAYS = 'The email address can’t be changed: desktops and invitations know your account by it.';
const NAMED_ELSEWHERE = 'This desktop is signed in to a hosted service. Change your name on its website.';

/** Registration, sign-in and recovery over HTTP. */
export class AuthController {
  constructor(
    private readonly auth: AuthService,
    private readonly users: UserService,
  ) {}

  readonly register: RequestHandler = async (request, response) => {
    neverStored(response);
    const { email, password, name } = typedIn(request, 'email', 'password', 'name');
    // An account named "7" would sit in the event room of account 7.
    if (!email.includes('@') || !password) throw refusal('Email and password required');
    refuseLongNames(email, name);
    // The work is handed over as a function, so no account is made before inTheirTurn runs it. If
    // it throws, the lines below are skipped and the browser's cookie stays as it was.
    const user = await inTheirTurn(request, email, () => this.auth.register(email, password, name));
    // The token is made from the row read anew by id, not from the user that register returned,
    // which goes to the page. The row was written a moment ago, hence the "!".
    replaceSessionCookie(request, response, this.auth.generateToken(this.auth.users.findById(user.id)!));
    response.json({ success: true, message: 'Registration successful', user });
  };

  readonly login: RequestHandler = async (request, response) => {
    neverStored(response);
    const { email, password } = typedIn(request, 'email', 'password');
    if (!email || !password) throw refusal('Email and password required');
    const { token, user } = await inTheirTurn(request, email, () => this.auth.login(email, password));
    replaceSessionCookie(request, response, token);
    response.json({ success: true, user });
  };

  /**
   * Doesn't look at request.user, so it works just as well when the session has already ended.
   */
  readonly logout: RequestHandler = (request, response) => {
    neverStored(response);
    clearSessionCookies(request, response);
    response.json({ success: true });
  };

  readonly me: RequestHandler = (request, response) => {
    neverStored(response);
    // render_token is taken out here in addition to what withoutSecrets removes, so that it
    // doesn't reach the page.
    const { render_token: _token, ...user } = withoutSecrets(request.user!);
    // The account is looked up again by id; if it is gone, the answer is 404 even though the
    // request still carries a user.
    if (this.users.getUserById(user.id)) response.json({ user });
    else throw refusal('User not found', 404);
  };

  /** Tells the sibling web product whether its visitor is signed in here. */
  readonly kalvoSession: RequestHandler = (request, response) => {
    response.set('Cache-Control', 'no-store');
    // Without a configured origin this is falsy before the cookie is even read, and the answer is
    // 404, as for a route that doesn't exist. With one, a cookie that leads to no user gives 401,
    // and a good one gives the id and nothing else.
    const user = kalvoOrigin && this.auth.getCurrentUser(request.cookies?.token);
    if (user) response.json({ id: user.id });
    else response.sendStatus(kalvoOrigin ? 401 : 404);
  };

  readonly saveProfile = refusing('message', (request, response) => {
    const { name, email } = bodyOf(request);
    const user = request.user!;
    if (typeof name !== 'string') throw refusal('A name is missing');
    refuseLongNames(name);
    // A missing email is fine, and so is the present one, so a form may send the whole profile
    // back. Any other address is refused before the name is changed.
    if (email !== undefined && typedText(email) !== user.email.trim()) throw refusal(ADDRESS_STAYS);
    // At its next request it would have that service's name for it again.
    if (isDesktopRuntime() && resolveDesktopSessionUser(this.auth.users)?.id === user.id)
      throw refusal(NAMED_ELSEWHERE);
    this.users.rename(user.id, name.trim());
    response.json({ success: true, message: 'Profile updated successfully' });
  });

  readonly changePassword: RequestHandler = async (request, response) => {
    const passwords = typedIn(request, 'old_password', 'new_password', 'confirm_password');
    const { old_password, new_password, confirm_password } = passwords;
    if (!old_password || !new_password || !confirm_password) {
      throw refusal('All password fields are required');
    }
    // Faults in the form are found first, so a mistyped confirmation never reaches inTheirTurn or
    // the auth service.
    const fault = faultOf(new_password, confirm_password);
    if (fault) throw refusal(fault);
    // Both come from the session and not from the body, so a caller can only change his own
    // password, and his tries count under his own address.
    const { id, email } = request.user!;
    await inTheirTurn(request, email, () => this.auth.changePassword(id, old_password, new_password));
    response.json({ success: true, message: 'Password changed successfully' });
  };

  readonly generateRecoveryCode: RequestHandler = async (request, response) => {
    response.json(await this.newCode(request, request.user!.id));
  };

  readonly generateRecoveryCodeForUser: RequestHandler = async (request, response) => {
    const userId = leadingInteger(request.params.id);
    if (!userId) throw refusal('Invalid user ID');
    response.json(await this.newCode(request, userId));
  };

  /**
   * Shared by both recovery code routes. The service is told who asks as well as whose code it is.
   * The turn goes by the asker's address, so someone who makes codes for several accounts waits in
   * one line, his own.
   */
  private async newCode(request: Request, userId: number) {
    const asker = request.user!;
    const generate = () => this.auth.generateRecoveryCodeForUser(userId, asker);
    return granted(await inTheirTurn(request, asker.email, generate));
  }

  readonly resetPasswordWithRecoveryCode: RequestHandler = async (request, response) => {
    const { email, recovery_code } = typedIn(request, 'email', 'recovery_code');
    const { new_password, confirm_password } = typedIn(request, 'new_password', 'confirm_password');
    if (!email || !recovery_code || !new_password || !confirm_password) {
      throw refusal('Email, recovery code and new password are required');
    }
    const fault = faultOf(new_password, confirm_password);
    if (fault) throw refusal(fault);
    const [address, code] = [addressOf(email), recovery_code.trim()];
    await inTheirTurn(request, address, () => this.auth.resetPasswordWithRecoveryCode(address, code, new_password));
    // Has to follow the reset: it compares the account as it is now with what the request came in
    // with.
    this.keepSignedIn(request, response);
    response.json({ success: true, message: 'Password reset successfully' });
  };

  /** Whoever sets his own password anew stays signed in, as all others are signed out. */
  private keepSignedIn(request: Request, response: Response): void {
    const { user: before } = request;
    const user = before && this.auth.users.findById(before.id);
    // A changed session_round means that the visitor reset his own account, so he needs a token
    // for the new round. If he reset another account, his own round is unchanged and his cookie is
    // left alone. A visitor without a session gets none and has to sign in.
    if (user && user.session_round !== before.session_round)
      replaceSessionCookie(request, response, this.auth.generateToken(user));
  }

  readonly recoveryLogin: RequestHandler = async (request, response) => {
    neverStored(response);
    const { email, recovery_code } = typedIn(request, 'email', 'recovery_code');
    if (!email || !recovery_code) throw refusal('Email and recovery code are required');
    const [address, code] = [addressOf(email), recovery_code.trim()];
    const { token, user } = await inTheirTurn(request, address, () => this.auth.loginWithRecoveryCode(address, code));
    replaceSessionCookie(request, response, token);
    response.json({ success: true, user });
  };
}

/**
 * Handlers call this before anything that can throw, so the header is already set when a refusal
 * leaves them.
 */
function neverStored(response: Response): void {
  response.set('Cache-Control', 'no-store, no-cache, must-revalidate, private');
}

/**
 * Gives the first fault, or null if there is none. The comparison comes first, so two differing
 * passwords are reported as a mismatch even if both are too short. A password of exactly
 * SHORTEST_PASSWORD characters passes.
 */
function faultOf(password: string, confirmation: string): string | null {
  if (password !== confirmation) return 'New passwords do not match';
  return password.length < SHORTEST_PASSWORD ? PASSWORD_TOO_SHORT : null;
}

/** An address as people type it at recovery. */
const addressOf = (email: string) => email.trim().toLowerCase();

function granted({ code, expires_at }: RecoveryCodeGrant) {
  return { success: true, recovery_code: code, recovery_code_expires_at: expires_at };
}
