/*
 * Runs the OAuth sign-in, with PKCE, that yields tokens for sending over SMTP. `begin` makes the
 * address for the browser and a pending record, which the caller has to keep and hand to `redeem`
 * with the query that comes back. `redeem` checks the two against each other before it trades the
 * code for tokens, and `refresh` later trades a refresh token for a new access token. Both go
 * through `token`, which does the request and checks the answer. The instance itself holds only
 * its settings.
 */
import { createHash, randomBytes } from 'node:crypto';
import { config } from '../../../config/index.ts';
import { refusal } from '../../../utils/errors.ts';
import { recordOf } from '../../../utils/looseValues.ts';
import { safeFetch } from '../../../utils/web/fetchDirectly.ts';

/** A sign-in that an administrator has begun. It stays on the server while the browser is at Microsoft. */
export interface MicrosoftMailPending {
  adminId: number;
  email: string;
  /**
   * Goes to Microsoft in the address and has to come back unchanged in the query.
   */
  state: string;
  /**
   * Only its SHA-256 hash is in the address; `redeem` sends the value itself, which proves that
   * both requests have one origin.
   */
  verifier: string;
  /** In milliseconds, as all times here. */
  expiresAt: number;
}

export interface AccessToken {
  accessToken: string;
  expiresAt: number;
}

export interface MicrosoftMailTokens extends AccessToken {
  /** A refresh may leave the former one valid. */
  refreshToken?: string;
}

/** What Microsoft sends the browser back with. */
export type CallbackQuery = Record<string, unknown>;

/**
 * The leading slash makes it replace whatever path the public base URL has, so a base ending in
 * "/app" loses that part.
 */
const callbackPath = '/api/admin/mail/microsoft/callback';

/** Personal accounts only. */
const AUTHORITY = 'https://login.microsoftonline.com/consumers/oauth2/v2.0';
/**
 * Without `offline_access` there is no refresh token, and `redeem` refuses an answer that lacks
 * one.
 */
const SCOPE = 'offline_access https://outlook.office.com/SMTP.Send';
const SIGN_IN_MS = 10 * 60 * 1000;
const LONGEST_ANSWER_MS = 15_000;

/**
 * 32 bytes give 43 base64url characters, the least that PKCE allows for a verifier.
 */
const drawn = () => randomBytes(32).toString('base64url');

/** Lets the owner of an Outlook.com mailbox allow this server to send from it, without telling it a password. */
export class MicrosoftMailOAuth {
  /** Where Microsoft sends the browser back to. */
  readonly redirect: URL;
  /**
   * Settled once in the constructor: both client values and an https redirect are needed, and a
   * later change of the environment has no effect.
   */
  readonly enabled: boolean;
  private readonly client: { client_id: string; client_secret: string };

  constructor(
    env: NodeJS.ProcessEnv = process.env,
    private readonly fetchToken = safeFetch,
  ) {
    const { MICROSOFT_MAIL_CLIENT_ID: client_id = '', MICROSOFT_MAIL_CLIENT_SECRET: client_secret = '' } = env;
    this.client = { client_id, client_secret };
    this.redirect = new URL(callbackPath, env.PUBLIC_BASE_URL || config.publicAddress);
    this.enabled = Boolean(client_id && client_secret) && this.redirect.protocol === 'https:';
  }

  begin(email: string, adminId: number): { url: string; pending: MicrosoftMailPending } {
    this.assertEnabled();
    const pending = { adminId, email, state: drawn(), verifier: drawn(), expiresAt: Date.now() + SIGN_IN_MS };
    const asked = new URLSearchParams({
      client_id: this.client.client_id,
      response_type: 'code',
      response_mode: 'query',
      redirect_uri: this.redirect.href,
      scope: SCOPE,
      state: pending.state,
      login_hint: email,
      prompt: 'select_account',
      code_challenge_method: 'S256',
      code_challenge: createHash('sha256').update(pending.verifier).digest('base64url'),
    });
    return { url: `${AUTHORITY}/authorize?${asked}`, pending };
  }

  /** What the mailbox's owner has allowed, for the administrator who has asked. */
  async redeem(
    pending: MicrosoftMailPending | undefined,
    { code, state, error }: CallbackQuery,
    adminId: number,
  ): Promise<Required<MicrosoftMailTokens> & { email: string }> {
    // With no pending record the first comparison already fails, so the later ones never read from
    // undefined. The sign-in must also be finished by the administrator who began it.
    const isOurs = pending?.adminId === adminId && pending.state === state && pending.expiresAt > Date.now();
    if (!isOurs || error !== undefined || typeof code !== 'string' || !code) {
      throw refusal('Microsoft authorization was cancelled, expired, or invalid');
    }
    const { refreshToken, ...access } = await this.token({
      grant_type: 'authorization_code',
      code,
      code_verifier: pending.verifier,
      redirect_uri: this.redirect.href,
    });
    // A refresh may come without a new refresh token, but a first sign-in without one would leave
    // nothing to renew access with.
    if (!refreshToken) throw unusable();
    return { ...access, refreshToken, email: pending.email };
  }

  refresh(refreshToken: string): Promise<MicrosoftMailTokens> {
    return this.token({ grant_type: 'refresh_token', refresh_token: refreshToken });
  }

  private async token(grant: Record<string, string>): Promise<MicrosoftMailTokens> {
    // Here the refusal arrives as a rejected promise, whereas `begin` throws it at once.
    this.assertEnabled();
    // The body carries the client secret, so a redirect counts as a failure and isn't followed.
    const answer = await this.fetchToken(`${AUTHORITY}/token`, {
      method: 'POST',
      body: new URLSearchParams({ ...this.client, scope: SCOPE, ...grant }),
      redirect: 'error',
      signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
    });
    if (!answer.ok) throw refusal('Microsoft rejected mail authorization; reconnect the sender');
    const { access_token, refresh_token, expires_in } = recordOf(await answer.json());
    // The lifetime has to be a positive number: 3600 gives an expiry 3,600,000 ms from now, but
    // the string "3600" is refused.
    const lasts = typeof expires_in === 'number' && Number.isFinite(expires_in) && expires_in > 0;
    if (typeof access_token !== 'string' || !access_token || !lasts) throw unusable();
    return {
      accessToken: access_token,
      expiresAt: Date.now() + expires_in * 1000,
      ...(typeof refresh_token === 'string' && { refreshToken: refresh_token }),
    };
  }

  private assertEnabled(): void {
    if (!this.enabled) throw refusal('Microsoft mail is not configured');
  }
}

const unusable = () => refusal('Microsoft did not return usable sender credentials');
