import { ApiError, get } from '../../../pages/shared/api.ts';

/** The server's answer, also a refusal: what was asked for is missing in that. */
export async function answerOf<Answer>(path: string): Promise<Partial<Answer>> {
  try {
    return await get<Answer>(path);
  } catch (error) {
    if (error instanceof ApiError && error.answer) return error.answer;
    throw error;
  }
}
