/*
 * Ties accounts to their identities at login providers, as rows of oauth_providers. A row is found
 * by provider and the provider's own user id, or by account; changes and removal go by the row's
 * id.
 */
import type { OAuthProfile, ProviderName } from '../config/oauth/provider.ts';
import type { Connection } from '../database/connection.ts';
import type { DatabaseService } from '../database/DatabaseService.ts';

/** An identity at a provider and the account that it opens. The provider's tokens are never kept. */
export interface OAuthLink {
  id: number;
  user_id: number;
  provider: ProviderName;
  provider_user_id: string;
  /**
   * The whole profile as JSON text, which readers have to parse.
   */
  profile_data: string;
  access_token: null;
  refresh_token: null;
  created_at: string;
  updated_at: string;
}

export class OAuthRepository {
  private readonly db: Connection;

  constructor(database: DatabaseService) {
    this.db = database.getDb();
  }

  findByProviderAndUserId(provider: ProviderName, providerUserId: string): OAuthLink | undefined {
    return this.db
      .prepare<[string, string], OAuthLink>('SELECT * FROM oauth_providers WHERE provider = ? AND provider_user_id = ?')
      .get(provider, providerUserId);
  }

  findByUserId(userId: number): OAuthLink[] {
    return this.db
      .prepare<[number], OAuthLink>('SELECT * FROM oauth_providers WHERE user_id = ? ORDER BY id')
      .all(userId);
  }

  /**
   * The profile's id gets a column of its own because findByProviderAndUserId compares that
   * column, not the JSON.
   */
  linkProvider(userId: number, provider: ProviderName, profile: OAuthProfile): void {
    this.db
      .prepare('INSERT INTO oauth_providers (user_id, provider, provider_user_id, profile_data) VALUES (?, ?, ?, ?)')
      .run(userId, provider, profile.id, JSON.stringify(profile));
  }

  /**
   * Only the stored profile is replaced. The account and provider_user_id stay as they were
   * linked, whatever id the new profile carries.
   */
  update(id: number, profile: OAuthProfile): void {
    this.db
      .prepare('UPDATE oauth_providers SET profile_data = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?')
      .run(JSON.stringify(profile), id);
  }

  delete(id: number): void {
    this.db.prepare('DELETE FROM oauth_providers WHERE id = ?').run(id);
  }
}
