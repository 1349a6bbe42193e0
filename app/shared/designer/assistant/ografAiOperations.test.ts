/*
 * Runs whole batches through apply and checks the resulting documents, mostly by reading a layer's
 * state at chosen times. The tests share one small document with a plate, a text and an image,
 * built afresh for each run unless a test hands in its own. Four tests follow the results of valid
 * batches; the last gathers batches that must be refused, each with the words expected in the
 * error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DesignerDocument } from '../document.ts';
import { emptyDocument, newLayer } from '../newLayer.ts';
import { sanitizeDesignerDocument } from '../sanitizeDocument.ts';
import { stateOf } from '../tracks.ts';
import type { AiOperation } from './commands.ts';
import { blankLayer } from './newLayers.ts';
import { apply } from './ografAiOperations.ts';

/**
 * Serves both as the style given to the plate and as the position and size expected back.
 */
const MOVED = { x: 500, y: 800, width: 400, height: 60 };

/** A plate with its text, and a logo. */
function lowerThird(): DesignerDocument {
  const empty = emptyDocument();
  const plate = newLayer(empty, 'rect', { x: 80, y: 830, width: 600, height: 100 }, { id: 'plate' });
  const name = newLayer(empty, 'text', { x: 112, y: 844, width: 500 }, { id: 'name', fieldName: 'name' });
  const logo = newLayer(empty, 'image', { x: 1700, y: 60 }, { id: 'logo' });
  return { ...empty, layers: [plate, name, logo] };
}

/**
 * Operations are unknown so that malformed ones can be passed as well. The default document is
 * built on each call, so no run sees the changes of another.
 */
const run = (operations: unknown[], selection: string[] = [], document = lowerThird()) =>
  apply(document, { summary: 'Done.', operations }, selection, blankLayer);
const layer = (document: DesignerDocument, id: string) => document.layers.find((one) => one.id === id)!;
/**
 * Reads what a layer looks like at a time in milliseconds from the start of the whole timeline,
 * not of a phase.
 */
const at = ({ durations, ...document }: DesignerDocument, id: string, time: number) =>
  stateOf(layer({ durations, ...document }, id), { time, durations });

test('a batch draws, changes, moves, groups and restacks, and gives a graphic that can be saved', () => {
  // The operations lean on each other: role and dot are created first and then named in the order,
  // which has to list all five layers.
  const after = run([
    {
      type: 'create',
      id: 'role',
      layerType: 'text',
      name: 'Role',
      text: 'Guest',
      fieldName: 'role',
      style: { x: 112, y: 940, fontSize: 30, fill: '#ffcc00', fontFamily: 'Noto Sans' },
    },
    { type: 'create', id: 'dot', layerType: 'rect', name: 'Dot', style: { width: 100, height: 50, radius: 10 } },
    { type: 'update', id: 'plate', style: { fill: '#102030', width: 700 }, name: 'Back' },
    { type: 'move', ids: ['plate', 'name'], dx: 20, dy: -10 },
    { type: 'group', id: 'third', name: 'Lower third', ids: ['plate', 'name'] },
    { type: 'group', id: 'again', name: 'Lower third', ids: ['name', 'plate'] },
    { type: 'order', ids: ['dot', 'plate', 'name', 'role', 'logo'] },
  ]);
  assert.deepEqual(
    after.layers.map(({ id }) => id),
    ['dot', 'plate', 'name', 'role', 'logo'],
  );
  // The second group has the same members in another order, so it only renames the first. The id
  // third stays and again never appears.
  assert.deepEqual(after.groups, [{ id: 'third', name: 'Lower third', ids: ['plate', 'name'] }]);
  // The move adds 20 and -10 to the plate's 80 and 830, giving 100 and 820; the width of 700 comes
  // from the update.
  const { x, y, width, fill } = at(after, 'plate', 1000);
  assert.deepEqual({ x, y, width, fill }, { x: 100, y: 820, width: 700, fill: '#102030' });
  assert.equal(at(after, 'role', 1000).fontFile, 'noto-sans.css');
  // A radius of 10 on a rect of 100 by 50 is 40 percent of half its shorter side, 25.
  assert.equal(at(after, 'dot', 1000).roundness, 40);
  const total = 4100;
  // No animation was asked for, yet the layer is invisible at both ends of the timeline.
  assert.deepEqual([at(after, 'dot', 0).opacity, at(after, 'dot', total).opacity], [0, 0], 'comes and goes by itself');
  // Only the two texts carry a field name; filter(Boolean) drops the empty ones of the other
  // layers.
  const saved = sanitizeDesignerDocument(after, 'Guest');
  assert.deepEqual(saved.layers.map(({ fieldName }) => fieldName).filter(Boolean), ['name', 'role']);
});

test('presets live side by side, make room for themselves, and leave the hold as it was', () => {
  // The logo is selected because the image may only be changed when it is. Its turn during the
  // hold is there to show that the second batch leaves it alone.
  const before = run(
    [{ type: 'tween', id: 'logo', phase: 'hold', frames: frames('rotation', [0, 0], [1000, 90]) }],
    ['logo'],
  );
  const after = run(
    [
      {
        type: 'animate',
        id: 'name',
        phase: 'intro',
        kind: 'slide',
        direction: 'up',
        duration: 800,
        delay: 400,
        distance: 50,
      },
      { type: 'animate', id: 'name', phase: 'intro', kind: 'scale', duration: 300 },
      { type: 'animate', id: 'name', phase: 'outro', kind: 'slide', direction: 'left', duration: 900 },
      { type: 'tween', id: 'name', phase: 'outro', frames: frames('opacity', [0, 0], [700, 0]), easing: 'linear' },
    ],
    [],
    before,
  );
  // The first intro needs 400 + 800 = 1200 ms, and the later one of 300 doesn't shrink that. The
  // outro slide needs 900, which also has room for the tween of 700.
  assert.deepEqual(after.durations, { start: 1200, hold: 3000, end: 900 });
  // The same moment, the start of the hold, lies at 600 before the batch and at 1200 after it.
  const held = at(before, 'name', 600);
  assert.deepEqual(at(after, 'name', 1200), held);
  // 4200 is 1200 + 3000, the end of the hold. The opacity tween begins with 0 at that very time,
  // yet the held opacity has to win.
  assert.deepEqual(at(after, 'name', 4200), held, 'an outro starts from what the hold shows');
  // Moving up means coming from below, hence a larger y. The first frame stands at 400, so this
  // also checks that its look applies before the delay is over.
  assert.equal(at(after, 'name', 0).y, held.y + 50);
  // The scale names no fromScale, so 0.8 applies. Slide and scale change different properties and
  // therefore both remain.
  assert.equal(at(after, 'name', 0).fontSize, held.fontSize * 0.8);
  // 5100 is 1200 + 3000 + 900, the end of the timeline.
  assert.ok(at(after, 'name', 5100).x + held.width <= 0, 'gone beyond the edge');
  const turned = (document: DesignerDocument, time: number) =>
    at(document, 'logo', document.durations.start + time).rotation;
  // Times count from the start of the hold, which the longer intro has pushed back. The logo's
  // keys must have gone along, although no operation named it.
  for (const time of [-100, 0, 500, 1000, 3000]) assert.equal(turned(after, time), turned(before, time), `${time} ms`);
});

/**
 * Makes one frame per pair of time and value, all for the same style key.
 */
const frames = (key: string, ...values: [time: number, value: number][]) =>
  values.map(([time, value]) => ({ time, style: { [key]: value } }));

test('a chart shows each value on one scale, and stands on one line', () => {
  const bars = [40, 20, 15, 15].map((value, i) => ({ value, color: '#336699', ...(i === 0 && { label: 'Nord' }) }));
  const after = run([
    { type: 'barChart', id: 'votes', bars },
    { type: 'update', id: 'votes_value_2', text: '21 %' },
  ]);
  const heights = [1, 2, 3, 4]
    .map((n) => at(after, `votes_bar_${n}`, 1000))
    .map(({ y, height }) => [height, y + height]);
  // Each unit of value is 6 high: 40 gives 240, 20 gives 120 and 15 gives 90. Top plus height is
  // 810 for all of them, the common base line.
  assert.deepEqual(heights, [
    [240, 810],
    [120, 810],
    [90, 810],
    [90, 810],
  ]);
  // A label stands on a second line below the percentage. The second text was replaced by an
  // update that addresses a layer the chart made one operation earlier.
  assert.deepEqual(
    [layer(after, 'votes_value_1').content, layer(after, 'votes_value_2').content],
    ['40 %\nNord', '21 %'],
  );
  // Four bars, each with a text for its value.
  assert.equal(after.groups[0]!.ids.length, 8);
});

test('a plate that is moved takes its text along', () => {
  const document = lowerThird();
  const text = layer(document, 'name');
  // Ties the text to the plate. Changing it in place is fine because this document belongs to this
  // test alone.
  text.dynamicBackground = { ...text.dynamicBackground!, enabled: true, targetLayerId: 'plate' };
  const twice = run([{ type: 'move', ids: ['plate', 'name'], dx: 10, dy: 0 }], [], document);
  assert.equal(at(twice, 'name', 1000).x, at(document, 'name', 1000).x + 10, 'not once for each of them');
  // The update names only the plate, so the text has to follow from the link between them.
  const after = run([{ type: 'update', id: 'plate', style: MOVED }], [], document);
  const { x, y } = at(after, 'name', 1000);
  const { minWidth, minHeight, paddingX, paddingY } = layer(after, 'name').dynamicBackground!;
  // Taking the padding off the text's position gives that of the plate, which must be exactly what
  // was asked for.
  assert.deepEqual({ x: x - paddingX, y: y - paddingY, width: minWidth, height: minHeight }, MOVED);
});

test('a batch that breaks a rule is refused in words that tell which', () => {
  // Sound starting points, apart from the chart's value of 140; the cases spread them and spoil
  // one thing at a time.
  const rect = { type: 'create', id: 'a', layerType: 'rect', name: 'A', style: {} };
  const tween = { type: 'tween', id: 'name', phase: 'hold' };
  const chart = { type: 'barChart', id: 'c', bars: [{ value: 140, color: '#000000' }] };
  // A case without a selection passes undefined, so run falls back to an empty one.
  const cases: [refused: RegExp, operations: object[], selection?: string[]][] = [
    [/width "80%".+JSON number from 1 to 10000/, [{ ...rect, style: { width: '80%' } }]],
    [/width 0/, [{ ...rect, style: { width: 0 } }]],
    [/fontsize.+no such key/, [{ ...rect, style: { fontsize: 10 } }]],
    [/fill "red"/, [{ ...rect, style: { fill: 'red' } }]],
    [/id must be a string/, [{ ...rect, id: null }]],
    [/no field "rotate"/, [{ ...rect, rotate: 1 }]],
    [/type "delete"/, [{ type: 'delete', id: 'name' }]],
    [/identifier "1a"/, [{ ...rect, id: '1a' }]],
    [/"a" is taken/, [rect, rect]],
    [/identifier of no layer/, [{ type: 'update', id: 'nobody' }]],
    [
      /is a group: address its layers plate, name/,
      [group('g'), { type: 'animate', id: 'g', phase: 'intro', kind: 'fade', duration: 1 }],
    ],
    [/"g" is taken/, [group('g'), { ...group('g'), ids: ['name', 'logo'] }]],
    [/outside selection/, [{ type: 'update', id: 'name' }], ['plate']],
    [/outside selection/, [rect], ['plate']],
    [/only when the user has selected it/, [{ type: 'move', ids: ['logo'], dx: 1, dy: 1 }]],
    [/fieldName "name" is taken/, [{ ...rect, layerType: 'text', fieldName: 'name' }]],
    [/"constructor" can't be a fieldName/, [{ type: 'update', id: 'name', fieldName: 'constructor' }]],
    [/each of the 3 layers once/, [{ type: 'order', ids: ['plate', 'name'] }]],
    [/increasing times/, [{ ...tween, frames: frames('x', [5, 1], [5, 2]) }]],
    [/radius can't be tweened/, [{ ...tween, frames: frames('radius', [0, 1], [5, 2]) }]],
    [/same style keys/, [{ ...tween, frames: [...frames('x', [0, 1]), ...frames('y', [5, 1])] }]],
    [/hold region has a duration of 3000/, [{ ...tween, frames: frames('x', [0, 1], [3001, 2]) }]],
    [/value 140/, [chart]],
    [/31 new layers/, Array.from({ length: 31 }, (_, i) => ({ ...rect, id: `a${i}` }))],
    [/most operations are 100/, Array.from({ length: 101 }, () => ({ type: 'update', id: 'name' }))],
  ];
  // The pattern is matched against the error. The 31 creations all run and fail at the final
  // count, whereas 101 updates are refused before the first is performed.
  for (const [refused, operations, selection] of cases) assert.throws(() => run(operations, selection), refused);
  // Calls apply directly, since run would add the summary whose absence is tested.
  assert.throws(() => apply(lowerThird(), { operations: [] }, [], blankLayer), /summary/);
});

const group = (id: string): AiOperation => ({ type: 'group', id, name: 'G', ids: ['plate', 'name'] });
