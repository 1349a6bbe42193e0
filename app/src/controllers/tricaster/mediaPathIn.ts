import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';

/** The file that an address or a body names. */
export function mediaPathIn({ path, filename }: Record<string, unknown>): string {
  const named = asText(path || filename).trim();
  if (!named) throw refusal('Media path required');
  return named;
}
