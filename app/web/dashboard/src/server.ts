import { ApiError, request } from '../../../pages/shared/api.ts';

interface Reply<Answer> {
  isDone: boolean;
  /** A refusal lacks what was asked for, and may tell why. */
  answer: Partial<Answer> & { error?: string; message?: string };
}

/** Asks the server. Only one that is away, or makes no sense, is a failure: what it refuses it has answered. */
export async function ask<Answer>(path: string, options?: Parameters<typeof request>[1]): Promise<Reply<Answer>> {
  try {
    const answer = await request<Answer | null>(path, options);
    if (answer) return { isDone: true, answer };
  } catch (error) {
    if (error instanceof ApiError && error.answer) return { isDone: false, answer: error.answer };
    throw error;
  }
  throw new Error('The server did not answer in its own words');
}

export const answerOf = async <Answer>(path: string) => (await ask<Answer>(path)).answer;
