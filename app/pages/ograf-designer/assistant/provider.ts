import type { AiAction, AiErrorAnswer, AiProviderConfig, AiProviderInput } from '../../../shared/assistant.ts';
import { GROQ, OPENAI } from '../../../shared/assistant.ts';
import { ApiError, get, post, request, wordsOf } from '../../shared/api.ts';
import { slowly } from '../../shared/slowly.ts';
import { createStore } from '../../shared/store.ts';

interface ProviderState {
  config: AiProviderConfig | null;
  /** Why there is no assistant here. */
  absence: string;
  /** Whether its settings are shown in place of the talk. */
  isOpen: boolean;
  isTesting: boolean;
  /** What a test has shown. */
  success: string;
  problem: Problem | null;
  /** When it may be asked again, in epoch milliseconds. */
  waitsUntil: number;
  /** What the provider offers. */
  models: readonly string[];
}

export interface Problem {
  words: string;
  /** What helps; absent where only the words do. */
  action?: AiAction | undefined;
  /** Seconds to wait. */
  retryAfter: number;
}

const TEST_MS = 120_000;
const ELSEWHERE =
  'The assistant is only there on the computer that runs Torva Graphics: it uses a key that stays on it. Open the designer there.';

export const provider = createStore<ProviderState>({
  config: null,
  absence: '',
  isOpen: false,
  isTesting: false,
  success: '',
  problem: null,
  waitsUntil: 0,
  models: [],
});

export const waitFor = (seconds: number) => provider.set({ waitsUntil: seconds && Date.now() + seconds * 1000 });

function know(config: AiProviderConfig): void {
  provider.set({ config });
  waitFor(config.retryAfter);
}

export function problemOf(error: unknown): Problem {
  const { action, retryAfter = 0 } = (error instanceof ApiError && (error.answer as AiErrorAnswer | null)) || {};
  return { words: wordsOf(error), action, retryAfter };
}

/** Asks who answers. Somebody who never chose is asked first. */
export async function readProvider(): Promise<void> {
  try {
    const config = await get<AiProviderConfig>('/api/ograf-ai/provider');
    const isMissing = !config.hasKey && [GROQ, OPENAI].includes(config.endpoint);
    know(config);
    provider.set({ absence: '', isOpen: isMissing || provider.get().isOpen });
  } catch (error) {
    const isElsewhere = error instanceof ApiError && error.status === 403;
    provider.set({ absence: isElsewhere ? ELSEWHERE : wordsOf(error) });
  }
}

export const openProvider = (problem: Problem | null = null) => provider.set({ isOpen: true, problem });
export const closeProvider = () => provider.set({ isOpen: false, problem: null });

type Connected = AiProviderConfig & { message: string };

/** Saves the settings and tries them. */
export async function connect(input: AiProviderInput): Promise<void> {
  provider.set({ isTesting: true, problem: null });
  try {
    const test = () => request<Connected>('/api/ograf-ai/connect', { body: input, timeout: TEST_MS });
    const { message, ...config } = await slowly(test);
    know(config);
    provider.set({ isOpen: false, success: message });
  } catch (error) {
    provider.set({ problem: problemOf(error) });
    await readProvider();
  }
  provider.set({ isTesting: false });
}

export async function forgetKey({ endpoint, model, jsonMode }: AiProviderConfig): Promise<void> {
  try {
    const config = await post<AiProviderConfig>('/api/ograf-ai/provider', {
      endpoint,
      model,
      jsonMode,
      clearKey: true,
    });
    know(config);
    provider.set({ problem: null });
  } catch (error) {
    provider.set({ problem: problemOf(error) });
  }
}

/** Fills the list of models, as far as the provider tells; one can type as well. */
export async function listModels(input: AiProviderInput): Promise<void> {
  const answer = await post<{ models: string[] }>('/api/ograf-ai/models', input).catch(() => null);
  provider.set({ models: answer?.models ?? [] });
}
