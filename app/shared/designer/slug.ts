const MARKS = /[\u0300-\u036f]/g;
/** Windows keeps these names for devices. */
const OF_DEVICES = /^(con|prn|aux|nul|(com|lpt)\d)$/;

/** The folder's name of a graphic: "Café Zürich 2024" lies in `cafe-zurich-2024`. */
export function slugify(text: string): string {
  const plain = withoutMarks(text).replace(/[^a-z0-9]+/g, '-');
  return plain.replace(/^-|-$/g, '').slice(0, 64);
}

/** A slug for any name: where letters of other alphabets would be lost, a mark of its own tells names apart. */
export function slugOf(name: string): string {
  const slug = slugify(name);
  const needsMark = OF_DEVICES.test(slug) || /[^\P{L}a-z]/u.test(withoutMarks(name));
  return needsMark ? [slug.slice(0, 48) || 'graphic', markOf(name.trim())].join('-') : slug;
}

const withoutMarks = (text: string) => text.normalize('NFKD').replace(MARKS, '').toLowerCase();

function markOf(name: string): string {
  let mark = 0;
  for (const letter of name) mark = (Math.imul(mark, 31) + letter.codePointAt(0)!) >>> 0;
  return mark.toString(36);
}
