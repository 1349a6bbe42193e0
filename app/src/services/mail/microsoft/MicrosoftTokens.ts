import type { SenderRepository } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import type { MailVault } from '../MailVault.ts';
import type { AccessToken, MicrosoftMailOAuth } from './MicrosoftMailOAuth.ts';

/** One that ends sooner could end on its way. */
const SHORTEST_MS = 60_000;

/** What Outlook.com senders sign in with. It lasts an hour, and is kept in memory only. */
export class MicrosoftTokens {
  private readonly kept = new Map<number, AccessToken>();
  private readonly refreshes = new Map<number, Promise<AccessToken>>();

  constructor(
    readonly oauth: MicrosoftMailOAuth,
    private readonly senders: SenderRepository,
    private readonly vault: MailVault,
  ) {}

  keep(senderId: number, { accessToken, expiresAt }: AccessToken): AccessToken {
    const token = { accessToken, expiresAt };
    this.kept.set(senderId, token);
    return token;
  }

  forget(senderId: number): void {
    this.kept.delete(senderId);
  }

  /** `renew`: the mail server has refused the one that is there. All who ask during a refresh get what it brings. */
  async microsoftToken(senderId: number, renew = false): Promise<AccessToken> {
    const kept = this.kept.get(senderId);
    if (!renew && kept && kept.expiresAt > Date.now() + SHORTEST_MS) return kept;
    const running = this.refreshes.get(senderId);
    if (running) return running;
    const refresh = this.refresh(senderId).finally(() => this.refreshes.delete(senderId));
    this.refreshes.set(senderId, refresh);
    return refresh;
  }

  private async refresh(senderId: number): Promise<AccessToken> {
    const stored = this.senders.microsoftCredential(senderId)?.refresh_token_encrypted;
    if (!stored) throw refusal('Reconnect the Microsoft sender');
    const tokens = await this.oauth.refresh(this.vault.decrypt(stored));
    const next = this.vault.encrypt(tokens.refreshToken) ?? stored;
    // Somebody may have connected the sender anew meanwhile.
    if (!this.senders.replaceMicrosoftCredential(senderId, stored, next)) {
      throw refusal('Microsoft sender changed; retry the operation');
    }
    return this.keep(senderId, tokens);
  }
}
