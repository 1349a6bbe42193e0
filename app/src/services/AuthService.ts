import { createSecretKey, randomBytes } from 'node:crypto';
import jwt from 'jsonwebtoken';
import { NO_SESSION } from '../../shared/session.ts';
import { parseStoredTime } from '../../shared/storedTime.ts';
import { config } from '../config/index.ts';
import type { RecoveryCodeRecord, UserRecord, UserRepository } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';
import { hashPassword, isPasswordOf } from '../utils/secrets/passwords.ts';
import { wrongProof } from './SignInAttempts.ts';

/** As a key object: a plain text is tried as a public key first, at every request. */
const sessionKey = createSecretKey(config.jwt.secret, 'utf8');

export type SignedInUser = Pick<UserRecord, 'id' | 'email' | 'name' | 'is_admin' | 'render_token'>;

/** The claims of a session token. Name and rights are read anew when it comes back. */
export type SessionTokenPayload = Pick<SignedInUser, 'id'> & Partial<SignedInUser & Pick<UserRecord, 'session_round'>>;

export interface RegisteredUser {
  id: number;
  email: string;
  name: string;
  recovery_code: string;
  recovery_code_expires_at: string;
}

export interface RecoveryCodeGrant {
  code: string;
  expires_at: string;
}

const HOUR_MS = 60 * 60 * 1000;
const NEVER = '2999-12-31T23:59:59.000Z';

const INVALID_CREDENTIALS = 'Invalid credentials';
const INVALID_RECOVERY_CODE = 'Invalid recovery code';
const EMAIL_TAKEN = 'Email already registered';
const NOT_THE_OWNER = 'That is neither the password nor a valid recovery code of this account';
const WRONG_PASSWORD = 'Current password is incorrect';
const USER_NOT_FOUND = 'User not found';
const PASSWORD_NOT_STORED = 'Failed to update password';

/**
 * Accounts prove themselves here. Hashing leaves the event loop, so other requests run in between:
 * what was read before an await is read again after it.
 */
export class AuthService {
  constructor(readonly users: UserRepository) {}

  async register(email: string, password: string, name = ''): Promise<RegisteredUser> {
    this.refuseTaken(email);
    const password_hash = await hashPassword(password);
    this.refuseTaken(email);
    const user = this.users.create({ email, password_hash, name });
    const recovery = await this.generateRecoveryCodeForUser(user.id);
    return {
      id: user.id,
      email: user.email,
      name: user.name,
      recovery_code: recovery.code,
      recovery_code_expires_at: recovery.expires_at,
    };
  }

  private refuseTaken(email: string): void {
    if (this.users.findByAddress(email)) throw refusal(EMAIL_TAKEN);
  }

  async login(email: string, password: string): Promise<{ token: string; user: SignedInUser }> {
    const found = this.users.findByAddress(email);
    const matches = await isPasswordOf(found?.password_hash, password);
    const user = found && this.users.findById(found.id);
    if (!matches || !user || user.password_hash !== found.password_hash) throw wrongProof(INVALID_CREDENTIALS, 401);
    return this.signIn(user);
  }

  private signIn(user: UserRecord): { token: string; user: SignedInUser } {
    this.users.updateLastLogin(user.id);
    return { token: this.generateToken(user), user: signedInUser(user) };
  }

  generateToken({ id, email, name, is_admin, render_token, session_round }: SessionTokenPayload): string {
    const claims = { id, email, name, is_admin, render_token, ...(session_round && { round: session_round }) };
    return jwt.sign(claims, sessionKey, { algorithm: 'HS256', expiresIn: config.jwt.expiresIn });
  }

  /** The account as it is now, or null for a token that is forged, expired or an orphan. */
  verifyToken(token: string): UserRecord | null {
    const session = readSession(token);
    const user = session && this.users.findById(session.id);
    if (!user || session.round !== user.session_round) return null;
    // Put back from a backup, the database gives numbers out again, also to who had registered the same address before.
    const { email = user.email, render_token = user.render_token } = session;
    return email === user.email && render_token === user.render_token ? user : null;
  }

  getCurrentUser(token: string | null | undefined): UserRecord | null {
    return token ? this.verifyToken(token) : null;
  }

  async changePassword(userId: number, oldPassword: string, newPassword: string): Promise<true> {
    const current = this.passwordHashOf(userId);
    if (!(await isPasswordOf(current, oldPassword))) throw wrongProof(WRONG_PASSWORD);
    const next = await hashPassword(newPassword);
    if (this.passwordHashOf(userId) !== current) throw wrongProof(WRONG_PASSWORD);
    if (!this.users.updatePassword(userId, next)) throw new Error(PASSWORD_NOT_STORED);
    return true;
  }

  private passwordHashOf(userId: number): string {
    const user = this.users.findById(userId);
    if (!user) throw refusal(USER_NOT_FOUND, 404);
    if (!user.password_hash) throw refusal('Cannot change password for OAuth-only accounts');
    return user.password_hash;
  }

  /**
   * A new code in place of every earlier one; its plain text is given here and never again. Who asks for it has to be
   * signed in until he gets it.
   */
  async generateRecoveryCodeForUser(userId: number, asker?: UserRecord): Promise<RecoveryCodeGrant> {
    if (!this.users.findById(userId)) throw refusal(USER_NOT_FOUND, 404);
    const code = randomBytes(16).toString('hex');
    const expires_at = recoveryCodeExpiry();
    const codeHash = await hashPassword(code);
    if (!this.users.findById(userId)) throw refusal(USER_NOT_FOUND, 404);
    if (asker && this.users.findById(asker.id)?.session_round !== asker.session_round) throw refusal(NO_SESSION, 401);
    this.users.atomically(() => {
      this.users.deleteRecoveryCodesForUser(userId);
      this.users.createRecoveryCode(userId, codeHash, expires_at);
    });
    return { code, expires_at };
  }

  async loginWithRecoveryCode(email: string, code: string): Promise<{ token: string; user: SignedInUser }> {
    const match = await this.matchRecoveryCode(email, code);
    if (!match || !this.users.markRecoveryCodeUsed(match.id)) throw wrongProof(INVALID_RECOVERY_CODE, 401);
    return this.signIn(this.users.findById(match.user_id)!);
  }

  async resetPasswordWithRecoveryCode(email: string, code: string, newPassword: string): Promise<true> {
    const match = await this.matchRecoveryCode(email, code);
    if (!match) throw wrongProof(INVALID_RECOVERY_CODE);
    const hash = await hashPassword(newPassword);
    this.users.atomically(() => {
      if (!this.users.markRecoveryCodeUsed(match.id)) throw wrongProof(INVALID_RECOVERY_CODE);
      if (!this.users.updatePassword(match.user_id, hash)) throw new Error(PASSWORD_NOT_STORED);
      // Somebody may have come in with the old one.
      this.users.endSessions(match.user_id);
    });
    return true;
  }

  /** For whoever has come to this account by its address: takes its password or a recovery code, which is spent. */
  async signInAsOwner(userId: number, proof: string): Promise<{ token: string; usedCode: boolean }> {
    const usedCode = !(await this.hasPassword(userId, proof));
    if (usedCode && !(await this.spendRecoveryCode(userId, proof.trim()))) throw wrongProof(NOT_THE_OWNER, 401);
    const { token } = this.signIn(this.users.findById(userId)!);
    return { token, usedCode };
  }

  private async hasPassword(userId: number, password: string): Promise<boolean> {
    const hash = this.users.findById(userId)?.password_hash;
    return (await isPasswordOf(hash, password)) && this.users.findById(userId)?.password_hash === hash;
  }

  private async spendRecoveryCode(userId: number, code: string): Promise<boolean> {
    const match = await this.matchRecoveryCode(this.users.findById(userId)?.email ?? '', code);
    return match?.user_id === userId && this.users.markRecoveryCodeUsed(match.id);
  }

  private async matchRecoveryCode(email: string, code: string): Promise<RecoveryCodeRecord | undefined> {
    const codes = this.users.getActiveRecoveryCodes(email);
    const valid = codes.filter(({ expires_at }) => (parseStoredTime(expires_at) ?? 0) >= Date.now());
    if (valid.length === 0) await isPasswordOf(null, code);
    for (const candidate of valid) if (await isPasswordOf(candidate.code_hash, code)) return candidate;
    return undefined;
  }
}

export function signedInUser({ id, email, name, is_admin, render_token }: UserRecord): SignedInUser {
  return { id, email, name, is_admin, render_token };
}

/** Whose session it is, and of which round. */
function readSession(token: string): (SessionTokenPayload & { round: number }) | null {
  try {
    const claims = jwt.verify(token, sessionKey, { algorithms: ['HS256'] });
    return typeof claims === 'object' && typeof claims.id === 'number'
      ? { id: claims.id, email: claims.email, render_token: claims.render_token, round: claims.round ?? 0 }
      : null;
  } catch {
    return null;
  }
}

function recoveryCodeExpiry(): string {
  const hours = config.auth.recoveryCodeTTLHours;
  return hours > 0 ? new Date(Date.now() + hours * HOUR_MS).toISOString() : NEVER;
}
