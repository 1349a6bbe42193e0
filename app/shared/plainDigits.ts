/** What somebody typed as a number or a time, with the digits of Arabic and Persian keyboards and the wide ones of Asian ones in ours. */
export const plainDigits = (typed: string): string =>
  typed
    .normalize('NFKC')
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace('٫', '.');

const GROUPED = /^-?[1-9]\d{0,2}(,\d{3})+(\.\d+)?$/;

/** The number that somebody typed or a source told, with a comma or a point: "47,3", "1 234" or "1,234". NaN for no number. */
export function numberIn(typed: string): number {
  const text = plainDigits(typed).replace(/\s/g, '').replace('−', '-');
  const number = Number(GROUPED.test(text) ? text.replaceAll(',', '') : text.replace(',', '.'));
  return text && Number.isFinite(number) ? number : Number.NaN;
}
