import { ApiError } from '../../../../pages/shared/api.ts';

export const API = '/api/admin/mail';

interface Options {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  body?: object;
  /** It sends mail. Whatever repeats it when its connection breaks, the server does it once for each key. */
  mailKey?: string;
}

/** One request of the mail desk. It waits as long as the server works: a delivery takes minutes. */
export async function request<Answer = unknown>(
  path: string,
  { method = 'GET', body, mailKey }: Options = {},
): Promise<Answer> {
  const response = await fetch(path, {
    method,
    headers: {
      Accept: 'application/json',
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...(mailKey && { 'Idempotency-Key': mailKey }),
    },
    body: JSON.stringify(body),
  });
  const answer = await read(response);
  if (response.ok) return (answer ?? {}) as Answer;
  const words = answer?.error || answer?.message || `Request failed (${response.status})`;
  throw new ApiError(String(words), response.status, answer);
}

/** The server's own words; whoever stands in between has others, or none. */
export const isRefusal = (error: unknown) =>
  error instanceof ApiError && Boolean((error.answer as { error?: unknown } | null)?.error);

/** A proxy in between answers in words of its own. */
async function read(response: Response): Promise<{ error?: unknown; message?: unknown } | null> {
  const isJson = response.headers.get('Content-Type')?.includes('application/json');
  if (isJson) return response.json().catch(() => null);
  return response.status === 204 ? null : { message: await response.text().catch(() => '') };
}
