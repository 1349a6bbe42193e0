import type { Template } from './templates.ts';

export interface Bucket {
  name: string;
  templates: Template[];
}

/** Templates by bucket, in the order of the names; those without one come last, and hidden buckets not at all. */
export function bucketsOf(templates: Iterable<Template>, order: readonly string[]): Bucket[] {
  const buckets = new Map<string, Template[]>();
  for (const template of templates) {
    if (template.bucket && !template.bucket.bucket_visible) continue;
    const name = template.bucket?.bucket_name ?? (template.isUserTemplate ? 'Own' : 'Other');
    buckets.set(name, [...(buckets.get(name) ?? []), template]);
  }
  const place = ({ name }: Bucket) => (order.includes(name) ? order.indexOf(name) : order.length);
  return [...buckets].map(([name, list]) => ({ name, templates: list })).toSorted((a, b) => place(a) - place(b));
}

/** Templates whose name, file or bucket holds every word that was typed; first the one of that name, then names that begin so. */
export function find(templates: Iterable<Template>, text: string): Template[] {
  const typed = text.trim().toLowerCase();
  const words = typed.split(/\s+/);
  const found = [...templates].filter(({ name, filename, bucket }) => {
    const about = `${name} ${filename} ${bucket?.bucket_name ?? ''}`.toLowerCase();
    return words.every((word) => about.includes(word));
  });
  const likeness = ({ name }: Template) =>
    name.toLowerCase() === typed ? 2 : Number(name.toLowerCase().startsWith(typed));
  return found.toSorted((a, b) => likeness(b) - likeness(a));
}

/** What a show reaches for most; it leads until the operator puts the templates into an order of their own. */
const EVERYDAY = [
  'RU3/RU3.html',
  'Headline/Headline.html',
  'Ticker/Ticker.html',
  'Clock/clock.html',
  'Bug/bug.html',
  'Start/Start.html',
];

export function everydayFirst(templates: readonly Template[]): Template[] {
  const place = ({ filename }: Template) =>
    EVERYDAY.includes(filename) ? EVERYDAY.indexOf(filename) : EVERYDAY.length;
  return templates.toSorted((a, b) => place(a) - place(b));
}

/** File names after one template was put in front of another. */
export function orderAfterDrop(templates: Iterable<Template>, moved: string, target: string): string[] {
  const rest = [...templates].map(({ filename }) => filename).filter((filename) => filename !== moved);
  return rest.toSpliced(rest.indexOf(target), 0, moved);
}
