const RIGHT_TO_LEFT = /[\p{sc=Arab}\p{sc=Hebr}]/gu;
const LETTER = /\p{L}/gu;

/** The way in which most of a text is read: a foreign name at its beginning doesn't turn it round. */
export function directionOf(text: string): 'ltr' | 'rtl' {
  const letters = text.match(LETTER)?.length ?? 0;
  const others = text.match(RIGHT_TO_LEFT)?.length ?? 0;
  return others * 2 > letters ? 'rtl' : 'ltr';
}
