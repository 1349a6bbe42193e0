/*
 * Adds layers to a document, either one at a time or as the set that makes up a bar chart. Both
 * ways go through the same step, which starts from a blank look, lays the requested style over it
 * and checks the layer limit. The blank comes from a factory handed in by the caller; blankLayer
 * is one such factory. Words are set after a single layer exists, while a chart is closed by
 * noting its layers as a group.
 */
import { withAdded, withGroupNoted } from '../arrange.ts';
import { type DesignerDocument, type DesignerKeyframe, MOST_LAYERS, type Segment } from '../document.ts';
import type { DesignerLayerState, LayerType } from '../layerState.ts';
import { newLayer } from '../newLayer.ts';
import { type ChartLayer, chartLayers } from './barChart.ts';
import type { Command } from './commands.ts';
import { lookOf } from './style.ts';
import { layerIn, newId } from './targets.ts';
import { nameFrom, withWords } from './words.ts';

type State = Pick<DesignerLayerState, 'x' | 'y' | 'width' | 'height' | 'rotation' | 'opacity' | 'fontSize'>;

/** What a new layer has before anything is said about it. */
export interface BlankLayer {
  type: LayerType;
  states: Record<Segment, State>;
  timelineKeyframes: DesignerKeyframe[];
}

export function blankLayer(type: LayerType): BlankLayer {
  const [width, height] = type === 'text' ? [640, 100] : type === 'ellipse' ? [220, 220] : [420, 110];
  // A function, so that start, hold and end each get an object of their own.
  const state = (): State => ({ x: 0, y: 0, width, height, rotation: 0, opacity: 100, fontSize: 54 });
  return { type, states: { start: state(), hold: state(), end: state() }, timelineKeyframes: [] };
}

export type LayerFactory = (type: LayerType) => BlankLayer;

export function created(
  document: DesignerDocument,
  { id, layerType, name, text, fieldName, style }: Command<'create'>,
  factory: LayerFactory,
): DesignerDocument {
  const given = { id, type: layerType, name, style, ...(text !== undefined && { text }) };
  const after = withNew(document, given, factory);
  // Looked up in the new document, since the layer doesn't exist in the one passed in. The field
  // name is set only here; withNew leaves it empty.
  return withWords(after, layerIn(after, id), { text, fieldName });
}

function withNew(
  document: DesignerDocument,
  { id, type, name, text = name, style }: ChartLayer,
  factory: LayerFactory,
): DesignerDocument {
  if (document.layers.length >= MOST_LAYERS) throw new Error(`A graphic has at most ${MOST_LAYERS} layers`);
  const blank = factory(type).states.hold;
  // Later spreads win: blank values first, then square corners for a rect, then whatever the style
  // says.
  const look = { ...blank, ...(type === 'rect' && { roundness: 0 }), ...lookOf(style, blank) };
  // A text without words of its own shows its name; other types have no content.
  const words = { content: type === 'text' ? text : '', editableField: false, fieldName: '' };
  const layer = newLayer(document, type, look, {
    id: newId(document, id),
    name: nameFrom(name),
    autoName: false,
    ...words,
  });
  return withAdded(document, layer);
}

export function withChart(
  document: DesignerDocument,
  chart: Command<'barChart'>,
  factory: LayerFactory,
): DesignerDocument {
  // Checked before any layer is drawn, so a chart id already in use fails at once.
  const id = newId(document, chart.id);
  const layers = chartLayers(chart);
  // Each layer is added to the result of the last, so the limit and the check for taken ids take
  // in the chart's earlier layers too.
  const drawn = layers.reduce((before, layer) => withNew(before, layer, factory), document);
  return withGroupNoted(
    drawn,
    layers.map((layer) => layer.id),
    'Bar chart',
    id,
  );
}
