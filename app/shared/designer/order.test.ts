/*
 * Puts five layers in one document, with a plate, its text and a group of two, and moves them one
 * step at a time. The steps share that document, so each expected order, written from back to
 * front, starts from the one before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withAdded, withGroup } from './arrange.ts';
import { emptyDocument, newLayer } from './newLayer.ts';
import { withStep } from './order.ts';
import { withPlate } from './plateChoice.ts';

test('a layer steps past a plate with its text and past a whole group, and stays at either end', () => {
  const types = { back: 'rect', plate: 'rect', text: 'text', one: 'rect', two: 'rect' } as const;
  let document = emptyDocument();
  for (const [id, type] of Object.entries(types)) document = withAdded(document, newLayer(document, type, {}, { id }));
  // From here on the plate goes wherever its text goes, and "one" and "two" are passed as one
  // place.
  document = withGroup(withPlate(document, document.layers[2]!, document.layers[1]!), ['one', 'two'], 'Pair');
  const order = () => document.layers.map(({ id }) => id).join(' ');
  const steps = [
    ['back', 1, 'plate text back one two'],
    ['back', 1, 'plate text one two back'],
    ['back', 1, 'plate text one two back'],
    ['text', 1, 'one two plate text back'],
    ['back', -1, 'one two back plate text'],
    ['two', -1, 'two one back plate text'],
    ['two', -1, 'two one back plate text'],
  ] as const;
  // A third step forward for "back" finds nothing left to pass and leaves the order as it is.
  for (const [id, direction, expected] of steps) {
    document = withStep(document, [id], direction);
    assert.equal(order(), expected);
  }
});
