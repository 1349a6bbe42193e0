import { refusal } from '../../utils/errors.ts';
import { parseForeignJson } from '../../utils/looseValues.ts';

const MOST_BYTES = 1_048_576;

/** The JSON of a provider's answer, which is given up as soon as it gets too long. */
export async function readJson(response: Response, limit = MOST_BYTES): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of response.body ?? []) {
    bytes += chunk.length;
    if (bytes > limit) throw refusal('AI response is too large.');
    chunks.push(chunk);
  }
  return parseForeignJson(Buffer.concat(chunks).toString());
}
