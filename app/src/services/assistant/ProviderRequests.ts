import { ANSWER_MS, type Provider } from '../../../shared/assistant.ts';
import { recordOf } from '../../utils/looseValues.ts';
import { fetchDirectly } from '../../utils/web/fetchDirectly.ts';
import { type AiAnswer, type AiChatRequest, answerIn } from './chat.ts';
import { within } from './deadline.ts';
import { cloudName, endpoint, modelListOf } from './endpoint.ts';
import { checkKey, type ProviderSettings, readLooseInput, textModelsOf } from './ProviderSettings.ts';
import { problem, providerProblem } from './problems.ts';
import { readJson } from './readJson.ts';

const LIST_MS = 10_000;
const MOST_LISTED = 500;

interface Surroundings {
  fetch: typeof fetch;
  now: () => number;
}

/** All that goes to providers, and how each account stands with its own. */
export class ProviderRequests {
  /** How the last request of an account went. */
  readonly connections = new Map<number, 'connected' | 'error'>();
  /** Until when an account's requests wait, in epoch milliseconds. */
  readonly cooldowns = new Map<number, number>();

  constructor(
    private readonly settings: ProviderSettings,
    private readonly around: Surroundings,
  ) {}

  secondsToWait(userId: number): number {
    return Math.max(0, Math.ceil(((this.cooldowns.get(userId) ?? 0) - this.around.now()) / 1000));
  }

  /** One chat with the provider. */
  async request(userId: number, provider: Provider, payload: AiChatRequest, signal?: AbortSignal): Promise<AiAnswer> {
    this.checkCooldown(userId);
    const key = this.settings.key(userId, provider.endpoint);
    const cloud = cloudName(provider.endpoint);
    if (cloud && !key) {
      throw problem(`Paste your ${cloud} API key and click Connect and test.`, 'missing_key', 'key');
    }
    return within(ANSWER_MS, signal, async (end) => {
      const response = await this.send(endpoint(provider.endpoint), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...authorization(key) },
        body: JSON.stringify(payload),
        signal: end,
      });
      if (response.ok) return answerIn(await readJson(response));
      const failure = await providerProblem(response, this.around.now());
      this.connections.set(userId, 'error');
      if (failure.retryAfter) this.cooldowns.set(userId, this.around.now() + failure.retryAfter * 1000);
      throw failure;
    });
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
      const response = await this.send(url, { headers: authorization(key), signal });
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

  private send(address: string, init: RequestInit): Promise<Response> {
    return fetchDirectly(address, init, this.around.fetch);
  }

  private checkCooldown(userId: number): void {
    const seconds = this.secondsToWait(userId);
    if (!seconds) return;
    throw problem(`Wait ${seconds} seconds before the next AI request.`, 'rate_limited', 'retry', seconds);
  }
}

const authorization = (key: string): Record<string, string> => (key ? { Authorization: `Bearer ${key}` } : {});
