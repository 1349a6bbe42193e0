import type { ApiResponse } from './types.ts';

export const postJson = (path: string, body: object): Promise<Response> =>
  fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });

/** An answer's JSON. What a proxy says in the server's place reads as an empty answer. */
export async function readApiResponse<Payload>(
  response: Response,
): Promise<{ data: Partial<ApiResponse<Payload>>; rawText: string }> {
  const rawText = await response.text();
  const isJson = response.headers.get('Content-Type')?.includes('application/json') || /^\s*[{[]/.test(rawText);
  if (!isJson) return { data: {}, rawText };
  try {
    return { data: JSON.parse(rawText), rawText };
  } catch {
    return { data: {}, rawText };
  }
}
