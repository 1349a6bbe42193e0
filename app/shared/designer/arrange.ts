/*
 * Edits the layers and groups of a designer document without changing the one passed in. Layers
 * are listed from back to front, so the end of the list is the foremost. Groups and plates refer
 * to layers by id, which is why removing or copying layers must also mend those references. An
 * edit that can't be done, such as adding beyond the limit or grouping fewer than two layers,
 * gives back the same document.
 */
import { type DesignerDocument, type DesignerLayer, MOST_LAYERS } from './document.ts';
import { freeField, freeId } from './newLayer.ts';
import { withPlatesUnderTexts } from './sanitizeDocument.ts';

/** Documents are never changed: each step gives a new one, which shares what stayed the same. */
export type Edit = (document: DesignerDocument) => DesignerDocument;

export const withLayers = (document: DesignerDocument, layers: DesignerLayer[]): DesignerDocument => ({
  ...document,
  layers: withPlatesUnderTexts(layers),
});

/**
 * Order and groups stay as they are, and a layer that isn't named remains the same object. The
 * change should keep the id, since groups and plates would go on naming the old one.
 */
export function withChanged(
  document: DesignerDocument,
  ids: readonly string[],
  change: (layer: DesignerLayer) => DesignerLayer,
): DesignerDocument {
  return { ...document, layers: document.layers.map((layer) => (ids.includes(layer.id) ? change(layer) : layer)) };
}

/**
 * Adding asks for all its layers at once, so either all of them come in or none.
 */
export const hasRoom = ({ layers }: DesignerDocument, more = 1) => layers.length + more <= MOST_LAYERS;

/** In front of all others. */
export const withAdded = (document: DesignerDocument, ...layers: DesignerLayer[]): DesignerDocument =>
  hasRoom(document, layers.length) ? withLayers(document, [...document.layers, ...layers]) : document;

/** Texts keep their place when their plate goes. */
export function withoutLayers(document: DesignerDocument, ids: readonly string[]): DesignerDocument {
  const layers = document.layers.filter(({ id }) => !ids.includes(id)).map((layer) => withoutPlates(layer, ids));
  // Groups are mended as well, or they would keep ids that no layer has.
  return withGroups({ ...document, layers }, (members) => members.filter((id) => !ids.includes(id)));
}

function withoutPlates(layer: DesignerLayer, ids: readonly string[]): DesignerLayer {
  const plate = layer.dynamicBackground;
  if (!plate) return layer;
  const isGone = ids.includes(plate.targetLayerId);
  const flowAfterTargetId = ids.includes(plate.flowAfterTargetId) ? '' : plate.flowAfterTargetId;
  // An untouched layer is returned as the same object, so it is still shared with the former
  // document.
  if (!isGone && flowAfterTargetId === plate.flowAfterTargetId) return layer;
  // The plate is switched off only when its own rectangle goes. If just the layer that it flows
  // after goes, it stays enabled and loses that link.
  const left = isGone ? { enabled: false, targetLayerId: '' } : {};
  return { ...layer, dynamicBackground: { ...plate, ...left, flowAfterTargetId } };
}

function withGroups(document: DesignerDocument, membersOf: (ids: string[]) => string[]): DesignerDocument {
  const groups = document.groups.map((group) => ({ ...group, ids: membersOf(group.ids) }));
  // A group needs two members: one of a and b that loses b is dissolved.
  return { ...document, groups: groups.filter(({ ids }) => ids.length > 1) };
}

/** Copies of layers, which the document doesn't have yet; a text has its plate with it. */
export function copiesOf(document: DesignerDocument, ids: readonly string[]): DesignerLayer[] {
  const chosen = document.layers.filter(({ id }) => ids.includes(id));
  const plates = chosen.map(
    ({ dynamicBackground }) => (dynamicBackground?.enabled && dynamicBackground.targetLayerId) || '',
  );
  // One pass over the document keeps the order from back to front and takes a plate once, even if
  // it was chosen itself.
  const originals = document.layers.filter(({ id }) => ids.includes(id) || plates.includes(id));
  const names = new Map<string, string>();
  // The growing document is what free ids and field names are looked up in; against the original,
  // two copies could be given the same one.
  let copied = document;
  for (const layer of originals) {
    const id = freeId(copied);
    names.set(layer.id, id);
    const fieldName = layer.fieldName && freeField(copied, layer.fieldName);
    copied = { ...copied, layers: [...copied.layers, { ...layer, id, fieldName }] };
  }
  const copyOf = (id: string) => names.get(id) ?? '';
  // References are renamed only after the loop, when every copy has its id, because a text may
  // come before the layer that it names.
  return copied.layers.slice(document.layers.length).map((layer) => withPlateRenamed(layer, copyOf));
}

function withPlateRenamed(layer: DesignerLayer, copyOf: (id: string) => string): DesignerLayer {
  const plate = layer.dynamicBackground;
  if (!plate?.enabled) return layer;
  // A layer that wasn't copied has no new name, so the copy doesn't flow after the original.
  const flowAfterTargetId = copyOf(plate.flowAfterTargetId);
  return { ...layer, dynamicBackground: { ...plate, targetLayerId: copyOf(plate.targetLayerId), flowAfterTargetId } };
}

/** Puts layers just in front of another one; behind all of them without one. */
export function withOrder(document: DesignerDocument, ids: readonly string[], below: string | null): DesignerDocument {
  // A layer can't be put in front of itself: it would be missing from the rest, and the others
  // would land at the very back.
  if (below && ids.includes(below)) return document;
  const rest = document.layers.filter(({ id }) => !ids.includes(id));
  const moved = document.layers.filter(({ id }) => ids.includes(id));
  // With a, b, c, d and a moved in front of c, the rest is b, c, d and the place is 2, which gives
  // b, c, a, d. An unknown id gives 0, the back.
  const at = below ? rest.findIndex(({ id }) => id === below) + 1 : 0;
  return withLayers(document, rest.toSpliced(at, 0, ...moved));
}

/** One group of these layers, which come together at the foremost of them. */
export function withGroup(document: DesignerDocument, ids: readonly string[], name: string): DesignerDocument {
  const members = document.layers.map(({ id }) => id).filter((id) => ids.includes(id));
  if (members.length < 2) return document;
  const foremost = document.layers.findIndex(({ id }) => id === members.at(-1));
  // The nearest layer behind the foremost member that isn't a member itself. Grouping a and c of
  // a, b, c, d finds b, which gives b, a, c, d; null means that only members lie behind.
  const below = document.layers.slice(0, foremost).findLast(({ id }) => !members.includes(id))?.id ?? null;
  return withOrder(withGroupNoted(document, members, name), members, below);
}

/** The group alone: its layers leave any other one, and stay where they are. */
export function withGroupNoted(
  document: DesignerDocument,
  ids: string[],
  name: string,
  id = freeGroupId(document),
): DesignerDocument {
  // Another group that is left with a single layer by this disappears.
  const left = withGroups(document, (others) => others.filter((one) => !ids.includes(one)));
  return { ...left, groups: [...left.groups, { id, name, ids }] };
}

function freeGroupId({ groups }: DesignerDocument): string {
  const taken = groups.map(({ id }) => id);
  let n = 1;
  // Takes the lowest free number: with group-1 and group-3 there, the next is group-2.
  while (taken.includes(`group-${n}`)) n++;
  return `group-${n}`;
}

export const withoutGroup = (document: DesignerDocument, groupId: string): DesignerDocument => ({
  ...document,
  groups: document.groups.filter(({ id }) => id !== groupId),
});
