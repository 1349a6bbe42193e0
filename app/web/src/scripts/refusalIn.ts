import { ApiError } from '../../../pages/shared/api.ts';
import type { ApiResponse } from './types.ts';

/** Why the server refused, or `unsaid` when it gave no reason; nothing when no answer came that can be read. */
export function refusalIn(error: unknown, unsaid: string): string | undefined {
  const answer = error instanceof ApiError ? (error.answer as ApiResponse | null) : null;
  return answer ? answer.error || unsaid : undefined;
}
