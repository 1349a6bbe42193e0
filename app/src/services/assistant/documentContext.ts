import { isStyleKey } from '../../../shared/designer/assistant/style.ts';
import { CANVAS, type DesignerDocument, MOST_LAYERS, type ReferenceVideo } from '../../../shared/designer/document.ts';
import { defaultState, LAYER_TYPES, readState } from '../../../shared/designer/layerState.ts';
import { emptyDocument, newLayer } from '../../../shared/designer/newLayer.ts';
import { readDurations } from '../../../shared/designer/sanitizeDocument.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isRecord, recordOf } from '../../utils/looseValues.ts';

type Loose = Record<string, unknown>;

/** A document as its page sent it. */
export interface SentDocument extends Loose {
  layers: Loose[];
  durations: unknown;
}

export function readSentDocument(document: unknown): SentDocument {
  const { layers, durations } = recordOf(document);
  const isSound = Array.isArray(layers) && layers.length <= MOST_LAYERS && layers.every(isRecord) && durations;
  if (!isSound) throw refusal('Invalid document context.');
  return document as SentDocument;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const styleIn = (state: unknown): Loose =>
  Object.fromEntries(Object.entries(recordOf(state)).filter(([key]) => isStyleKey(key)));

/** What a provider is told of a document: words, places and looks. Pictures, paths and addresses stay here. */
export function contextOf(document: SentDocument, selection: string[], isCompact = false): object {
  const { name, durations, layers } = document;
  const groups = isCompact ? listOf(document.groups).map(shortGroup) : listOf(document.groups);
  return {
    name,
    ...CANVAS,
    durations,
    groups,
    selection,
    layers: layers.map((layer) => contextOfLayer(layer, isCompact)),
  };
}

function shortGroup(group: unknown): object {
  const { id, name, ids } = recordOf(group);
  return { id, name, ids };
}

function contextOfLayer(layer: Loose, isCompact: boolean): object {
  const { id, type, name, content, fieldName, editableField } = layer;
  const hold = styleIn({ ...recordOf(recordOf(layer.states).hold), ...recordOf(layer._pendingStateUpdates) });
  const said = { id, type, name, content, fieldName, editableField, hold };
  if (isCompact) return said;
  const timelineKeyframes = listOf(layer.timelineKeyframes).map((keyframe) => {
    const { time, properties, state } = recordOf(keyframe);
    return { time, properties, state: styleIn(state) };
  });
  return { ...said, timelineKeyframes };
}

/** As much of a document as operations are tried on: which layers there are, and where. */
export function documentToTry(document: SentDocument): DesignerDocument {
  const empty = emptyDocument();
  const layers = document.layers.map((layer) => {
    const type = LAYER_TYPES.find((one) => one === layer.type) ?? 'rect';
    const hold = readState(recordOf(recordOf(layer.states).hold), defaultState(type));
    const { id, name, editableField, fieldName } = layer;
    const layerToTry = newLayer(empty, type, hold, {
      id: asText(id),
      name: asText(name),
      editableField: editableField === true,
      fieldName: asText(fieldName),
      ...(type === 'video' && { referenceVideo: layer.referenceVideo as ReferenceVideo }),
    });
    return { ...layerToTry, timelineKeyframes: [] };
  });
  const groups = listOf(document.groups).map((group) => {
    const { id, name, ids } = recordOf(group);
    return { id: asText(id), name: asText(name), ids: listOf(ids).map(asText) };
  });
  return { ...empty, durations: readDurations(document.durations), layers, groups };
}
