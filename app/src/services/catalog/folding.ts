/**
 * The form in which texts are compared: in any case, and with accents written in one way. The order matters, as some
 * letters are one sign only when they are small; the Greek s has two small forms.
 */
export const fold = (text: string): string => text.toLowerCase().normalize('NFC').replaceAll('ς', 'σ');

const PLAIN = /^[\0-\x7f]*$/;

/** Sorts letters with accents beside those without. */
export function sortingForm(name: string): string {
  if (PLAIN.test(name)) return name.toLowerCase();
  const folded = fold(name);
  return `${folded.normalize('NFD').replace(/\p{M}/gu, '')}\0${folded}`;
}

export interface SearchWords {
  /** The whole search, as names are ranked by it. */
  text: string;
  /** Whether a file has every word in one of its lines, which are its name, its path and its tags. */
  fitFile(lines: string): boolean;
  /** Folders have no tags. */
  fitFolder(name: string): boolean;
}

/** `#live` is a whole tag, or stands in a name. In other words `_` stands for any sign and `%` for any number of them. */
export function searchWords(search: string): SearchWords {
  const text = fold(search.trim());
  const all = text.split(/\s+/).filter((word) => word && word !== '#');
  const words = all.filter((word) => !word.startsWith('#')).map(wordTest);
  const tags = all.filter((word) => word.startsWith('#')).map((word) => tagTest(word.slice(1)));
  const both = [...words, ...tags];
  const fit = (tests: Test[], given: string) => {
    const lines = fold(given);
    return tests.every((test) => test(lines));
  };
  return { text, fitFile: (lines) => fit(both, lines), fitFolder: (name) => fit(words, name) };
}

type Test = (lines: string) => boolean;

/** A name may have such a word as well: "Lap #3". */
function tagTest(tag: string): Test {
  const written = JSON.stringify(tag);
  return (lines) => lines.includes(written, lines.lastIndexOf('\n')) || lines.includes(`#${tag}`);
}

function wordTest(word: string): Test {
  if (!/[%_]/.test(word)) return (lines) => lines.includes(word);
  const parts = word.split('%').filter(Boolean).map(patternOf);
  return (lines) => lines.split('\n').some((line) => comeInOrder(parts, line));
}

const patternOf = (part: string) => new RegExp(part.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll('_', '.'), 'gu');

/** One after the other, each at its first place: a single pattern could take hours for a long name. */
function comeInOrder(parts: RegExp[], line: string): boolean {
  let end = 0;
  return parts.every((part) => {
    part.lastIndex = end;
    const isThere = part.test(line);
    end = part.lastIndex;
    return isThere;
  });
}
