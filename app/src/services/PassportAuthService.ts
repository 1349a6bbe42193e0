/*
 * Decides which account a sign-in through a provider opens, and manages the links between accounts
 * and providers. A known link decides first; without one, the verified address finds an account or
 * founds one, and the link is stored for the next time. An account with a password is handed back
 * as toProve and gets no link here. Linking and unlinking by a signed-in user keep two rules: an
 * identity belongs to one account, and an account keeps a way in.
 */
import type { OAuthProfile, ProviderName } from '../config/oauth/provider.ts';
import type { OAuthRepository } from '../repositories/OAuthRepository.ts';
import type { UserRecord, UserRepository } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';

export interface LinkedProvider {
  provider: ProviderName;
  provider_user_id: string;
  linked_at: string;
}

/** The account that an identity opens, or the one that it opens once its owner has proved himself. */
export type Opened = { user: UserRecord } | { toProve: UserRecord };

/** Which account an identity at a provider opens. */
export class PassportAuthService {
  constructor(
    private readonly users: UserRepository,
    private readonly links: OAuthRepository,
  ) {}

  /** The identity's account; null when the address that it would join or found an account with isn't verified. */
  findOrCreateOAuthUser(provider: ProviderName, profile: OAuthProfile): Opened | null {
    const { email } = profile;
    if (!email) throw new Error('Email not provided by OAuth provider');
    return this.users.atomically(() => {
      const linked = this.linkedUser(provider, profile);
      const opened = linked ? { user: linked } : this.joinWithAddress(provider, profile, email);
      // An account that is still to be proved has not been entered, so its last login stays as it
      // was.
      if (opened && 'user' in opened) this.users.updateLastLogin(opened.user.id);
      return opened;
    });
  }

  /**
   * A link whose account is gone is deleted and counts as no link, so the caller goes on with the
   * address and can link the identity anew. A link that holds takes over the current profile.
   */
  private linkedUser(provider: ProviderName, profile: OAuthProfile): UserRecord | undefined {
    const link = this.links.findByProviderAndUserId(provider, profile.id);
    if (!link) return undefined;
    const user = this.users.findById(link.user_id);
    if (user) this.links.update(link.id, profile);
    else this.links.delete(link.id);
    return user;
  }

  private joinWithAddress(provider: ProviderName, profile: OAuthProfile, email: string): Opened | null {
    if (!profile.emailVerified) return null;
    const existing = this.users.findByAddress(email);
    // Nobody verified its address: whoever chose the password may be somebody else.
    if (existing?.password_hash) return { toProve: existing };
    // An account found here has no password, so it is joined at once, and its name stays as it is.
    const user = existing ?? this.users.create({ email, name: nameOf(profile) });
    this.links.linkProvider(user.id, provider, profile);
    return { user };
  }

  /**
   * Linking the same identity to the same user again refreshes the stored profile; an identity
   * that another user holds is refused.
   */
  linkProviderToUser(userId: number, provider: ProviderName, profile: OAuthProfile): void {
    const link = this.links.findByProviderAndUserId(provider, profile.id);
    if (!link) this.links.linkProvider(userId, provider, profile);
    else if (link.user_id === userId) this.links.update(link.id, profile);
    else throw refusal('This OAuth account is already linked to another user');
  }

  getLinkedProviders(userId: number): LinkedProvider[] {
    return this.links
      .findByUserId(userId)
      .map(({ provider, provider_user_id, created_at }) => ({ provider, provider_user_id, linked_at: created_at }));
  }

  unlinkProvider(userId: number, provider: string): void {
    const links = this.links.findByUserId(userId);
    const link = links.find((linked) => linked.provider === provider);
    if (!link) throw refusal('Provider not linked');
    // Without a password, a user with links to two providers may drop one of them, and is then
    // refused the other.
    const hasOtherWay =
      this.users.findById(userId)?.password_hash || links.some((other) => other.provider !== provider);
    if (!hasOtherWay) {
      throw refusal('Cannot unlink the only authentication method. Please set a password first.');
    }
    this.links.delete(link.id);
  }
}

function nameOf({ displayName, name }: OAuthProfile): string {
  // An empty displayName counts as given; just a missing one falls back to the parts. A given name
  // 'Ann' without a family name yields 'Ann' without a stray space, and no parts at all yield an
  // empty name.
  return displayName ?? [name?.givenName, name?.familyName].filter(Boolean).join(' ');
}
