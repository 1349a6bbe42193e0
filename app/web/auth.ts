/*
 * Registers visitors, signs them in and out, and guards routes by the token they bring.
 * Registration and login both do their password work inside `attempts.run` and end in `signIn`,
 * which puts signed claims into a cookie. Later requests go through `userOf`, which reads the
 * claims from the token without asking the database. The handlers are arrow properties, so they
 * keep their `this` when a router gets them on their own.
 */
import type { Request, RequestHandler, Response } from 'express';
import jwt from 'jsonwebtoken';
import { NO_SESSION, SESSION_SECONDS } from '../shared/session.ts';
import { typedIn } from '../src/controllers/answers.ts';
import { SignInAttempts, wrongProof } from '../src/services/SignInAttempts.ts';
import { refusal } from '../src/utils/errors.ts';
import { refuseLongNames } from '../src/utils/files/refuseLongNames.ts';
import { hashPassword, isPasswordOf } from '../src/utils/secrets/passwords.ts';
import { countedAs } from '../src/utils/web/countedAs.ts';
import type { SiteUser, SiteUsers } from './db.ts';

/** What a session token says of its account. */
export type SessionClaims = Pick<SiteUser, 'id' | 'email' | 'name' | 'is_admin'>;

/** Accounts of this site, and the signed cookie that a visitor is known by. */
export class SiteAuth {
  private readonly attempts = new SignInAttempts();

  constructor(
    private readonly users: SiteUsers,
    private readonly secret: string,
  ) {}

  /** Makes the account of the first administrator, unless the address has one. */
  async ensureAdministrator({ email, password }: { email: string; password: string }): Promise<void> {
    // An existing account stays as it is, even if it has another password or no admin rights.
    if (this.users.findByEmail(email)) return;
    this.users.create({ email, password_hash: await hashPassword(password), name: 'Admin', is_admin: 1 });
    console.log(`[Server] Default administrator created: ${email}`);
  }

  readonly register: RequestHandler = async (request, response) => {
    const { email, password, name } = typedIn(request, 'email', 'password', 'name');
    if (!email || !password) throw refusal('Email and password required');
    refuseLongNames(email, name);
    const user = await this.attempts.run(countedAs(request), email, async () => {
      this.refuseTaken(email);
      const password_hash = await hashPassword(password);
      // Asked again because hashing waits: another registration may have taken the address
      // meanwhile. The first check spares the hashing when the address is already taken.
      this.refuseTaken(email);
      return this.users.create({ email, password_hash, name });
    });
    this.signIn(request, response, user);
    response.json({ success: true, message: 'Registration successful', user: { id: user.id, email, name } });
  };

  private refuseTaken(email: string): void {
    if (this.users.findByEmail(email)) throw refusal('Email already registered');
  }

  readonly login: RequestHandler = async (request, response) => {
    const { email, password } = typedIn(request, 'email', 'password');
    if (!email || !password) throw refusal('Email and password required');
    const user = await this.attempts.run(countedAs(request), email, async () => {
      const found = this.users.findByEmail(email);
      // Runs for an unknown address too, with an undefined hash, and both failures end in the same
      // refusal.
      const matches = await isPasswordOf(found?.password_hash, password);
      if (!found || !matches) throw wrongProof('Invalid credentials', 401);
      return found;
    });
    this.users.noteSignIn(user.id);
    this.signIn(request, response, user);
    response.json({ success: true, user: { email, name: user.name } });
  };

  private signIn(request: Request, response: Response, { id, email, name, is_admin }: SiteUser): void {
    const claims: SessionClaims = { id, email, name, is_admin };
    const token = jwt.sign(claims, this.secret, { algorithm: 'HS256', expiresIn: SESSION_SECONDS });
    // Express counts a cookie's age in milliseconds, the token its lifetime in seconds, so both
    // end together: 3600 seconds would become 3600000 here.
    const maxAge = SESSION_SECONDS * 1000;
    // Behind a proxy that ends TLS, `request.secure` is true only when Express trusts that proxy.
    response.cookie('token', token, { httpOnly: true, maxAge, sameSite: 'lax', secure: request.secure });
  }

  readonly logout: RequestHandler = (_request, response) => {
    response.clearCookie('token').json({ success: true });
  };

  readonly me: RequestHandler = (request, response) => {
    // JSON drops an undefined user, so a visitor without a session gets an empty object instead of
    // a refusal.
    response.json({ user: this.userOf(request) });
  };

  /** Whose token a request brings; nobody's when it is forged or expired. */
  userOf(request: Request): SessionClaims | undefined {
    // The cookie goes before the header. A cookie parser must have run earlier: without
    // `request.cookies` this line throws, outside the `try`.
    const token: string = request.cookies.token || (request.get('Authorization') ?? '').replace('Bearer ', '');
    try {
      return jwt.verify(token, this.secret, { algorithms: ['HS256'] }) as SessionClaims;
    } catch {
      return undefined;
    }
  }

  readonly requireUser: RequestHandler = (request, _response, next) => {
    if (!this.userOf(request)) throw refusal(NO_SESSION, 401);
    next();
  };

  readonly requireAdmin: RequestHandler = (request, _response, next) => {
    // Without a session the claim is undefined, so that ends in 403 too, not in the 401 of
    // `requireUser`.
    if (!this.userOf(request)?.is_admin) throw refusal('Admin access required', 403);
    next();
  };
}
