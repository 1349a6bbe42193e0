/*
 * Makes an empty document and new layers with names, identifiers and data fields that are still
 * free in it. A new layer starts from its type's defaults, takes the wanted look and then any
 * given fields, and gets an opacity fade at both ends unless it is footage. Nothing is added to
 * the document here: the caller receives the layer, and a second one made before the first is
 * inserted would get the same identifier.
 */
import {
  CANVAS,
  DEFAULT_DURATIONS,
  DEFAULT_EASING,
  type DesignerDocument,
  type DesignerDurations,
  type DesignerLayer,
  DYNAMIC_BACKGROUND_DEFAULTS,
  isFieldName,
  totalOf,
} from './document.ts';
import { type DesignerLayerState, defaultState, type LayerType, type StateProperty } from './layerState.ts';
import { type Key, tracksOf, withTracks } from './tracks.ts';

/**
 * A function, so that each document has its own lists and durations to change.
 */
export const emptyDocument = (): DesignerDocument => ({
  version: 1,
  name: '',
  description: '',
  ...CANVAS,
  background: 'transparent',
  sourcePlacement: { x: 0, y: 0, origin: 'top-left' },
  durations: { ...DEFAULT_DURATIONS },
  layers: [],
  groups: [],
});

export const TYPE_NAMES: Readonly<Record<LayerType, string>> = {
  text: 'Text',
  rect: 'Rectangle',
  ellipse: 'Ellipse',
  image: 'Image',
  template: 'Template',
  video: 'Footage',
};

export type Look = Partial<DesignerLayerState>;

/** A layer that the document doesn't have yet. It fades in and out, so that nothing stays behind. */
export function newLayer(
  document: DesignerDocument,
  type: LayerType,
  look: Look,
  given: Partial<DesignerLayer> = {},
): DesignerLayer {
  const hold = { ...defaultState(type), ...look };
  const name = freeName(document, TYPE_NAMES[type]);
  // `given` is spread last and so wins over everything here, even the identifier. The three states
  // are one and the same object: changing one in place would change all of them.
  const still: DesignerLayer = {
    id: freeId(document),
    name,
    autoName: true,
    type,
    visible: true,
    motionBlur: false,
    content: type === 'text' ? name : '',
    textAnimation: null,
    imageSrc: '',
    referenceVideo: null,
    templateSrc: '',
    templateManifestUrl: '',
    templateFields: [],
    sourceTemplateName: '',
    editableField: type === 'text',
    fieldName: type === 'text' ? freeField(document, name) : '',
    dynamicBackground: type === 'text' ? { ...DYNAMIC_BACKGROUND_DEFAULTS } : null,
    states: { start: hold, hold, end: hold },
    keyframes: {
      start: ['x', 'y', 'opacity'],
      hold: ['x', 'y', 'width', 'height', 'opacity', 'fill'],
      end: ['x', 'y', 'opacity'],
    },
    timelineKeyframes: [],
    easing: { start: [...DEFAULT_EASING], end: [...DEFAULT_EASING] },
    ...given,
  };
  // The fade rises to the opacity of the look, whatever states were given.
  return type === 'video' ? still : comingAndGoing(still, 'opacity', hold.opacity, document.durations);
}

/** Lets a property rise from nothing in the intro, and fall to nothing in the outro. */
export function comingAndGoing(
  layer: DesignerLayer,
  name: StateProperty,
  held: number,
  durations: DesignerDurations,
): DesignerLayer {
  const { start, hold, end } = durations;
  const key = (time: number, value: number): Key => ({ time, value, easing: [...DEFAULT_EASING], label: '' });
  // A part without length gets no keys, as both would fall on the same time. With 600, 3000 and
  // 500 the keys are at 0, 600, 3600 and 4100.
  const coming = start ? [key(0, 0), key(start, held)] : [];
  const going = end ? [key(start + hold, held), key(totalOf(durations), 0)] : [];
  if (!start && !end) return layer;
  // The new entry comes last in the map, so it replaces a track of the same name; the other tracks
  // stay.
  return withTracks(layer, new Map([...tracksOf(layer, durations), [name, [...coming, ...going]]]), durations);
}

export function freeId({ layers }: DesignerDocument): string {
  const taken = new Set(layers.map(({ id }) => id));
  return firstFree((n) => `layer-${n}`, taken);
}

/** "Text 2", where neither a layer nor a field is called so. */
function freeName({ layers }: DesignerDocument, name: string): string {
  // Field names count too, so that a new text's name also yields a free field: where a field
  // `text_1` exists, "Text 1" is skipped.
  const taken = new Set(layers.flatMap((layer) => [layer.name, fieldFrom(layer.name), layer.fieldName]));
  return firstFree((n) => `${name} ${n}`, { has: (each) => taken.has(each) || taken.has(fieldFrom(each)) });
}

/** A field name after any words that the document doesn't use yet. */
export function freeField({ layers }: DesignerDocument, words: string): string {
  const taken = new Set(layers.map(({ fieldName }) => fieldName));
  const plain = fieldFrom(words);
  // Words without a usable letter, or a reserved name such as "placement", fall back to `text`.
  const name = isFieldName(plain) ? plain : 'text';
  // Counting starts at 2, as the plain name is the first: `name`, then `name_2`.
  return taken.has(name) ? firstFree((n) => `${name}_${n + 1}`, taken) : name;
}

function fieldFrom(words: string): string {
  // NFKD parts accents from their letters, and each accent then becomes an underscore: "Café" ends
  // as `cafe`, but "Müller" as `mu_ller`.
  const plain = words.normalize('NFKD').toLowerCase().replace(/\W+/g, '_');
  // Leading digits go because a field name can't begin with one: "2 Names" becomes `names`.
  return plain.replace(/^[\d_]+|_+$/g, '').slice(0, 40);
}

/**
 * Takes the lowest free number, so a gap left by a deleted layer is filled again.
 */
function firstFree(nameOf: (n: number) => string, taken: Pick<ReadonlySet<string>, 'has'>): string {
  let n = 1;
  while (taken.has(nameOf(n))) n++;
  return nameOf(n);
}
