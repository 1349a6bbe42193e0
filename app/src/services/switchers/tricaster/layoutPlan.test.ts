/*
 * Checks which output a layout is built on, which shortcuts a saved composition turns into, and
 * how reported values are compared with the planned ones. No switcher is needed: the helpers make
 * up its capabilities and its live state, and each test varies the overlays, the sources or the
 * outputs on offer. The nesting of M/Es in onAir decides most expected outputs, so changing it
 * shifts the results of several tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PipState, TricasterCapabilities } from '../../../../shared/switchers.ts';
import type { SwitcherState } from './liveState.ts';
import { buildLayoutPlan } from './TricasterLayoutAdapter.ts';
import { verifyNativeLayoutState } from './verifyLayout.ts';

const sources = (...ids: string[]) => ids.map((id) => ({ id, label: id.toUpperCase(), discovered: true }));
/**
 * Holds only part of the real capabilities, hence the cast. The outputs are also offered as
 * sources, which lets a test use an M/E as background.
 */
const capabilities = (outputs: string[], pipState: Partial<PipState> = {}) =>
  ({
    discovered: true,
    inputs: [],
    layoutSources: sources('input1', 'input2', 'ddr1', ...outputs),
    layoutOutputs: sources(...outputs),
    pipStates: [{ id: 'v1:emem:0', output: 'v1', index: 0, recallShortcut: 'load_from_emem', ...pipState }],
  }) as unknown as TricasterCapabilities;
/**
 * V3 holds V2, which holds V1, so an overlay of V3 puts all three on air. V4 and V5 hold each
 * other: a search through the contents must still come to an end.
 */
const onAir = (...overlays: string[]): SwitcherState => ({
  mainSource: 'INPUT1',
  previewSource: '',
  overlays: overlays.map((source, index) => ({ index, source, position: 1 })),
  mixEffects: { V1: ['INPUT1', 'INPUT2'], V2: ['BLACK', 'V1'], V3: ['V2'], V4: ['V5'], V5: ['V4'] },
});
const request = {
  layout: 'large-small',
  destination: 'preview',
  sources: { input1: 'input1', input2: 'input2' },
  background: 'ddr1',
};

test('a layout takes the first output that nobody sees', () => {
  assert.equal(buildLayoutPlan(request, capabilities(['v1', 'v2']), onAir('V1')).output, 'v2');
  // V1 is on air in all three cases. In the second v5 is out of sight, but no layout can be built
  // there, and the message differs accordingly.
  const cases: [string[], RegExp][] = [
    [['v1'], /Every native TriCaster layout output is currently live/],
    [['v1', 'v5'], /The mapped layout output is unavailable/],
    [[], /did not report native geometry controls/],
  ];
  for (const [outputs, message] of cases) {
    assert.throws(() => buildLayoutPlan(request, capabilities(outputs), onAir('V1')), message);
  }
});

test('what somebody has prepared on Preview stays as it is while another output is free', () => {
  const outputOf = (...outputs: string[]) =>
    buildLayoutPlan(request, capabilities(outputs), { ...onAir(), previewSource: 'V2' }).output;
  // V2 on Preview also holds V1, so both are spared while v3 is free. With only those two left,
  // the first is taken, as neither is on air.
  assert.deepEqual([outputOf('v1', 'v2', 'v3'), outputOf('v1', 'v2')], ['v3', 'v1']);
});

test('an M/E inside another one stays as it is while that one is seen', () => {
  const all = capabilities(['v1', 'v2', 'v3', 'v4']);
  const outputOf = (changed: object, ...overlays: string[]) =>
    buildLayoutPlan({ ...request, ...changed }, all, onAir(...overlays)).output;
  assert.equal(outputOf({}, 'V3'), 'v4');
  // V1 is seen only through V2 inside V3, yet asking for it by name is refused as well.
  assert.throws(() => outputOf({ output: 'v1' }, 'V3'), /PiP output V1 is live/);
  assert.equal(outputOf({ background: 'v1' }), 'v2');
  // The background v2 brings V1 with it, so v1 and v2 are both passed over.
  assert.equal(outputOf({ background: 'v2' }), 'v3');
  // With V1 to V3 on air only v4 remains, and that is the background itself.
  assert.throws(() => outputOf({ background: 'v4' }, 'V3'), /own output as a source/);
});

test('of equal compositions the one is recalled whose M/E nobody sees', () => {
  const { pipStates, ...rest } = capabilities(['v1', 'v2', 'v3']);
  const saved = (output: string, layoutSignature: string) => ({
    ...pipStates[0]!,
    id: output,
    output,
    layoutSignature,
  });
  const all = { ...rest, pipStates: [saved('v1', 'talk'), saved('v2', 'other'), saved('v3', 'talk')] };
  const outputOf = (pipState: string, ...overlays: string[]) =>
    buildLayoutPlan({ ...request, pipState }, all, onAir(...overlays)).output;
  // The overlay V2 also shows V1, so the equal composition on v3 steps in. The one on v2 has no
  // equal and is planned although it is live: planning doesn't refuse it.
  assert.deepEqual([outputOf('v1'), outputOf('v1', 'V2'), outputOf('v2', 'V2')], ['v1', 'v3', 'v2']);
});

test('the layers of a saved composition that are overlays are made visible', () => {
  const state = { inputRows: [{ row: 'b', layer: 2, label: 'Left' }], backgroundRow: 'a', backgroundLayer: 1 };
  const plan = buildLayoutPlan(
    { ...request, pipState: 'v1:emem:0', output: 'V2' },
    capabilities(['v1', 'v2'], state),
    null,
  );
  // The last source has no delay because the shortcuts that show the layers follow at once. Each
  // layer first selects a fade and then gets the value 1.
  assert.deepEqual(
    plan.transferCommands.map(({ query, delayMs }) => `${query} ${delayMs}`),
    [
      'name=show_v2_tab 100',
      'name=copy_previz_to_me 350',
      'name=v2_dsk2_select_named_input&value=input1 100',
      'name=v2_dsk1_select_named_input&value=ddr1 0',
      'name=v2_dsk2_select_fade 0',
      'name=v2_dsk2_value&value=1 100',
      'name=v2_dsk1_select_fade 0',
      'name=v2_dsk1_value&value=1 100',
    ],
  );
  // The M/E that the composition is recalled on is changed too, so it is protected along with the
  // output.
  assert.deepEqual(plan.protectedOutputs, ['v1', 'v2']);
});

test('what a switcher reports counts as the same in each of its ways', () => {
  const plan = buildLayoutPlan(request, capabilities(['v1']), onAir());
  // Plays the planned commands back as if the switcher had reported exactly these values; each
  // check then changes a few.
  const told = Object.fromEntries(plan.commands.map(({ query }) => [query.get('name')!, query.get('value') ?? '']));
  const textOf = (changed: object) => verifyNativeLayoutState(plan, { ...told, ...changed })?.text;
  // Capitals and a deviation of 0.01 are accepted, whereas the -14.5 below, half a unit off, is
  // not.
  assert.equal(textOf({ v1_a_scale_x: '0.34', v1_a_row_named_input: 'INPUT2', v1_b_position_x: '-15.01' }), undefined);
  assert.equal(textOf({ v1_b_position_x: '-14.5' }), 'v1_b_position_x: expected -15, TriCaster reports -14.5');
  assert.equal(textOf({ v1_c_scale_y: undefined }), 'v1_c_scale_y: state unavailable');
  assert.equal(verifyNativeLayoutState(plan, null)?.text, 'TriCaster did not return shortcut states');
});
