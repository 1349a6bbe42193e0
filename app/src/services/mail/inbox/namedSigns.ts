/** The names that HTML has for the letters of Western Europe, from the 160th on. */
const LETTERS =
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro ' +
  'para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil ' +
  'Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave ' +
  'Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml ' +
  'igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute ' +
  'thorn yuml';
const PUNCTUATION = {
  ...{ ndash: '–', mdash: '—', hellip: '…', bull: '•', euro: '€', trade: '™' },
  ...{ lsquo: '‘', rsquo: '’', sbquo: '‚', ldquo: '“', rdquo: '”', bdquo: '„' },
};
const SIGNS = new Map([
  ...LETTERS.split(' ').map((name, index): [string, string] => [name, String.fromCodePoint(160 + index)]),
  ...Object.entries(PUNCTUATION),
]);
const LAST_SIGN = 0x10ffff;

/** Puts the signs in their places that HTML mails only name: "&uuml;", "&#8217;" or "&#x2019;". */
export const readNamedSigns = (text: string): string =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,8}));/gi, (whole, decimal, hexadecimal, name) => {
    if (name) return SIGNS.get(name) ?? whole;
    const number = decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16);
    return number > 0 && number <= LAST_SIGN ? String.fromCodePoint(number) : whole;
  });
