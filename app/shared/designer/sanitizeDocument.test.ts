/*
 * Pins down what the sanitizer makes of loose input: which values it fills in, limits, drops or
 * renames, and which input it refuses with an error. Most tests hand it a fragment and read the
 * rebuilt document, through two helpers that supply the title and wrap a single layer. Template
 * addresses are tested by themselves, and there a refusal is an empty string instead of an error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MOST_LAYERS } from './document.ts';
import { sanitizeDesignerDocument, sanitizeTemplateResource } from './sanitizeDocument.ts';

const sanitized = (input: object) => sanitizeDesignerDocument(input, 'Guest');
const layerOf = (layer: object) => sanitized({ layers: [layer] }).layers[0]!;

test('a document is rebuilt whole from next to nothing, and is the same when it is read again', () => {
  const document = sanitized({
    layers: [{ type: 'text', name: 'Name', dynamicBackground: null, timelineKeyframes: [null, 3] }],
  });
  assert.deepEqual(document.durations, { start: 600, hold: 3000, end: 500 });
  assert.equal(document.description, 'Created in Torva OGRAPH Designer: Guest');
  assert.deepEqual(document.sourcePlacement, { x: 0, y: 0, origin: 'top-left' });
  assert.deepEqual(document.layers[0]!.timelineKeyframes, []);
  // A property added to or taken from the layer state changes this count.
  assert.equal(Object.keys(document.layers[0]!.states.hold).length, 35);
  // Going through JSON gives the second reading only what survives being saved as text; ids, order
  // and numbers must then come out unchanged.
  assert.deepEqual(sanitizeDesignerDocument(JSON.parse(JSON.stringify(document)), 'Guest'), document);
});

test('absurd numbers land in their range, and what is no number takes the default', () => {
  const { states, timelineKeyframes, dynamicBackground } = layerOf({
    type: 'text',
    states: {
      hold: { x: 1e300, width: '0', height: ' 70 ', opacity: 'NaN', fontSize: null, roundness: {}, fadeAmount: 50 },
    },
    timelineKeyframes: [
      { time: 99_999, easing: [2, 5, -1, 0.5] },
      { time: -1, easing: [1, 1] },
    ],
    dynamicBackground: { minWidth: 1200 },
  });
  // Only the hold was given, so reading the end also shows that it takes its values from there.
  const { x, width, height, opacity, fontSize, roundness, fadeAmount } = states.end;
  // Text counts as a number where it reads as one: ' 70 ' gives 70 and '0' is raised to 1, while
  // 'NaN' and an object take the defaults 100 and 8.
  assert.deepEqual([x, width, height, opacity, fontSize, roundness, fadeAmount], [100_000, 1, 70, 100, 1, 8, 49.5]);
  // The ids follow the order of the input and the list follows time, so the second keyframe comes
  // first. 99,999 is cut to the end of the timeline, 600 + 3000 + 500 = 4100. An easing with too
  // few numbers is replaced whole, one with four is limited number by number.
  assert.deepEqual(
    timelineKeyframes.map(({ id, time, easing }) => [id, time, easing]),
    [
      ['layer-1-kf-2', 0, [0.22, 0.8, 0.22, 1]],
      ['layer-1-kf-1', 4100, [1, 2, 0, 0.5]],
    ],
  );
  // The largest width was not given and must not come out below the smallest.
  assert.equal(dynamicBackground!.maxWidth, 1200);
});

test('a keyframe takes from the hold what it lacks, but neither shadows, nor font file, nor text progress', () => {
  const hold = { x: 7, textProgress: 30, fontFile: 'a.woff2', dropShadowEnabled: true, dropShadowBlur: 9 };
  const { state } = layerOf({ type: 'text', states: { hold }, timelineKeyframes: [{ state: { y: 1 } }] })
    .timelineKeyframes[0]!;
  // The blur of the shadow does come from the hold; it is the switch that stays off.
  assert.deepEqual(
    [state.x, state.y, state.dropShadowBlur, state.dropShadowEnabled, state.fontFile, state.textProgress],
    [7, 1, 9, false, '', 100],
  );
});

test('plates lie just under their texts, and references follow the new ids', () => {
  const { layers, groups } = sanitized({
    layers: [
      { id: 'plate', type: 'rect' },
      { id: 'logo', type: 'ellipse' },
      { id: 'name', type: 'text', dynamicBackground: { enabled: true, targetLayerId: 'plate' } },
      { type: 'text', dynamicBackground: { enabled: true, targetLayerId: 'gone' } },
    ],
    groups: [
      { id: 'both', ids: ['name', 'plate', 'name', 'gone'] },
      { id: 'one', ids: ['name', 'gone'] },
    ],
  });
  // Ids are given by place in the input before the plate moves up under its text, which is why
  // layer-2 comes first.
  assert.deepEqual(
    layers.map(({ id }) => id),
    ['layer-2', 'layer-1', 'layer-3', 'layer-4'],
  );
  assert.equal(layers[2]!.dynamicBackground!.targetLayerId, 'layer-1');
  // A plate whose rectangle doesn't exist is switched off, and its text stays.
  assert.equal(layers[3]!.dynamicBackground!.enabled, false);
  // Repeated and unknown members are dropped first; the second group is then left with one member
  // and goes too.
  assert.deepEqual(groups, [{ id: 'both', name: 'Group', ids: ['layer-3', 'layer-1'] }]);
});

test('footage sets the length of the timeline', () => {
  const footage = (referenceVideo: object) => ({
    type: 'video',
    referenceVideo: { connectionId: 'c', path: 'take.mov', ...referenceVideo },
  });
  const long = footage({ start: 1000, sourceDuration: 5000, trimStart: 500, trimEnd: 500 });
  // The clip shows 5000 - 500 - 500 = 4000 from 1000 on, so it ends at 5000; less 600 and 500, the
  // hold gets 3900.
  assert.deepEqual(sanitized({ layers: [long] }).durations, { start: 600, hold: 3900, end: 500 });
  const short = sanitized({ layers: [footage({ sourceDuration: 400 })] });
  // Footage shorter than the usual start leaves nothing for the hold and the end.
  assert.deepEqual(short.durations, { start: 400, hold: 0, end: 0 });
  assert.equal(short.layers[0]!.referenceVideo!.preserveAlpha, true);
});

test('ten thousand layers are a hundred', () => {
  // Layers beyond the limit are cut off without an error.
  assert.equal(sanitized({ layers: Array(10_000).fill({ type: 'rect' }) }).layers.length, MOST_LAYERS);
});

test('what can never become a graphic is refused, with the layer at fault', () => {
  const field = (fieldName: string) => ({ type: 'text', name: 'Name', editableField: true, fieldName });
  // Each case holds the input, the message and, where one layer is to blame, its number counted
  // from 1. A name used twice is blamed on the second layer, and ' a ' counts as 'a'.
  const cases: [unknown, string, number?][] = [
    [null, 'Designer document is required.'],
    [{ layers: [] }, 'Designer document must contain at least one layer.'],
    [{ layers: [{ type: 'rect' }, null] }, 'Layer 2 has an unsupported type.', 2],
    [{ layers: [field('9lives')] }, 'Layer "Name" needs a valid OGRAPH field name.', 1],
    [{ layers: [field('placement')] }, 'Layer "Name" needs a valid OGRAPH field name.', 1],
    [{ layers: [field('__proto__')] }, 'Layer "Name" needs a valid OGRAPH field name.', 1],
    [{ layers: [field('a'), field(' a ')] }, 'OGRAPH field name "a" is used more than once.', 2],
    [{ layers: [{ type: 'template', templateSrc: '/api' }] }, 'Layer "1" has an invalid source template URL.', 1],
    [
      { layers: [{ type: 'video', referenceVideo: { connectionId: 'c', path: 'blob:x', sourceDuration: 9 } }] },
      'Reference video 1 needs a saved Media Library source and valid trim timing.',
      1,
    ],
  ];
  for (const [input, message, layer] of cases) {
    // The layer is compared only where a case names one; for the others the error may carry
    // anything there.
    assert.throws(() => sanitizeDesignerDocument(input, 'Guest'), { message, ...(layer && { layer }) });
  }
});

test('a nested template is one of this system', () => {
  const page = '/OgrafRuntime.html?manifest=%2FUserTemplates%2F12%2Fx%2Fmanifest.ograf.json';
  // The runtime page passes only with the second argument set; the same address is refused in the
  // loop below without it.
  assert.equal(sanitizeTemplateResource(page, true), page);
  const path = '/usertemplates/12/x/wrapper.html';
  assert.equal(sanitizeTemplateResource(path), path);
  // Steps up out of the template folder are refused both as plain dots and percent-encoded in
  // mixed case.
  for (const other of [
    page,
    '/api/templates',
    'https://a.test/templates/x',
    '/templates/../api',
    '/templates/%2e%2E/api',
  ]) {
    // The address is passed as the message, so a failure tells which one got through.
    assert.equal(sanitizeTemplateResource(other), '', other);
  }
});
