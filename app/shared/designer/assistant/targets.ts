/*
 * Decides whether an operation of the assistant may touch what it names, and whether a new
 * identifier may be used. Refusals are thrown as sentences that say what is wrong; passing returns
 * quietly. A selection narrows the assistant to the selected layers, but also opens imported ones
 * to it.
 */
import type { DesignerDocument, DesignerLayer } from '../document.ts';
import type { LayerType } from '../layerState.ts';
import type { AiOperation } from './commands.ts';

export function layerIn({ layers, groups }: DesignerDocument, id: string): DesignerLayer {
  const layer = layers.find((one) => one.id === id);
  if (layer) return layer;
  // A group's identifier is refused as well, but the message lists the layers to name instead.
  const group = groups.find((one) => one.id === id);
  throw new Error(
    group
      ? `The target "${id}" is a group: address its layers ${group.ids.join(', ')}`
      : `The target "${id}" is the identifier of no layer`,
  );
}

const IMPORTED: readonly LayerType[] = ['image', 'video', 'template'];

/** Refuses an operation on what isn't there, or isn't the assistant's to change. */
export function checkTargets(document: DesignerDocument, operation: AiOperation, selection: readonly string[]): void {
  const { type } = operation;
  // These name no existing layer to check, so they pass only while nothing is selected.
  if (type === 'create' || type === 'barChart' || type === 'order') {
    if (selection.length) throw new Error('This is an edit outside selection: only selected layers may change');
    return;
  }
  for (const id of 'ids' in operation ? operation.ids : [operation.id]) {
    // Looked up before the selection is asked, so that an unknown identifier is refused as such.
    const layer = layerIn(document, id);
    if (selection.includes(id)) continue;
    if (selection.length) throw new Error(`The target "${id}" is outside selection`);
    // Reached only without a selection. Grouping is let through for imported layers too.
    if (type !== 'group' && IMPORTED.includes(layer.type)) {
      throw new Error(`The layer "${id}" is imported: it may change only when the user has selected it`);
    }
  }
}

/** For a new layer or group. */
export function newId({ layers, groups }: DesignerDocument, id: string): string {
  if (!/^[a-z][\w-]*$/i.test(id)) {
    throw new Error(`The identifier "${id}" must be a letter, followed by letters, digits, _ or -`);
  }
  // Layers and groups share one set of identifiers, because `layerIn` tells them apart by
  // identifier alone.
  if ([...layers, ...groups].some((one) => one.id === id)) throw new Error(`The identifier "${id}" is taken`);
  return id;
}
