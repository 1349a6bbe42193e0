/*
 * Checks the two entrances of the short form: which fields survive `normalizeFields`, and that
 * slugs are readable, stable and different for different names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeFields } from './simpleGraphic.ts';
import { slugify, slugOf } from './slug.ts';

test('fields are kept while they have a name of their own that can be one', () => {
  const namesOf = (fields: unknown) => normalizeFields(fields).map(({ name }) => name);
  const many = Array.from({ length: 25 }, (_, i) => `line_${i}`);
  // Repeated, malformed, reserved and overlong names disappear, the 21st field is cut off, and a
  // form without any usable field gets the two standard ones.
  const cases: [unknown, string[]][] = [
    ['name, title, name, 9lives, placement', ['name', 'title']],
    [many, many.slice(0, 20)],
    [[null, { title: 'Headline' }, { name: ' role ' }, 'x'.repeat(65), '__proto__'], ['role']],
    [[], ['title', 'subtitle']],
    [undefined, ['title', 'subtitle']],
  ];
  for (const [fields, names] of cases) assert.deepEqual(namesOf(fields), names);
  // An empty title takes the name, and a number becomes text.
  assert.deepEqual(normalizeFields([{ name: 'age', title: '', default: 7 }]), [
    { name: 'age', title: 'age', default: '7' },
  ]);
});

test('every name has a folder of its own', () => {
  assert.equal(slugify('Café Zürich 2024'), 'cafe-zurich-2024');
  assert.equal(slugOf('Café Zürich 2024'), 'cafe-zurich-2024');
  assert.equal(slugOf('!!!'), '');
  const names = ['Гость 1', 'Хозяин 1', 'ضيف', '主持人', 'Guest', 'Guest Ж', 'Aux', 'AUX'];
  // `Aux` and `AUX` share a slug, but their marks come from the name with its capitals.
  const slugs = names.map(slugOf);
  assert.equal(new Set(slugs).size, names.length);
  // A slug made into a slug again must not change.
  for (const slug of slugs) assert.equal(slugify(slug), slug);
  assert.ok(!slugs.includes('aux'), 'Windows has no folder of that name');
});
