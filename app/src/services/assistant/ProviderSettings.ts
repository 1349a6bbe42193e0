import type { AiProviderInput, Provider } from '../../../shared/assistant.ts';
import type { Connection } from '../../database/connection.ts';
import type { KeyStore } from '../../platform/DesktopPlatform.ts';
import { SettingsRepository } from '../../repositories/settings/SettingsRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isRecord, recordFromJson } from '../../utils/looseValues.ts';
import { defaultModel, endpoint, GROQ_ENDPOINT } from './endpoint.ts';
import { problem } from './problems.ts';

const PROVIDER = 'ograf_ai_provider';
const KEY = 'ograf_ai_key';
const FIELDS = ['endpoint', 'model', 'jsonMode', 'apiKey', 'clearKey'];
const isModel = (value: unknown): value is string => typeof value === 'string' && /^[\w./:@-]{1,160}$/.test(value);
const originOf = (url: string) => new URL(url).origin;

/** Each account's provider, and its key: sealed by this computer's key store, or kept until the process ends. */
export class ProviderSettings {
  private readonly settings: SettingsRepository;
  private readonly keys = new Map<number, string>();

  constructor(
    private readonly db: Connection,
    private readonly keyStore: () => KeyStore | null,
  ) {
    this.settings = new SettingsRepository(db);
  }

  provider(userId: number): Provider {
    const stored = this.setting(userId, PROVIDER);
    const address = asText(stored.endpoint);
    const chosen = URL.canParse(address) ? address : GROQ_ENDPOINT;
    return {
      endpoint: chosen,
      model: asText(stored.model) || defaultModel(chosen),
      jsonMode: stored.jsonMode !== false,
    };
  }

  canPersist(): boolean {
    return this.keyStore()?.available() ?? false;
  }

  isKeySealed(userId: number): boolean {
    return typeof this.setting(userId, KEY).encryptedKey === 'string';
  }

  /** The key for a provider; empty when there is none, or when it belongs to another one. */
  key(userId: number, providerEndpoint: string): string {
    const known = this.keys.get(userId);
    if (known) return known;
    const { origin, encryptedKey } = this.setting(userId, KEY);
    if (!this.canPersist() || origin !== originOf(providerEndpoint) || typeof encryptedKey !== 'string') return '';
    try {
      const key = this.keyStore()!.decrypt(Buffer.from(encryptedKey, 'base64'));
      this.keys.set(userId, key);
      return key;
    } catch {
      return ''; // sealed on another computer: it has to be entered again
    }
  }

  /** Keeps what was submitted, and tells whether requests now go elsewhere or with another key. */
  save(userId: number, value: unknown): boolean {
    const input = readProviderInput(value);
    const { apiKey = '', clearKey = false } = input;
    const before = this.provider(userId);
    const isMoved = originOf(input.endpoint) !== originOf(before.endpoint);
    const isOtherKey = apiKey !== '' && apiKey !== this.key(userId, before.endpoint);
    const newKey = clearKey ? '' : apiKey;
    const encryptedKey = newKey && this.canPersist() ? this.sealed(newKey) : null;
    const isReplaced = clearKey || isMoved || apiKey !== '';
    this.db.transaction(() => {
      if (isReplaced) this.settings.remove('user', userId, KEY);
      const { endpoint, model, jsonMode = true } = input;
      this.saveSetting(userId, PROVIDER, { endpoint, model, jsonMode });
      if (encryptedKey) this.saveSetting(userId, KEY, { origin: originOf(endpoint), encryptedKey });
    })();
    if (isReplaced) this.keys.delete(userId);
    if (newKey) this.keys.set(userId, newKey);
    return isMoved || input.model !== before.model || isOtherKey;
  }

  private sealed(key: string): string {
    try {
      return this.keyStore()!.encrypt(key).toString('base64');
    } catch {
      const message = 'Your key could not be stored securely. Check access to the system key store and try again.';
      throw problem(message, 'storage_unavailable', 'connection');
    }
  }

  private setting(userId: number, key: string): Record<string, unknown> {
    return recordFromJson(this.settings.get('user', userId, key));
  }

  private saveSetting(userId: number, key: string, value: object): void {
    this.settings.set('user', userId, key, JSON.stringify(value));
  }
}

function readProviderInput(value: unknown): AiProviderInput & Pick<Provider, 'model'> {
  const input = readLooseInput(value);
  endpoint(input.endpoint);
  if (!isModel(input.model)) throw refusal('Enter a provider model identifier.');
  if (!isSwitch(input.jsonMode)) throw refusal('Invalid JSON mode.');
  if (!isSwitch(input.clearKey)) throw refusal('Invalid key removal flag.');
  checkKey(input.apiKey);
  return input as unknown as AiProviderInput & Pick<Provider, 'model'>;
}

const isSwitch = (value: unknown) => value === undefined || typeof value === 'boolean';

/** Submitted settings whose values are still to be checked. */
export function readLooseInput(value: unknown): Record<string, unknown> {
  if (!isRecord(value) || Object.keys(value).some((field) => !FIELDS.includes(field))) {
    throw refusal('Invalid provider configuration.');
  }
  return value;
}

export function checkKey(apiKey: unknown): asserts apiKey is string | undefined {
  const fits = typeof apiKey === 'string' && apiKey.length <= 4096 && !/[\r\n]/.test(apiKey);
  if (apiKey !== undefined && !fits) throw refusal('Invalid API key.');
}

/** Of the models that a provider lists, those that write. */
export function textModelsOf(listed: readonly unknown[]): string[] {
  const isOther = /embedding|whisper|tts|dall-e|realtime|transcrib|gpt-image|sora/i;
  return [...new Set(listed.filter(isModel).filter((id) => !isOther.test(id)))];
}
