import type { AiProviderConfig } from '../../../shared/assistant.ts';
import { isDesktopRuntime } from '../../config/runtime.ts';
import type { Connection } from '../../database/connection.ts';
import type { KeyStore } from '../../platform/DesktopPlatform.ts';
import { refusal } from '../../utils/errors.ts';
import { safeFetch } from '../../utils/web/fetchDirectly.ts';
import { delay } from './deadline.ts';
import { defaultModel, endpoint, isReasoning } from './endpoint.ts';
import { generateBatch } from './generateBatch.ts';
import { ProviderRequests } from './ProviderRequests.ts';
import { ProviderSettings, readLooseInput } from './ProviderSettings.ts';
import { planChat } from './planChat.ts';
import { problem } from './problems.ts';

interface Surroundings {
  keyStore?: () => KeyStore | null;
  fetch?: typeof fetch;
  now?: () => number;
  delay?: typeof delay;
  /** Between an answer that couldn't be used and the next try. */
  repairSpacingMs?: number;
}

/** A desktop may have a provider of its own; on the hosted service an address leads out of its machine, or nowhere. */
const fetchProvider: typeof fetch = async (...request) => {
  if (isDesktopRuntime()) return safeFetch(...request);
  const { publicFetch } = await import('../dataSources/publicFetch.ts');
  return publicFetch(...request);
};

/** The designer's assistant: it asks the provider that its user has chosen, and never changes a document itself. */
export class OgrafAiService {
  private readonly settings: ProviderSettings;
  private readonly requests: ProviderRequests;
  private readonly busy = new Set<number>();
  private readonly delay: typeof delay;
  private readonly repairSpacingMs: number;

  constructor(db: Connection, around: Surroundings = {}) {
    this.settings = new ProviderSettings(db, around.keyStore ?? (() => null));
    this.requests = new ProviderRequests(this.settings, {
      fetch: around.fetch ?? fetchProvider,
      now: around.now ?? Date.now,
    });
    this.delay = around.delay ?? delay;
    this.repairSpacingMs = around.repairSpacingMs ?? 2000;
  }

  config(userId: number): AiProviderConfig {
    const provider = this.settings.provider(userId);
    const hasKey = this.settings.key(userId, provider.endpoint) !== '';
    const lasts = this.settings.canPersist() && (!hasKey || this.settings.isKeySealed(userId));
    return {
      ...provider,
      hasKey,
      keyPersistence: lasts ? 'encrypted' : 'session',
      connectionStatus: this.requests.connections.get(userId) ?? 'untested',
      retryAfter: this.requests.secondsToWait(userId),
    };
  }

  configure(userId: number, value: unknown, withinConnection = false): AiProviderConfig {
    if (!withinConnection) this.checkFree(userId);
    const isOther = this.settings.save(userId, value);
    this.requests.connections.delete(userId);
    if (isOther) this.requests.cooldowns.delete(userId);
    return this.config(userId);
  }

  models(userId: number, value: unknown): Promise<{ models: string[] }> {
    return this.requests.models(userId, value);
  }

  /** Saves the settings, and proves by a real answer that key, credit and model work. */
  connect(userId: number, value: unknown, signal?: AbortSignal): Promise<AiProviderConfig & { message: string }> {
    return this.alone(userId, async () => {
      const input = { ...readLooseInput(value) };
      input.model ||= defaultModel(endpoint(input.endpoint)) || (await this.requests.models(userId, input)).models[0];
      const config = this.configure(userId, input, true);
      const thinks = isReasoning(config.endpoint, config.model);
      const { content } = await this.requests.request(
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
      if (typeof content !== 'string' || !content.trim()) {
        const message = 'The AI provider returned no text. Choose a text model under Advanced.';
        throw problem(message, 'model_unavailable', 'model');
      }
      this.requests.connections.set(userId, 'connected');
      return { ...this.config(userId), message: 'AI is connected. Describe your graphic and click Send.' };
    });
  }

  /** What is to be done to a document, from words and pictures; a question when that can't be told. */
  async generate(userId: number, input: unknown, signal?: AbortSignal) {
    this.checkFree(userId);
    const config = this.config(userId);
    const plan = planChat(input, config);
    const { delay: pause, repairSpacingMs } = this;
    return this.alone(userId, () =>
      generateBatch(plan, {
        ask: (payload) => this.requests.request(userId, config, payload, signal),
        pause: (ms = repairSpacingMs) => (ms ? pause(ms, signal) : Promise.resolve()),
        endCooldown: () => this.requests.cooldowns.delete(userId),
        succeed: () => this.requests.connections.set(userId, 'connected'),
        signal,
      }),
    );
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
