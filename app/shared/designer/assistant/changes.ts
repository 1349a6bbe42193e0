/*
 * Carries out the update, move, group and order commands, each taking a document and returning one
 * with the change made. An update goes through name, words and style in turn, each step working on
 * the result of the one before. Position is handled as a shift rather than a new value, so a
 * styled layer and a moved one both end in the same shifting code. A style aimed at a plate
 * becomes settings on its text plus a shift of that text.
 */
import { withChanged, withGroupNoted, withLayers } from '../arrange.ts';
import type { DesignerDocument, DesignerLayer } from '../document.ts';
import { textOn, withPlateSettings } from '../plateChoice.ts';
import { withPathMoved, withValues } from '../tracks.ts';
import type { Command } from './commands.ts';
import { type AiStyle, lookOf } from './style.ts';
import { layerIn, newId } from './targets.ts';
import { nameFrom, withLayer, withWords } from './words.ts';

export function updated(document: DesignerDocument, command: Command<'update'>): DesignerDocument {
  const { id, style = {}, name } = command;
  const named = name === undefined ? document : withLayer(document, id, { name: nameFrom(name), autoName: false });
  // The layer is looked up in the renamed document, and withStyle needs it only for its id, its
  // hold state and its plate link.
  return withStyle(withWords(named, layerIn(named, id), command), layerIn(named, id), style);
}

/** A layer that moves takes its whole way along. */
function withStyle(document: DesignerDocument, layer: DesignerLayer, style: AiStyle): DesignerDocument {
  const { id, states } = layer;
  // x and y are split off because they end up as a shift of the whole path; everything else is
  // written as plain values. A missing x falls back to the hold's own x, which makes dx 0.
  const { x = states.hold.x, y = states.hold.y, ...rest } = lookOf(style, states.hold);
  const { durations } = document;
  const looking = withChanged(document, [id], (one) => withValues(one, rest, { time: durations.start, durations }));
  const text = textOn(document, layer);
  if (text) return withPlateAt(looking, text, style);
  return moved(looking, [id], { dx: x - states.hold.x, dy: y - states.hold.y });
}

/** A plate lies where its text is, and is never smaller than it is told. */
function withPlateAt(document: DesignerDocument, text: DesignerLayer, style: AiStyle): DesignerDocument {
  const { paddingX, paddingY, maxWidth } = text.dynamicBackground!;
  const { hold } = text.states;
  const { x = hold.x - paddingX, y = hold.y - paddingY, width, height } = style;
  // The largest width is raised along with the smallest, so the two can't cross: width 700 with
  // maxWidth 500 gives 700 for both. Without a width or height, the old limits stay.
  const settings = {
    ...(width && { minWidth: width, maxWidth: Math.max(width, maxWidth) }),
    ...(height && { minHeight: height }),
  };
  // The text sits inside the plate by its padding. With the text at 112, a padding of 20 and a
  // wanted plate x of 500, dx is 500 + 20 - 112 = 408.
  const by = { dx: x + paddingX - hold.x, dy: y + paddingY - hold.y };
  return moved(withPlateSettings(document, text.id, settings), [text.id], by);
}

/** A plate goes with its text, whichever of them is moved. */
export function moved(
  document: DesignerDocument,
  ids: readonly string[],
  { dx, dy }: Pick<Command<'move'>, 'dx' | 'dy'>,
) {
  if (!dx && !dy) return document;
  // Adds the text of each plate that is named. When plate and text are both named, the text stands
  // in the list twice and must still be shifted once.
  const along = ids.flatMap((id) => textOn(document, layerIn(document, id))?.id ?? []);
  return withChanged(document, [...ids, ...along], (layer) =>
    withPathMoved(layer, { x: dx, y: dy }, document.durations),
  );
}

export function grouped(document: DesignerDocument, { id, name, ids }: Command<'group'>): DesignerDocument {
  const members = new Set(ids);
  if (members.size < 2) throw new Error('A group needs at least two different layers');
  // Compares as sets, so plate and name match name and plate. A match is only renamed: it keeps
  // its own id, and the id of the command goes unused.
  const same = document.groups.find(
    (group) => group.ids.length === members.size && group.ids.every((one) => members.has(one)),
  );
  if (!same) return withGroupNoted(document, [...members], nameFrom(name), newId(document, id));
  const renamed = { ...same, name: nameFrom(name) };
  return { ...document, groups: document.groups.map((group) => (group === same ? renamed : group)) };
}

export function ordered(document: DesignerDocument, { ids }: Command<'order'>): DesignerDocument {
  // No repeats and the right count, together with layerIn refusing unknown ids, make the list a
  // full reordering that loses no layer.
  if (new Set(ids).size !== ids.length || ids.length !== document.layers.length) {
    throw new Error(`The order must name each of the ${document.layers.length} layers once`);
  }
  return withLayers(
    document,
    ids.map((id) => layerIn(document, id)),
  );
}
