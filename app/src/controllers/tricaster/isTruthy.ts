import { asText } from '../../utils/looseValues.ts';

/** A switch in an address or a body: true, 1, or the same as text. */
export const isTruthy = (value: unknown): boolean => /^(true|1)$/i.test(asText(value).trim());
