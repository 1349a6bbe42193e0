/** What somebody typed as a number or a time, with the digits of Arabic and Persian keyboards and the wide ones of Asian ones in ours. */
export const plainDigits = (typed: string): string =>
  typed
    .normalize('NFKC')
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace('٫', '.');
