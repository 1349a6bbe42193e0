import {
  copiesOf,
  type Edit,
  hasRoom,
  withAdded,
  withChanged,
  withGroup,
  withoutGroup,
  withoutLayers,
} from '../../../../shared/designer/arrange.ts';
import type { Point } from '../../../../shared/designer/boxes.ts';
import { type DesignerDocument, type DesignerLayer, MOST_LAYERS } from '../../../../shared/designer/document.ts';
import type { DesignerLayerState, LayerType, StateProperty } from '../../../../shared/designer/layerState.ts';
import { type Look, newLayer } from '../../../../shared/designer/newLayer.ts';
import { plateOf, withFreedPlates } from '../../../../shared/designer/plateChoice.ts';
import {
  stateOf,
  timeAfter,
  tracksOf,
  withKeysMoved,
  withKeysToggled,
  withPathMoved,
  withValues,
} from '../../../../shared/designer/tracks.ts';
import { board, change, goTo, now, partAt, select, selectedLayers } from './board.ts';
import { sceneOf } from './scene.ts';

/** Sets values of a layer where the timeline stands. */
export function setValues(id: string, values: Partial<DesignerLayerState>): void {
  const { time } = now();
  change(
    (document) =>
      withChanged(document, [id], (layer) => withValues(layer, values, { time, durations: document.durations })),
    `${id} ${Object.keys(values)} ${time}`,
  );
}

/** Changes what a layer is, whatever the time. */
export const setLayer = (id: string, values: Partial<DesignerLayer>) => setLayers([id], values);

export function setLayers(ids: readonly string[], values: Partial<DesignerLayer>): void {
  const what = `${ids} ${Object.keys(values)}`;
  change((document) => withChanged(document, ids, (layer) => ({ ...layer, ...values })), what);
}

export const setDocument = (values: Partial<DesignerDocument>) =>
  change((document) => ({ ...document, ...values }), `document ${Object.keys(values)}`);

export function toggleKeys(id: string, names: readonly StateProperty[]): void {
  const moment = now();
  change((document) => withChanged(document, [id], (layer) => withKeysToggled(layer, names, moment)));
}

const USUAL: readonly StateProperty[] = ['x', 'y', 'opacity'];

/** Keyframes where the timeline stands, for whatever moves in the selected layers. */
export function toggleSelectedKeys(): void {
  const moment = now();
  const ids = selectedLayers().map(({ id }) => id);
  change((document) =>
    withChanged(document, ids, (layer) => {
      const moving = [...tracksOf(layer, document.durations).keys()];
      return withKeysToggled(layer, moving.length ? moving : USUAL, moment);
    }),
  );
}

/** Moves what is selected where the timeline stands, by so many pixels. */
export function nudgeSelected(by: Point): void {
  const moment = now();
  const { document, selected } = board.get();
  const axis = by.x ? 'x' : 'y';
  const places = new Map(
    movedBy(document, selected).map((layer) => [layer.id, Math.round(stateOf(layer, moment)[axis] + by[axis])]),
  );
  change(
    (before) =>
      withChanged(before, [...places.keys()], (layer) => withValues(layer, { [axis]: places.get(layer.id)! }, moment)),
    `${selected} ${axis} ${moment.time}`,
  );
}

/** Moves the chosen keyframe, else all where the timeline stands, and the timeline along. */
export function moveSelectedKeys(by: number): void {
  const { time, durations } = now();
  const { stretch, selected } = board.get();
  const place = stretch ?? { time };
  const to = timeAfter(selectedLayers(), place, by, durations);
  if (to === null) return;
  change((document) => withChanged(document, selected, (layer) => withKeysMoved(layer, place, to, durations)));
  goTo(to);
  if (stretch) board.set({ stretch: { ...stretch, time: to } });
}

export const FULL = `A graphic has at most ${MOST_LAYERS} layers`;

function tellFull(): null {
  board.set({ notice: `${FULL}.` });
  return null;
}

/** Draws a new layer in front of all others, and gives its id; none when there are as many as a graphic takes. */
export function draw(type: LayerType, look: Look, given: Partial<DesignerLayer> = {}): string | null {
  const { document } = board.get();
  if (!hasRoom(document)) return tellFull();
  const layer = newLayer(document, type, look, given);
  change((before) => withAdded(before, layer));
  board.set({ tool: 'select', tab: 'layer' });
  // Elsewhere it has yet to come, or is leaving.
  if (partAt(board.get().time, document.durations) !== 'hold') goTo(document.durations.start);
  select(layer.id);
  return layer.id;
}

export function deleteSelected(): void {
  const { selected } = board.get();
  if (selected.length) changePlates((document) => withoutLayers(document, selected));
}

/** For changes after which a rectangle may be no text's plate any more. */
export const changePlates = (edit: Edit) => change((document) => withFreedPlates(edit(document), sceneOf(document)));

/** Copies what is selected, so far to the right and down, and selects the copies. */
export function copySelected(distance = 0): void {
  const { document, selected } = board.get();
  const originals = movedBy(document, selected).map(({ id }) => id);
  const copies = copiesOf(document, originals);
  if (!copies.length) return;
  if (!hasRoom(document, copies.length)) {
    tellFull();
    return;
  }
  const by = { x: distance, y: distance };
  change((before) => withAdded(before, ...copies.map((copy) => withPathMoved(copy, by, document.durations))));
  const plates = copies.map(plateOf);
  select(...copies.map(({ id }) => id).filter((id) => !plates.includes(id)));
}

export function groupSelected(): void {
  const { document, selected } = board.get();
  const group = document.groups.find(({ ids }) => selected.length > 0 && selected.every((id) => ids.includes(id)));
  if (group && group.ids.length === selected.length) {
    change((before) => withoutGroup(before, group.id));
    return;
  }
  const taken = document.groups.map(({ name }) => name);
  let n = 1;
  while (taken.includes(`Group ${n}`)) n++;
  change((before) => withGroup(before, selected, `Group ${n}`));
}

/** What moves when a layer is taken by the hand: a plate's text, which its plate follows. */
export function movedBy({ layers }: DesignerDocument, ids: readonly string[]): DesignerLayer[] {
  const texts = layers.filter((layer) => ids.includes(plateOf(layer)));
  const own = layers.filter(({ id }) => ids.includes(id) && !texts.some((text) => plateOf(text) === id));
  return [...new Set([...own, ...texts])];
}
