/*
 * Works out where a moved selection lands by sorting the remaining layers into places, where a
 * place is one layer or a whole group. Counting the places behind the selection and adding the
 * direction gives the number that must lie behind it afterwards.
 */
import { withOrder } from './arrange.ts';
import type { DesignerDocument } from './document.ts';
import { textOn } from './plateChoice.ts';

/** Moves layers one place forward (1) or back (-1): past another layer with its plate, or past a whole group. */
export function withStep(document: DesignerDocument, ids: readonly string[], direction: 1 | -1): DesignerDocument {
  const { layers } = document;
  const positions = ids.map((id) => layers.findIndex((layer) => layer.id === id));
  const places = placesOf(document, ids);
  const isBehind = (place: readonly string[]) => {
    const at = layers.findIndex(({ id }) => id === place[0]);
    // Forward counts from the frontmost selected layer, back from the rearmost.
    return at < (direction > 0 ? Math.max(...positions) : Math.min(...positions));
  };
  const after = places.filter(isBehind).length + direction;
  if (after < 0 || after > places.length) return document;
  // With "plate text back one two", "back" has one place behind it, so after is 2 and the anchor
  // is "two"; at 0 there is no anchor and null is passed.
  return withOrder(document, ids, places[after - 1]?.at(-1) ?? null);
}

/** The others, from behind, as they are passed. */
function placesOf(document: DesignerDocument, ids: readonly string[]): string[][] {
  const others = document.layers.filter((layer) => !ids.includes(layer.id) && !textOn(document, layer));
  // A group with a selected member doesn't count as one, so "two" can step past "one".
  const groups = document.groups.filter((group) => !group.ids.some((id) => ids.includes(id)));
  const places = new Map<object, string[]>();
  for (const layer of others) {
    const key = groups.find((group) => group.ids.includes(layer.id)) ?? layer;
    places.set(key, [...(places.get(key) ?? []), layer.id]);
  }
  return [...places.values()];
}
