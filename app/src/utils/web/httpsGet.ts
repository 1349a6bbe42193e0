import type { Agent } from 'undici';

export interface OutsideAnswer {
  statusCode: number;
  headers: Record<string, string | string[] | undefined>;
  body: Buffer;
}

export class TooLargeError extends Error {}

const IDLE_MS = 10_000;
const MAX_BYTES = 50 * 1024 * 1024;
let outside: Agent | undefined;

/** One GET of an outside address. Redirects are answers like any other, and a download ends where it gets too large. */
export async function httpsGet(address: string, headers: Record<string, string> = {}): Promise<OutsideAnswer> {
  const { Agent, request } = await import('undici');
  outside ??= new Agent({ connect: { timeout: 5000 }, headersTimeout: IDLE_MS, bodyTimeout: IDLE_MS });
  const answer = await request(address, { headers, dispatcher: outside });
  // The stream reports its own end as an error; whoever reads it hears of it there.
  answer.body.on('error', () => {});
  try {
    if (Number(answer.headers['content-length']) > MAX_BYTES) throw new TooLargeError('The answer is too large');
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of answer.body) {
      size += chunk.length;
      if (size > MAX_BYTES) throw new TooLargeError('The answer is too large');
      chunks.push(chunk);
    }
    return { statusCode: answer.statusCode, headers: answer.headers, body: Buffer.concat(chunks) };
  } finally {
    answer.body.destroy();
  }
}
