/*
 * Turns untrusted designer input into a document whose shape the rest of the designer can rely on.
 * Small faults are repaired with limits and defaults, while faults that leave no working graphic
 * throw `UnusableDesign`. The work runs in a fixed order: durations are fitted to the footage,
 * then given ids are mapped to new ones, then layers are read with both at hand, and last the
 * plates are moved and the groups are read. The id map, the set of field names and the total time
 * are shared by all layers of one call.
 */
import { asText, isRecord, limited, percentDecoded, recordOf } from '../looseValues.ts';
import {
  CANVAS,
  DEFAULT_DURATIONS,
  DEFAULT_EASING,
  type DesignerDocument,
  type DesignerDurations,
  type DesignerGroup,
  type DesignerKeyframe,
  type DesignerLayer,
  type DesignerPlacement,
  DYNAMIC_BACKGROUND_DEFAULTS,
  type DynamicBackground,
  type Easing,
  isFieldName,
  isReservedField,
  MOST_LAYERS,
  type ReferenceVideo,
  type Segment,
  type TemplateLayerField,
  totalOf,
} from './document.ts';
import { defaultState, inheritedState, LAYER_TYPES, type LayerType, readState } from './layerState.ts';
import { normalize } from './textAnimation.ts';

type Input = Record<string, unknown>;

/** A document that can't become a working graphic; the message is for whoever drew it. */
export class UnusableDesign extends Error {
  /** The position, from 1, of the layer that is at fault. */
  readonly layer?: number;

  /**
   * Positions count from 1, so the truth test below tells a given position from a missing one.
   */
  constructor(message: string, layer?: number) {
    super(message);
    this.name = 'UnusableDesign';
    if (layer) this.layer = layer;
  }
}

/** Rebuilds a document from whatever was sent: every number in its range, every reference in place, nothing else. */
export function sanitizeDesignerDocument(input: unknown, name: string): DesignerDocument {
  // Only input that is no record at all is refused here; missing parts further down are filled
  // with defaults.
  if (!isRecord(input)) throw new UnusableDesign('Designer document is required.');
  const inputs = listOf(input.layers, MOST_LAYERS);
  // Has to come before the layers are read, since the total of these durations is the upper limit
  // for the time of their keyframes. It works on the raw layers, so footage is read here before it
  // is checked.
  const durations = fitToFootage(readDurations(input.durations), inputs);
  // All ids are mapped before any layer is read, because a text may point to a plate that comes
  // later in the list. A second layer with the id `a` is entered as `a` → `layer-2`; if two layers
  // share an id, references go to the later one.
  const ids = new Map(inputs.map((layer, i) => [givenId(layer, i + 1), `layer-${i + 1}`]));
  const fieldNames = new Set<string>();
  // The same `fieldNames` set goes to each layer in turn, which is how a name used twice is
  // noticed. An error therefore names the later of the two layers.
  const layers = inputs.map((layer, i) => readLayer(layer, i + 1, { ids, fieldNames, total: totalOf(durations) }));
  // Input without a list of layers ends here too, as `listOf` makes an empty list of it.
  if (!layers.length) throw new UnusableDesign('Designer document must contain at least one layer.');
  return {
    version: 1,
    name,
    description: (asText(input.description) || `Created in Torva OGRAPH Designer: ${name}`).slice(0, 300),
    ...CANVAS,
    background: 'transparent',
    sourcePlacement: readPlacement(recordOf(input.sourcePlacement)),
    durations,
    layers: withPlatesUnderTexts(layers),
    groups: readGroups(input.groups, ids),
  };
}

/**
 * Entries beyond `most` are dropped without an error, and before any filter of the caller sees
 * them.
 */
const listOf = (value: unknown, most: number): unknown[] => (Array.isArray(value) ? value.slice(0, most) : []);
/**
 * For error messages: a layer without a name is called by its position.
 */
const nameIn = (layer: Input, n: number) => asText(layer.name).slice(0, 80) || n;
/**
 * A layer without an id still needs a key of its own in the map, so that it doesn't share the
 * empty one with others.
 */
const givenId = (layer: unknown, n: number) => asText(recordOf(layer).id) || `source-layer-${n}`;
/**
 * Gives back the entry from `choices` and not the input, so the result has the narrow type without
 * a cast.
 */
const oneOf = <Value extends string>(choices: readonly Value[], value: unknown, fallback: Value) =>
  choices.find((choice) => choice === value) ?? fallback;

function readPlacement({ x, y, origin }: Input): DesignerPlacement {
  const corners = ['top-left', 'top-right', 'bottom-left', 'bottom-right', 'center'] as const;
  return {
    x: limited(x, -10_000, 10_000, 0),
    y: limited(y, -10_000, 10_000, 0),
    origin: oneOf(corners, origin, 'top-left'),
  };
}

/**
 * Times are in milliseconds, each at most ten minutes. A missing or unreadable part gets its own
 * standard, so the three are independent of each other.
 */
export function readDurations(value: unknown): DesignerDurations {
  const { start, hold, end } = recordOf(value);
  const read = (duration: unknown, standard: number) => limited(duration, 0, 600_000, standard);
  return {
    start: read(start, DEFAULT_DURATIONS.start),
    hold: read(hold, DEFAULT_DURATIONS.hold),
    end: read(end, DEFAULT_DURATIONS.end),
  };
}

/** Footage sets the length of the timeline; the hold takes what intro and outro leave. */
export function fitToFootage(durations: DesignerDurations, layers: readonly unknown[]): DesignerDurations {
  // The layers are still raw here, so entries that are no records are skipped; `readLayer` refuses
  // them later. Without footage the durations stay as they are.
  const ends = layers.filter(isRecord).flatMap((layer) => (layer.type === 'video' ? [endOfFootage(layer)] : []));
  if (!ends.length) return durations;
  // At least 1, so that footage trimmed to nothing doesn't leave a timeline without length.
  const total = Math.max(1, ...ends);
  // The intro is served first, then the outro, and the hold gets the rest, so the three always add
  // up to `total`. With 1000/5000/1000 and footage that ends at 4000 the result is 1000/2000/1000;
  // if it ends at 1500, it is 1000/0/500.
  const start = Math.min(durations.start, total);
  const end = Math.min(durations.end, total - start);
  return { start, hold: total - start - end, end };
}

function endOfFootage(layer: Input): number {
  // Footage that starts at 500 and lasts 10000, with 1000 and 2000 trimmed away, ends at 7500.
  // Trims longer than the source count as no length instead of a negative one.
  const { start, sourceDuration, trimStart, trimEnd } = readFootage(layer);
  return start + Math.max(0, sourceDuration - trimStart - trimEnd);
}

/**
 * Never throws, so it can serve the timeline and the check as well as the final layer, and all
 * three see the same limited numbers. A path that ends in `.mov`, also before a query or fragment,
 * keeps its alpha whatever the flag says.
 */
function readFootage(layer: Input): ReferenceVideo {
  const input = recordOf(layer.referenceVideo);
  const path = asText(input.path).slice(0, 2000);
  const aDay = 86_400_000;
  return {
    mediaId: asText(input.mediaId).slice(0, 200),
    connectionId: asText(input.connectionId).slice(0, 100),
    path,
    filename: (asText(input.filename) || asText(layer.name) || 'Video').slice(0, 300),
    preserveAlpha: input.preserveAlpha === true || /\.mov(?:[?#].*)?$/is.test(path),
    sourceDuration: limited(input.sourceDuration, 0, aDay, 0),
    start: limited(input.start, 0, 1_800_000, 0),
    trimStart: limited(input.trimStart, 0, aDay, 0),
    trimEnd: limited(input.trimEnd, 0, aDay, 0),
  };
}

/**
 * What a layer has to know of the document around it.
 */
interface Surroundings {
  /** From the ids of the input to those of the document. */
  ids: Map<string, string>;
  /**
   * Grows while the layers are read: `readFieldName` adds to it.
   */
  fieldNames: Set<string>;
  /**
   * The length of the whole timeline, which no keyframe may exceed.
   */
  total: number;
}

/**
 * Reads one layer at position `n`. Its new id depends on that position alone, which is why it
 * matches the id map made beforehand. Parts that belong to another type are set to an empty value,
 * so a layer whose type was changed carries no remains of the old one.
 */
function readLayer(input: unknown, n: number, { ids, fieldNames, total }: Surroundings): DesignerLayer {
  // `recordOf` lets this lookup run on any input; what is no record finds no type and gets the
  // same error as an unknown type.
  const type = LAYER_TYPES.find((one) => one === recordOf(input).type);
  if (!isRecord(input) || !type) throw new UnusableDesign(`Layer ${n} has an unsupported type.`, n);
  const isText = type === 'text';
  const isTemplate = type === 'template';
  if (type === 'video') checkFootage(input, n);
  // Stays empty for all but editable texts. `editableField` is derived from it below, so the flag
  // can't be set without a valid name.
  const fieldName = isText && input.editableField === true ? readFieldName(input, n, fieldNames) : '';
  // Here the runtime page is allowed, but not for `templateManifestUrl`, which has to be a plain
  // path.
  const templateSrc = isTemplate ? sanitizeTemplateResource(input.templateSrc, true) : '';
  if (isTemplate && !templateSrc) {
    throw new UnusableDesign(`Layer "${nameIn(input, n)}" has an invalid source template URL.`, n);
  }
  // Read ahead of the result, because the hold state also fills the gaps in the keyframes.
  const states = readStates(recordOf(input.states), type);
  // Kept without the `Layer n` fallback, so that `sourceTemplateName` doesn't take over a made-up
  // name.
  const name = asText(input.name);
  return {
    id: `layer-${n}`,
    name: (name || `Layer ${n}`).slice(0, 80),
    autoName: input.autoName !== false,
    type,
    visible: input.visible !== false,
    motionBlur: input.motionBlur === true,
    content: asText(input.content).slice(0, 5000),
    textAnimation: isText ? normalize(input.textAnimation) : null,
    imageSrc: type === 'image' ? readPicture(input.imageSrc) : '',
    referenceVideo: type === 'video' ? readFootage(input) : null,
    templateSrc,
    templateManifestUrl: isTemplate ? sanitizeTemplateResource(input.templateManifestUrl) : '',
    templateFields: isTemplate ? readTemplateFields(input.templateFields) : [],
    sourceTemplateName: (asText(input.sourceTemplateName) || name).slice(0, 100),
    editableField: fieldName !== '',
    fieldName,
    ...(isText && input.growsWithText === true && { growsWithText: true }),
    dynamicBackground: isText ? readPlate(recordOf(input.dynamicBackground), ids) : null,
    states,
    keyframes: readShownProperties(recordOf(input.keyframes)),
    timelineKeyframes: readKeyframes(input.timelineKeyframes, `layer-${n}`, type, states.hold, total),
    easing: { start: readEasing(recordOf(input.easing).start), end: readEasing(recordOf(input.easing).end) },
  };
}

/**
 * Stops a video whose source can't be loaded again later or which would show nothing.
 */
function checkFootage(layer: Input, n: number): void {
  const { connectionId, path, sourceDuration, trimStart, trimEnd } = readFootage(layer);
  // Paths that begin with `blob:`, `data:` or `http(s):` don't count as stored; a connection and a
  // path within it are both needed.
  const isStored = connectionId && path && !/^(?:blob|data|https?):/i.test(path);
  // Looks at the raw value too, so a length that was sent as text is refused even where `limited`
  // could read it.
  const isTimed = typeof recordOf(layer.referenceVideo).sourceDuration === 'number' && sourceDuration > 0;
  // Something must remain after trimming: of 10000, trims of 4000 and 5999 pass, while 4000 and
  // 6000 don't.
  if (isStored && isTimed && trimStart + trimEnd < sourceDuration) return;
  throw new UnusableDesign(`Reference video ${n} needs a saved Media Library source and valid trim timing.`, n);
}

/**
 * A wrong or repeated name throws instead of being repaired, as a changed name would no longer be
 * the one that its user expects to fill.
 */
function readFieldName(layer: Input, n: number, taken: Set<string>): string {
  const fieldName = asText(layer.fieldName).trim();
  if (!isFieldName(fieldName)) {
    throw new UnusableDesign(`Layer "${nameIn(layer, n)}" needs a valid OGRAPH field name.`, n);
  }
  if (taken.has(fieldName)) throw new UnusableDesign(`OGRAPH field name "${fieldName}" is used more than once.`, n);
  taken.add(fieldName);
  return fieldName;
}

/** Only pictures that the document carries with it. */
function readPicture(value: unknown): string {
  // Anything else, a web address included, gives an empty source and not an error.
  const isCarried = /^data:image\/(?:png|jpeg|webp|svg\+xml);base64,/i.test(asText(value));
  return isCarried ? asText(value).slice(0, 7_000_000) : '';
}

/**
 * The pattern lets dots and percent signs through, so the parent folder has to be ruled out
 * separately, after decoding: `/templates/%2e%2e/x` fits the pattern but has `..` as a segment.
 * Only whole segments count, so `/templates/a..b.html` is fine.
 */
const isPlainPath = (path: string) =>
  /^\/(?:templates|UserTemplates)\/[\w./%+-]+$/i.test(path) && !percentDecoded(path).split('/').includes('..');
const RUNTIME_PAGE = '/OgrafRuntime.html?manifest=';

/** The path of a template of this system; where a page may be shown, also our own that plays a manifest. */
export function sanitizeTemplateResource(value: unknown, allowsPage = false): string {
  const path = asText(value).slice(0, 2000);
  if (isPlainPath(path)) return path;
  if (!allowsPage || !path.startsWith(RUNTIME_PAGE)) return '';
  // `URLSearchParams` decodes the value, so a manifest whose slashes are escaped can be tested
  // like any other path. If it passes, the whole address is returned, not the manifest alone.
  const manifest = new URLSearchParams(path.slice(path.indexOf('?'))).get('manifest');
  return isPlainPath(manifest ?? '') ? path : '';
}

/**
 * The limit of 50 applies before the filter, so entries dropped for their names still use up
 * places.
 */
function readTemplateFields(value: unknown): TemplateLayerField[] {
  return listOf(value, 50)
    .map((field) => readTemplateField(recordOf(field)))
    .filter(({ name }) => name && !isReservedField(name));
}

/**
 * The name is reduced to letters, digits, `_` and `-`, while the title falls back on the name as
 * it was sent: `Main title!` becomes the name `Maintitle` with the title `Main title!`.
 */
function readTemplateField(field: Input): TemplateLayerField {
  const type = oneOf(['string', 'number', 'boolean'], field.type, 'string');
  return {
    name: asText(field.name)
      .replace(/[^\w-]/g, '')
      .slice(0, 64),
    title: (asText(field.title) || asText(field.name)).slice(0, 100),
    type,
    default: readFieldDefault(type, field.default),
  };
}

/**
 * Expects the type already chosen by `oneOf`, so that the default fits the type that is stored and
 * not the one that was sent.
 */
function readFieldDefault(type: TemplateLayerField['type'], value: unknown): TemplateLayerField['default'] {
  if (type === 'number') return limited(value, -100_000, 100_000, 0);
  return type === 'boolean' ? value === true : asText(value).slice(0, 5000);
}

function readPlate(input: Input, ids: Map<string, string>): DynamicBackground {
  const standard = DYNAMIC_BACKGROUND_DEFAULTS;
  // Ids from the input are translated here. One that belongs to no layer becomes empty, and that
  // switches the plate off whatever `enabled` says.
  const targetLayerId = ids.get(asText(input.targetLayerId)) ?? '';
  // Read before the rest because it is the lower limit of `maxWidth`. The `Math.max` there also
  // covers a standard width that is below it, so the two can't cross.
  const minWidth = limited(input.minWidth, 1, 10_000, standard.minWidth);
  return {
    enabled: input.enabled === true && targetLayerId !== '',
    targetLayerId,
    flowAfterTargetId: ids.get(asText(input.flowAfterTargetId)) ?? '',
    flowAxis: oneOf(['x', 'y'], input.flowAxis, standard.flowAxis),
    flowGap: limited(input.flowGap, -2000, 2000, standard.flowGap),
    plateOriginX: oneOf(['left', 'center', 'right'], input.plateOriginX, standard.plateOriginX),
    plateOriginY: oneOf(['top', 'center', 'bottom'], input.plateOriginY, standard.plateOriginY),
    paddingX: limited(input.paddingX, 0, 500, standard.paddingX),
    paddingY: limited(input.paddingY, 0, 500, standard.paddingY),
    minWidth,
    maxWidth: Math.max(minWidth, limited(input.maxWidth, minWidth, 10_000, standard.maxWidth)),
    minHeight: limited(input.minHeight, 1, 10_000, standard.minHeight),
    overflow: oneOf(['auto-fit', 'wrap', 'ellipsis'], input.overflow, standard.overflow),
    anchor: oneOf(['left', 'center', 'right'], input.anchor, standard.anchor),
    followAnimation: input.followAnimation !== false,
  };
}

function readStates(input: Input, type: LayerType): DesignerLayer['states'] {
  const read = (segment: Segment) => {
    // Start or end without a state of its own takes the one of the hold: `{ hold: { x: 200 } }`
    // gives an x of 200 in all three. Without a hold, the defaults of the type remain.
    const own = isRecord(input[segment]) ? input[segment] : input.hold;
    return readState(recordOf(own), defaultState(type));
  };
  return { start: read('start'), hold: read('hold'), end: read('end') };
}

function readShownProperties(input: Input): DesignerLayer['keyframes'] {
  // An empty list is a choice and stays empty; the standard is only for a segment that has no
  // list.
  const read = (segment: Segment, standard: string[]) =>
    Array.isArray(input[segment]) ? readProperties(input[segment]) : standard;
  return {
    start: read('start', ['x', 'y', 'opacity']),
    hold: read('hold', ['x', 'y', 'width', 'height', 'opacity', 'fill']),
    end: read('end', ['x', 'y', 'opacity']),
  };
}

function readProperties(value: unknown): string[] {
  // Names are cut before the `Set` sees them, so two that differ only after 40 characters become
  // one. The order of first appearance is kept.
  const names = listOf(value, 1000).map((name) => asText(name).slice(0, 40));
  return [...new Set(names)].slice(0, 40);
}

/**
 * Keyframes without a list of properties get an empty one, which the timeline takes as setting all
 * properties.
 */
function readKeyframes(
  value: unknown,
  layerId: string,
  type: LayerType,
  hold: DesignerLayer['states']['hold'],
  total: number,
): DesignerKeyframe[] {
  // A keyframe that gives only some properties takes the others from the hold of its layer.
  const fallback = inheritedState(hold, type);
  // Ids follow the place in the input, not the time, and entries that are no records leave a gap
  // in the numbers.
  const keyframes = listOf(value, 500).map(
    (input, i) =>
      isRecord(input) && {
        id: `${layerId}-kf-${i + 1}`,
        time: limited(input.time, 0, total, 0),
        state: isRecord(input.state) ? readState(input.state, fallback) : hold,
        properties: readProperties(input.properties),
        easing: readEasing(input.easing),
        label: asText(input.label).slice(0, 40),
      },
  );
  // The sort is stable, so keyframes at the same time keep their order; this matters, since the
  // later one sets the value from that time on.
  return keyframes.filter((keyframe) => keyframe !== false).sort((a, b) => a.time - b.time);
}

function readEasing(value: unknown): Easing {
  // A copy, so that a change to one layer's curve doesn't reach the shared default.
  if (!Array.isArray(value) || value.length !== 4) return [...DEFAULT_EASING];
  // The numbers are a cubic Bézier curve. Its x values are times and stay within 0 and 1, so that
  // there is one progress for each moment; its y values may go beyond, which lets a movement
  // overshoot. A bad number falls back alone, not the whole curve.
  const [x1, y1, x2, y2] = DEFAULT_EASING;
  return [
    limited(value[0], 0, 1, x1),
    limited(value[1], -2, 2, y1),
    limited(value[2], 0, 1, x2),
    limited(value[3], -2, 2, y2),
  ];
}

/** A plate is always painted just under its text. */
export function withPlatesUnderTexts(layers: DesignerLayer[]): DesignerLayer[] {
  // The loop goes over the original list while this copy is rearranged, so no text is skipped or
  // met twice.
  const ordered = [...layers];
  for (const text of layers) {
    // Without an active plate this is empty, which matches no `layer-n` id.
    const plate = text.dynamicBackground?.enabled ? text.dynamicBackground.targetLayerId : '';
    const from = ordered.findIndex(({ id, type }) => id === plate && type === 'rect');
    if (from < 0) continue;
    // Taken out first, so that the `indexOf` below already counts without it. From text, rectangle
    // the list becomes text, then rectangle, text. Ids stay with their layers, so `layer-2` may
    // now come first.
    const [rectangle] = ordered.splice(from, 1);
    ordered.splice(ordered.indexOf(text), 0, rectangle!);
  }
  return ordered;
}

/**
 * A group needs an id and at least two different layers that exist; otherwise it is dropped
 * silently.
 */
function readGroups(value: unknown, ids: Map<string, string>): DesignerGroup[] {
  return listOf(value, 100)
    .filter(isRecord)
    .filter((group) => Array.isArray(group.ids))
    .map((group) => readGroup(group, ids))
    .filter((group) => group.id && group.ids.length > 1);
}

function readGroup(group: Input, ids: Map<string, string>): DesignerGroup {
  // Unknown ids and entries that are no text turn into an empty list, which `flatMap` removes. The
  // `Set` below counts a repeated layer once, so `['a', 'a']` is no group.
  const members = (group.ids as unknown[]).flatMap((id) => (typeof id === 'string' && ids.get(id)) || []);
  return {
    id: asText(group.id).slice(0, 96),
    name: (asText(group.name) || 'Group').slice(0, 80),
    ids: [...new Set(members)],
  };
}
