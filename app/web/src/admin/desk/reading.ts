/** An answer's record. Former servers wrote some of its names in another way. */
export type Loose = Record<string, unknown>;

/** The first of these names that holds something: not empty, zero or false. */
export const firstOf = (record: Loose, ...names: string[]) => names.map((name) => record[name]).find(Boolean);

/** The first of these names that is there at all, whatever it holds. */
export const firstPresent = (record: Loose, ...names: string[]) =>
  names.map((name) => record[name]).find((value) => value !== undefined && value !== null);

export const textOf = (record: Loose, ...names: string[]) => String(firstOf(record, ...names) ?? '');

/** The answer's list, which may be the answer itself. */
export function unwrapArray(answer: unknown, keys: string[]): Loose[] {
  if (Array.isArray(answer)) return answer;
  return (keys.map((key) => (answer as Loose)[key]).find(Array.isArray) as Loose[] | undefined) ?? [];
}
