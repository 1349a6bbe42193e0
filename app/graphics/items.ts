/** The items of a field: one a line, or separated by "|". */
export function itemsOf(text: string): string[] {
  return text
    .split(/[\n|]/)
    .map((item) => item.trim())
    .filter(Boolean);
}
