import { isRecord } from '../../utils/looseValues.ts';
import { fetchDirectly } from '../../utils/web/fetchDirectly.ts';

export type ProviderName = 'google' | 'apple' | 'facebook';

/** Who signed in at a provider. */
export interface OAuthProfile {
  id: string;
  email?: string;
  /** Whether the provider has made sure that the address is the person's. */
  emailVerified: boolean;
  displayName?: string;
  name?: { givenName?: string; familyName?: string };
}

/** One provider's part of a sign-in: where it asks for consent, and who stands behind the answer it sends back. */
export interface OAuthProvider {
  consentUrl(state: string): string;
  profileOf(answer: Record<string, unknown>): Promise<OAuthProfile>;
}

const PROVIDER_PATIENCE_MS = 10_000;

export function consentUrl(address: string, parameters: Record<string, string>): string {
  return `${address}?${new URLSearchParams({ response_type: 'code', ...parameters })}`;
}

/** Trades the one-time code of a provider's answer for what its token address hands out. */
export function exchangeCode(
  address: string,
  answer: Record<string, unknown>,
  client: Record<string, string>,
): Promise<Record<string, unknown>> {
  if (typeof answer.code !== 'string') throw new Error(`No code but ${textOf(answer.error) ?? 'nothing'}`);
  const body = new URLSearchParams({ grant_type: 'authorization_code', code: answer.code, ...client });
  return fetchRecord(address, { method: 'POST', body });
}

export async function fetchRecord(address: string, init: RequestInit): Promise<Record<string, unknown>> {
  const response = await fetchDirectly(address, { ...init, signal: AbortSignal.timeout(PROVIDER_PATIENCE_MS) });
  const record: unknown = await response.json();
  if (response.ok && isRecord(record)) return record;
  const reason = isRecord(record) ? textOf(record.error) : undefined;
  throw new Error(`${new URL(address).host} answered ${response.status} ${reason ?? ''}`);
}

/** A text that says something; a provider's answer may hold anything. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

export function requireId(value: unknown): string {
  const id = textOf(value);
  if (!id) throw new Error('The provider names nobody');
  return id;
}
