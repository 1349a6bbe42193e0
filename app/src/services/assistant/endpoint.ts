import { config } from '../../config/index.ts';
import { refusal } from '../../utils/errors.ts';

const { groqOrigin, openAiOrigin } = config.assistant;

const GROQ_MODEL = 'openai/gpt-oss-20b';
const OPENAI_MODEL = 'gpt-4.1-mini';
/** Looks at pictures. */
export const GROQ_VISION_MODEL = 'qwen/qwen3.8-27b';
export const GROQ_ENDPOINT = `${groqOrigin}/openai/v1`;

const CHAT = '/chat/completions';
const LOCAL_NAMES = ['localhost', '127.0.0.1', '[::1]'];

/** Where a provider answers chats; fails for an address that a key must not be sent to. */
export function endpoint(value: unknown): string {
  if (typeof value !== 'string' || value.length > 2000) throw refusal('Invalid provider endpoint.');
  const url = new URL(value);
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && LOCAL_NAMES.includes(url.hostname));
  if (!isSafe || url.username || url.password || /[?#]/.test(url.href)) {
    throw refusal('Use HTTPS, or HTTP for a local provider on localhost.');
  }
  const address = url.href.replace(/\/$/, '');
  return address.endsWith(CHAT) ? address : `${address}${CHAT}`;
}

export const modelListOf = (value: unknown) => `${endpoint(value).slice(0, -CHAT.length)}/models`;

export const isGroq = (url: string) => new URL(url).origin === groqOrigin;
const isOpenAi = (url: string) => new URL(url).origin === openAiOrigin;

/** What a provider that needs a key is called; empty for every other one. */
export function cloudName(url: string): string {
  if (isGroq(url)) return 'Groq';
  return isOpenAi(url) ? 'OpenAI' : '';
}

export function defaultModel(url: string): string {
  if (isGroq(url)) return GROQ_MODEL;
  return isOpenAi(url) ? OPENAI_MODEL : '';
}

/** These think before they answer, and keep to a JSON Schema. */
export const isReasoning = (url: string, model: string) =>
  isGroq(url) && [GROQ_MODEL, 'openai/gpt-oss-120b'].includes(model);
