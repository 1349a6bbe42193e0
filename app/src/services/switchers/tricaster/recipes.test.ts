/*
 * Checks how recorded recipes are filled in for one fixed layout of two halves. A base recipe
 * binds all that `filled` demands, and each case changes one thing about it, so a failure points
 * to a single rule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalize } from '../../../../shared/visualLayouts.ts';
import { filled, type LayoutRecipe } from './recipes.ts';

const model = normalize({ layout: 'halves', sources: { input1: 'input1', input2: 'input2' }, background: 'black' });
/**
 * The percent sign stands for the area. Position is bound in two different units on purpose,
 * pixels across and a fraction down, as either may be used.
 */
const AREA =
  'X={{%.x}} Y={{%.centerYFraction}} S={{%.scaleX}},{{%.scaleY}} C={{%.cropLeft}},{{%.cropRight}},{{%.cropTop}},{{%.cropBottom}}';
const everything = {
  sources: '{{input1}} {{input2}} {{background}}',
  one: AREA.replaceAll('%', 'area1'),
  two: AREA.replaceAll('%', 'area2'),
};
/**
 * `params` adds to or replaces single parameters, whereas `command` replaces whole fields such as
 * the name or the delay.
 */
const recorded = (params: object, command: object = {}): LayoutRecipe => ({
  output: 'me1',
  commands: [{ name: 'me1_place', params: { ...everything, ...params }, ...command }],
});

test('a recorded recipe gets the sources and the geometry of each layout', () => {
  // `wide` shows the arithmetic of a binding: 0.25 * 39 - 10 = -0.25.
  const [command] = filled(
    recorded({ wide: { value: '{{area2.cropLeft}}', scale: 39, offset: -10, precision: 2 }, depth: 2 }),
    model,
  );
  assert.deepEqual(Object.fromEntries(command!.query), {
    name: 'me1_place',
    sources: 'input1 input2 black',
    one: 'X=0 Y=0.5 S=1,1 C=0.25,0.25,0,0',
    two: 'X=960 Y=0.5 S=1,1 C=0.25,0.25,0,0',
    wide: '-0.25',
    depth: '2',
  });
});

test('a recorded recipe touches its own output only, and nothing that it would leave as it is', () => {
  // The limits are tested one step beyond: 13 decimals where 12 are allowed, 2001 ms where 2000
  // are. `{{ x }}` fails differently from `{{area3.x}}` because the blanks keep it from being read
  // as a placeholder at all.
  const cases: [LayoutRecipe, RegExp][] = [
    [recorded({}, { name: 'main_a_row_named_input' }), /must target only the mapped layout output/],
    [recorded({ name: 'x' }), /Invalid recorded command parameter/],
    [recorded({ value: '{{area3.x}}' }), /Unknown layout placeholder: area3\.x/],
    [recorded({ value: '{{ x }}' }), /Unknown source placeholder/],
    [recorded({ value: { value: '{{input1}}' } }), /Invalid numeric geometry binding/],
    [recorded({ value: { value: '{{area1.x}}', precision: 13 } }), /Invalid numeric geometry binding/],
    [recorded({}, { delayMs: 2001 }), /Invalid command settling time/],
    [recorded({ sources: '{{input1}} {{input2}}' }), /must bind \{\{background\}\}/],
    [recorded({ two: '' }), /must apply Torva position, size and all crop dimensions for area2/],
    [{ output: 'me1', commands: [] }, /Invalid recorded layout commands/],
  ];
  for (const [recipe, message] of cases) assert.throws(() => filled(recipe, model), message);
});
