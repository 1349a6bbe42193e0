import { isRecord } from '../../looseValues.ts';
import { withAdded, withChanged, withGroupNoted, withLayers } from '../arrange.ts';
import {
  type DesignerDocument,
  type DesignerKeyframe,
  type DesignerLayer,
  isFieldName,
  type LayerType,
  MOST_LAYERS,
  type Segment,
} from '../document.ts';
import type { DesignerLayerState } from '../layerState.ts';
import { newLayer } from '../newLayer.ts';
import { textOn, withPlateSettings } from '../plateChoice.ts';
import { withPathMoved, withValues } from '../tracks.ts';
import { chartLayers } from './barChart.ts';
import {
  type AiOperation,
  type AiOperationBatch,
  COMMANDS,
  type Command,
  type CommandName,
  MOST_NEW_LAYERS,
  MOST_OPERATIONS,
} from './commands.ts';
import { faultOfFields } from './fields.ts';
import { animated, tweened } from './movement.ts';
import { type AiStyle, lookOf } from './style.ts';

type State = Pick<DesignerLayerState, 'x' | 'y' | 'width' | 'height' | 'rotation' | 'opacity' | 'fontSize'>;

/** What a new layer has before anything is said about it. */
export interface BlankLayer {
  type: LayerType;
  states: Record<Segment, State>;
  timelineKeyframes: DesignerKeyframe[];
}

export function blankLayer(type: LayerType): BlankLayer {
  const [width, height] = type === 'text' ? [640, 100] : type === 'ellipse' ? [220, 220] : [420, 110];
  const state = (): State => ({ x: 0, y: 0, width, height, rotation: 0, opacity: 100, fontSize: 54 });
  return { type, states: { start: state(), hold: state(), end: state() }, timelineKeyframes: [] };
}

interface Surroundings {
  /** The only layers that may change; any when there are none. */
  selection: readonly string[];
  factory: (type: LayerType) => BlankLayer;
}

/**
 * The document with everything done that the batch says. A batch that breaks a rule changes nothing: the error names the
 * first problem, in words that help whoever wrote the batch.
 */
export function apply(
  document: DesignerDocument,
  batch: unknown,
  selection: readonly string[],
  factory: (type: LayerType) => BlankLayer = blankLayer,
): DesignerDocument {
  const { operations } = readBatch(batch);
  const after = operations.reduce((drawn, operation, i) => {
    try {
      return perform(drawn, operation, { selection, factory });
    } catch (error) {
      throw new Error(`Operation ${i + 1} (${operation.type}): ${(error as Error).message}`, { cause: error });
    }
  }, document);
  const added = after.layers.length - document.layers.length;
  if (added > MOST_NEW_LAYERS) throw new Error(`${added} new layers: the most are ${MOST_NEW_LAYERS}`);
  return after;
}

function readBatch(batch: unknown): AiOperationBatch {
  if (!isRecord(batch) || typeof batch.summary !== 'string' || !Array.isArray(batch.operations)) {
    throw new Error('The answer must be an object with the string summary and the list operations');
  }
  const { summary, operations } = batch;
  if (operations.length > MOST_OPERATIONS) throw new Error(`The most operations are ${MOST_OPERATIONS}`);
  operations.forEach((operation, i) => {
    const fault = faultOfOperation(operation);
    if (fault) throw new Error(`Operation ${i + 1} ${fault}`);
  });
  return { summary, operations };
}

function faultOfOperation(operation: unknown): string {
  if (!isRecord(operation)) return 'must be an object';
  const { type, ...fields } = operation;
  if (typeof type !== 'string' || !Object.hasOwn(COMMANDS, type)) {
    return `has the type ${JSON.stringify(type)}, which must be one of ${Object.keys(COMMANDS).join(', ')}`;
  }
  const fault = faultOfFields(fields, COMMANDS[type as CommandName]);
  return fault && `(${type}): ${fault}`;
}

function perform(document: DesignerDocument, operation: AiOperation, around: Surroundings): DesignerDocument {
  const { selection } = around;
  switch (operation.type) {
    case 'create':
    case 'barChart':
    case 'order':
      if (selection.length) throw new Error('This is an edit outside selection: only selected layers may change');
      break;
    default:
      for (const id of 'ids' in operation ? operation.ids : [operation.id])
        mayChange(document, id, operation, selection);
  }
  switch (operation.type) {
    case 'create':
      return created(document, operation, around);
    case 'update':
      return updated(document, operation);
    case 'move':
      return operation.ids.reduce((moved, id) => withMoved(moved, id, operation), document);
    case 'group':
      return grouped(document, operation);
    case 'order':
      return ordered(document, operation);
    case 'animate':
      return animated(document, layerIn(document, operation.id), operation);
    case 'tween':
      return tweened(document, layerIn(document, operation.id), operation);
    case 'barChart':
      return withChart(document, operation, around);
  }
}

function layerIn({ layers, groups }: DesignerDocument, id: string): DesignerLayer {
  const layer = layers.find((one) => one.id === id);
  if (layer) return layer;
  const group = groups.find((one) => one.id === id);
  throw new Error(
    group
      ? `The target "${id}" is a group: address its layers ${group.ids.join(', ')}`
      : `The target "${id}" is the identifier of no layer`,
  );
}

const IMPORTED: readonly LayerType[] = ['image', 'video', 'template'];

function mayChange(document: DesignerDocument, id: string, { type }: AiOperation, selection: readonly string[]): void {
  const layer = layerIn(document, id);
  if (selection.includes(id)) return;
  if (selection.length) throw new Error(`The target "${id}" is outside selection`);
  if (type !== 'group' && IMPORTED.includes(layer.type)) {
    throw new Error(`The layer "${id}" is imported: it may change only when the user has selected it`);
  }
}

// ---- new layers

function newId({ layers, groups }: DesignerDocument, id: string): string {
  if (!/^[a-z][\w-]*$/i.test(id)) {
    throw new Error(`The identifier "${id}" must be a letter, followed by letters, digits, _ or -`);
  }
  if ([...layers, ...groups].some((one) => one.id === id)) throw new Error(`The identifier "${id}" is taken`);
  return id;
}

function created(
  document: DesignerDocument,
  { id, layerType, name, text, fieldName, style }: Command<'create'>,
  { factory }: Surroundings,
): DesignerDocument {
  const given = { id, type: layerType, name, style, ...(text !== undefined && { text }) };
  const after = withNew(document, given, factory);
  return withWords(after, layerIn(after, id), { text, fieldName });
}

type Described = ReturnType<typeof chartLayers>[number];

function withNew(
  document: DesignerDocument,
  { id, type, name, text = name, style }: Described,
  factory: Surroundings['factory'],
): DesignerDocument {
  if (document.layers.length >= MOST_LAYERS) throw new Error(`A graphic has at most ${MOST_LAYERS} layers`);
  const blank = factory(type).states.hold;
  const look = { ...blank, ...(type === 'rect' && { roundness: 0 }), ...lookOf(style, blank) };
  const words = { content: type === 'text' ? text : '', editableField: false, fieldName: '' };
  const layer = newLayer(document, type, look, {
    id: newId(document, id),
    name: nameFrom(name),
    autoName: false,
    ...words,
  });
  return withAdded(document, layer);
}

const nameFrom = (name: string) => name.trim().slice(0, 80) || 'Layer';

function withChart(
  document: DesignerDocument,
  chart: Command<'barChart'>,
  { factory }: Surroundings,
): DesignerDocument {
  const id = newId(document, chart.id);
  const layers = chartLayers(chart);
  const drawn = layers.reduce((before, layer) => withNew(before, layer, factory), document);
  return withGroupNoted(
    drawn,
    layers.map((layer) => layer.id),
    'Bar chart',
    id,
  );
}

// ---- layers that are there

function updated(document: DesignerDocument, command: Command<'update'>): DesignerDocument {
  const { id, style = {}, name } = command;
  const named = name === undefined ? document : withLayer(document, id, { name: nameFrom(name), autoName: false });
  return withStyle(withWords(named, layerIn(named, id), command), layerIn(named, id), style);
}

const withLayer = (document: DesignerDocument, id: string, values: Partial<DesignerLayer>) =>
  withChanged(document, [id], (layer) => ({ ...layer, ...values }));

const RESERVED = ['constructor', 'prototype'];

/** The text of a layer, and the field that it is in the graphic; no name makes it a fixed text. */
function withWords(
  document: DesignerDocument,
  { id, type }: DesignerLayer,
  { text, fieldName }: Pick<Command<'update'>, 'text' | 'fieldName'>,
): DesignerDocument {
  if (type !== 'text' && (text || fieldName))
    throw new Error(`"${id}" is no text layer: text needs a layer of its own`);
  const worded = text === undefined ? document : withLayer(document, id, { content: text.slice(0, 5000) });
  if (fieldName === undefined || type !== 'text') return worded;
  if (!fieldName) return withLayer(worded, id, { editableField: false, fieldName });
  if (!isFieldName(fieldName) || RESERVED.includes(fieldName)) {
    throw new Error(`"${fieldName}" can't be a fieldName: take another one of letters, digits and _`);
  }
  const isTaken = worded.layers.some(
    (other) => other.id !== id && other.editableField && other.fieldName === fieldName,
  );
  if (isTaken) throw new Error(`The fieldName "${fieldName}" is taken`);
  return withLayer(worded, id, { editableField: true, fieldName });
}

/** A layer that moves takes its whole way along. */
function withStyle(document: DesignerDocument, layer: DesignerLayer, style: AiStyle): DesignerDocument {
  const { id, states } = layer;
  const { x = states.hold.x, y = states.hold.y, ...rest } = lookOf(style, states.hold);
  const { durations } = document;
  const looking = withChanged(document, [id], (one) => withValues(one, rest, { time: durations.start, durations }));
  const text = textOn(document, layer);
  if (text) return withPlateAt(looking, text, style);
  return withMoved(looking, id, { dx: x - states.hold.x, dy: y - states.hold.y });
}

/** A plate lies where its text is, and is never smaller than it is told. */
function withPlateAt(document: DesignerDocument, text: DesignerLayer, style: AiStyle): DesignerDocument {
  const { paddingX, paddingY, maxWidth } = text.dynamicBackground!;
  const { hold } = text.states;
  const { x = hold.x - paddingX, y = hold.y - paddingY, width, height } = style;
  const settings = {
    ...(width && { minWidth: width, maxWidth: Math.max(width, maxWidth) }),
    ...(height && { minHeight: height }),
  };
  const by = { dx: x + paddingX - hold.x, dy: y + paddingY - hold.y };
  return withMoved(withPlateSettings(document, text.id, settings), text.id, by);
}

function withMoved(document: DesignerDocument, id: string, { dx, dy }: { dx: number; dy: number }): DesignerDocument {
  if (!dx && !dy) return document;
  const layer = layerIn(document, id);
  const moved = [layer, textOn(document, layer)].flatMap((one) => one?.id ?? []);
  return withChanged(document, moved, (one) => withPathMoved(one, { x: dx, y: dy }, document.durations));
}

function grouped(document: DesignerDocument, { id, name, ids }: Command<'group'>): DesignerDocument {
  const members = new Set(ids);
  if (members.size < 2) throw new Error('A group needs at least two different layers');
  const same = document.groups.find(
    (group) => group.ids.length === members.size && group.ids.every((one) => members.has(one)),
  );
  if (same)
    return {
      ...document,
      groups: document.groups.map((one) => (one === same ? { ...one, name: nameFrom(name) } : one)),
    };
  return withGroupNoted(document, ids, nameFrom(name), newId(document, id));
}

function ordered(document: DesignerDocument, { ids }: Command<'order'>): DesignerDocument {
  if (new Set(ids).size !== ids.length || ids.length !== document.layers.length) {
    throw new Error(`The order must name each of the ${document.layers.length} layers once`);
  }
  return withLayers(
    document,
    ids.map((id) => layerIn(document, id)),
  );
}
