import type { Connection } from '../../database/connection.ts';
import { type ApiSource, ApiSourceRepository } from '../../repositories/dataSources/ApiSourceRepository.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { asText, isNothing, parseJson } from '../../utils/looseValues.ts';
import type { CredentialVault } from '../../utils/secrets/credentialVault.ts';

export type ListedSource = Omit<ApiSource, 'team_id' | 'user_id' | 'auth' | 'config'> & { config: unknown };

/** HTTP data sources of an account. Their keys lie encrypted and leave this service only for a fetch. */
export class ApiSourceService {
  private readonly sources: ApiSourceRepository;

  constructor(
    db: Connection,
    private readonly vault: CredentialVault,
  ) {
    this.sources = new ApiSourceRepository(db);
    vault.sealOlder(this.sources, 'data sources');
  }

  getApiSources(userId: number): ListedSource[] {
    return this.sources.listByUser(userId).map(({ team_id, user_id, auth, config, ...source }) => ({
      ...source,
      config: this.safeParseConfig(config),
    }));
  }

  addApiSource(userId: number, name: unknown, url: unknown, key?: unknown): ApiSource {
    const given = { name: asText(name).trim(), url: asText(url).trim() };
    if (!given.name || !given.url) throw refusal('Name and URL required');
    if (this.sources.hasName(userId, given.name)) {
      throw refusal('API source already exists', 409);
    }
    return this.getApiSource(this.sources.create({ ...given, user_id: userId, auth: this.sealed(key) }))!;
  }

  getApiSource(id: number): ApiSource | undefined {
    return this.sources.find(id);
  }

  keyOf({ id, auth }: ApiSource): string | null {
    try {
      return auth === null ? null : this.vault.open(auth);
    } catch (error) {
      console.warn(`[ApiSourceService] The key of source ${id} can't be read: ${messageOf(error)}`);
      throw refusal('The stored key of this source can’t be read any more. Please enter it again', 409);
    }
  }

  safeParseConfig(stored: unknown): unknown {
    return typeof stored === 'string' ? parseJson(stored, null) : (stored ?? null);
  }

  /** Keeps the stored key when none is given; a blank one clears it. */
  updateApiSource(id: number, name: unknown, url: unknown, key?: unknown): boolean {
    const change = { name: asText(name).trim(), url: asText(url).trim() };
    if (!change.name || !change.url) return false;
    return this.sources.update(id, key === undefined ? change : { ...change, auth: this.sealed(key) });
  }

  updateApiSourceConfig(id: number, config: unknown): boolean {
    return this.sources.update(id, { config: isNothing(config) ? null : JSON.stringify(config) });
  }

  deleteApiSource(id: number): boolean {
    return this.sources.delete(id);
  }

  updateLastFetched(id: number): void {
    this.sources.markFetched(id);
  }

  private sealed(key: unknown): string | null {
    const secret = asText(key).trim();
    return secret ? this.vault.seal(secret) : null;
  }
}
