/** How often an answer that can't be used is asked for anew, and how long a provider may take for one. */
export const ATTEMPTS = 3;
export const ANSWER_MS = 90_000;
/** Each attempt may take two answers, and the pauses that a busy provider asks for. */
export const LONGEST_WORK_MS = ATTEMPTS * (2 * ANSWER_MS + 120_000);

/** What helps when the assistant fails. */
export type AiAction = 'limits' | 'billing' | 'retry' | 'key' | 'model' | 'connection';

/** Who answers for the assistant. */
export interface Provider {
  endpoint: string;
  model: string;
  /** Whether answers are asked for as JSON. */
  jsonMode: boolean;
}

/** An account's provider as its user sees it. */
export interface AiProviderConfig extends Provider {
  hasKey: boolean;
  /** Whether a key lasts longer than the process. */
  keyPersistence: 'encrypted' | 'session';
  connectionStatus: 'connected' | 'error' | 'untested';
  /** Seconds until the provider may be asked again. */
  retryAfter: number;
}

/** What a user submits about his provider. */
export interface AiProviderInput extends Partial<Provider> {
  endpoint: string;
  apiKey?: string;
  clearKey?: boolean;
}

export interface AiErrorAnswer {
  error: string;
  code?: string;
  action?: AiAction;
  retryAfter?: number;
}

/** The public providers. */
export const GROQ = 'https://api.groq.com/openai/v1';
export const OPENAI = 'https://api.openai.com/v1';
