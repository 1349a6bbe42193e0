import type { AiProviderConfig, Provider } from '../../../shared/assistant.ts';
import type { Connection } from '../../database/connection.ts';
import type { KeyStore } from '../../platform/DesktopPlatform.ts';
import { refusal } from '../../utils/errors.ts';
import { recordOf } from '../../utils/looseValues.ts';
import { delay, within } from './deadline.ts';
import { cloudName, defaultModel, endpoint, isReasoning, modelListOf } from './endpoint.ts';
import { generateBatch } from './generateBatch.ts';
import { checkKey, ProviderSettings, readLooseInput, textModelsOf } from './ProviderSettings.ts';
import { planChat } from './planChat.ts';
import { problem, providerProblem } from './problems.ts';
import { readJson } from './readJson.ts';

/** What a provider is asked. */
export interface AiChatRequest {
  model: string;
  messages: readonly AiMessage[];
  max_completion_tokens?: number;
  reasoning_effort?: 'low';
  response_format?: object;
}

export interface AiMessage {
  role: 'system' | 'user' | 'assistant';
  content: string | object[];
}

interface Surroundings {
  keyStore?: () => KeyStore | null;
  fetch?: typeof fetch;
  now?: () => number;
  delay?: typeof delay;
  /** Between an answer that couldn't be used and the next try. */
  repairSpacingMs?: number;
}

const ANSWER_MS = 90_000;
const LIST_MS = 10_000;
const MOST_LISTED = 500;

/** The designer's assistant: it asks the provider that its user has chosen, and never changes a document itself. */
export class OgrafAiService {
  private readonly settings: ProviderSettings;
  private readonly around: Required<Omit<Surroundings, 'keyStore'>>;
  private readonly busy = new Set<number>();
  private readonly connections = new Map<number, 'connected' | 'error'>();
  /** Until when an account's requests wait, in epoch milliseconds. */
  private readonly cooldowns = new Map<number, number>();

  constructor(db: Connection, { keyStore = () => null, ...around }: Surroundings = {}) {
    this.settings = new ProviderSettings(db, keyStore);
    this.around = { fetch, now: Date.now, delay, repairSpacingMs: 2000, ...around };
  }

  config(userId: number): AiProviderConfig {
    const provider = this.settings.provider(userId);
    const hasKey = this.settings.key(userId, provider.endpoint) !== '';
    const lasts = this.settings.canPersist() && (!hasKey || this.settings.isKeySealed(userId));
    return {
      ...provider,
      hasKey,
      keyPersistence: lasts ? 'encrypted' : 'session',
      connectionStatus: this.connections.get(userId) ?? 'untested',
      retryAfter: this.secondsToWait(userId),
    };
  }

  configure(userId: number, value: unknown, withinConnection = false): AiProviderConfig {
    if (!withinConnection) this.checkFree(userId);
    const isOther = this.settings.save(userId, value);
    this.connections.delete(userId);
    if (isOther) this.cooldowns.delete(userId);
    return this.config(userId);
  }

  /** The models of a provider that write text; nothing is saved. */
  async models(userId: number, value: unknown): Promise<{ models: string[] }> {
    const { endpoint: address, apiKey } = readLooseInput(value);
    checkKey(apiKey);
    const url = modelListOf(address);
    const current = this.settings.provider(userId).endpoint;
    const isCurrent = new URL(url).origin === new URL(current).origin;
    const key = apiKey || (isCurrent ? this.settings.key(userId, current) : '');
    const cloud = cloudName(url);
    if (cloud && !key) throw problem(`Paste your ${cloud} API key first.`, 'missing_key', 'key');
    const answer = await within(LIST_MS, undefined, async (signal) => {
      const response = await this.around.fetch(url, { headers: authorization(key), redirect: 'error', signal });
      if (!response.ok) throw await providerProblem(response, this.around.now());
      return readJson(response);
    });
    const { data } = recordOf(answer);
    const listed = Array.isArray(data) ? data.slice(0, MOST_LISTED) : [];
    const models = textModelsOf(listed.map((model) => recordOf(model).id));
    if (models.length) return { models };
    const advice = 'Load a model in your local AI server or enter a model identifier under Advanced.';
    throw problem(`No text models found. ${advice}`, 'model_unavailable', 'model');
  }

  /** Saves the settings, and proves by a real answer that key, credit and model work. */
  connect(userId: number, value: unknown, signal?: AbortSignal): Promise<AiProviderConfig & { message: string }> {
    return this.alone(userId, async () => {
      const input = { ...readLooseInput(value) };
      input.model ||= defaultModel(endpoint(input.endpoint)) || (await this.models(userId, input)).models[0];
      const config = this.configure(userId, input, true);
      const thinks = isReasoning(config.endpoint, config.model);
      const answer = await this.request(
        userId,
        config,
        {
          model: config.model,
          messages: [{ role: 'user', content: 'Reply with OK only.' }],
          max_completion_tokens: thinks ? 512 : 16,
          ...(thinks && { reasoning_effort: 'low' }),
        },
        signal,
      );
      const { content } = choiceOf(answer);
      if (typeof content !== 'string' || !content.trim()) {
        const message = 'The AI provider returned no text. Choose a text model under Advanced.';
        throw problem(message, 'model_unavailable', 'model');
      }
      this.connections.set(userId, 'connected');
      return { ...this.config(userId), message: 'AI is connected. Describe your graphic and click Send.' };
    });
  }

  /** What is to be done to a document, from words and pictures; a question when that can't be told. */
  async generate(userId: number, input: unknown, signal?: AbortSignal) {
    this.checkFree(userId);
    const config = this.config(userId);
    const plan = planChat(input, config);
    const { delay: pause, repairSpacingMs } = this.around;
    return this.alone(userId, () =>
      generateBatch(plan, {
        ask: async (payload) => choiceOf(await this.request(userId, config, payload, signal)),
        pause: (ms = repairSpacingMs) => (ms ? pause(ms, signal) : Promise.resolve()),
        endCooldown: () => this.cooldowns.delete(userId),
        succeed: () => this.connections.set(userId, 'connected'),
        signal,
      }),
    );
  }

  /** One chat with the provider. */
  async request(userId: number, provider: Provider, payload: AiChatRequest, signal?: AbortSignal): Promise<unknown> {
    this.checkCooldown(userId);
    const key = this.settings.key(userId, provider.endpoint);
    const cloud = cloudName(provider.endpoint);
    if (cloud && !key) {
      throw problem(`Paste your ${cloud} API key and click Connect and test.`, 'missing_key', 'key');
    }
    return within(ANSWER_MS, signal, async (end) => {
      const response = await this.around.fetch(endpoint(provider.endpoint), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...authorization(key) },
        body: JSON.stringify(payload),
        redirect: 'error',
        signal: end,
      });
      if (response.ok) return readJson(response);
      const failure = await providerProblem(response, this.around.now());
      this.connections.set(userId, 'error');
      if (failure.retryAfter) this.cooldowns.set(userId, this.around.now() + failure.retryAfter * 1000);
      throw failure;
    });
  }

  private checkCooldown(userId: number): void {
    const seconds = this.secondsToWait(userId);
    if (!seconds) return;
    throw problem(`Wait ${seconds} seconds before the next AI request.`, 'rate_limited', 'retry', seconds);
  }

  private secondsToWait(userId: number): number {
    return Math.max(0, Math.ceil(((this.cooldowns.get(userId) ?? 0) - this.around.now()) / 1000));
  }

  private checkFree(userId: number): void {
    if (this.busy.has(userId)) throw refusal('A generation is already running.');
  }

  private async alone<Result>(userId: number, run: () => Promise<Result>): Promise<Result> {
    this.checkFree(userId);
    this.busy.add(userId);
    try {
      return await run();
    } finally {
      this.busy.delete(userId);
    }
  }
}

const authorization = (key: string): Record<string, string> => (key ? { Authorization: `Bearer ${key}` } : {});

/** The first answer of a completion. */
function choiceOf(completion: unknown): { content: unknown; finishReason: unknown } {
  const { choices } = recordOf(completion);
  const choice = recordOf(Array.isArray(choices) ? choices[0] : undefined);
  return { content: recordOf(choice.message).content, finishReason: choice.finish_reason };
}
