import { recordOf } from '../../utils/looseValues.ts';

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

/** What it answers, as far as anybody may rely on it. */
export interface AiAnswer {
  content: unknown;
  finishReason: unknown;
}

export function answerIn(completion: unknown): AiAnswer {
  const { choices } = recordOf(completion);
  const choice = recordOf(Array.isArray(choices) ? choices[0] : undefined);
  return { content: recordOf(choice.message).content, finishReason: choice.finish_reason };
}
