import { recordOf } from '../looseValues.ts';

/** How a text arrives and leaves: piece by piece instead of as a whole. */
export interface TextAnimation {
  by: 'word' | 'letter';
}

/** The setting of a text layer; null where its text comes as a whole. */
export function normalize(value: unknown): TextAnimation | null {
  const { by } = recordOf(value);
  return by === 'word' || by === 'letter' ? { by } : null;
}
