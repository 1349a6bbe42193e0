/*
 * Feeds short fragments of switcher documents to the parsers and compares what they read; no
 * switcher is involved. Several fragments are unclosed or hold ids out of range, and the rest of
 * them must still be read. The helpers `read`, `state` and `labels` build the documents and
 * shorten the results, so that most cases are pairs of input and expected output.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseTricasterSwitcherCapabilities } from './capabilities.ts';
import { normalizeTricasterInputId } from './inputs.ts';
import { parseSwitcherState } from './liveState.ts';

/**
 * `Desk` is what the model falls back on when no document tells one.
 */
const read = (...documents: string[]) => parseTricasterSwitcherCapabilities(documents, { id: 7, name: 'Desk' });
const state = (name: string, value: string) => `<shortcut_state name="${name}" value="${value}" />`;
const labels = (...documents: string[]) => read(...documents).inputs.map(({ label }) => label);

test('inputs are named as the operator named them, in whichever document', () => {
  const tally = `<tally>${[1, 2, 3].map((number) => `<column name="input${number}" />`).join('')}</tally>`;
  // Inputs may come from tally columns, elements or a bare count. A long name wins over a short
  // one, and `Input 2` and `input-02` are one input that keeps its first label. None of the three
  // ids in the last case counts, so the four of the guess appear.
  const cases: [string[], string[]][] = [
    [
      [tally, state('input2_long_name', 'Studio Camera') + state('input2_short_name', 'CAM2')],
      ['Input 1', 'Studio Camera', 'Input 3'],
    ],
    [
      [tally, state('input3_name', 'A &amp; B &#x2022;')],
      ['Input 1', 'Input 2', 'A & B •'],
    ],
    [['<input id="Input 2" long_name="Wide > all" /><input id="input-02" label="later" />'], ['Wide > all']],
    [["<switcher inputs='3'>"], ['Input 1', 'Input 2', 'Input 3']],
    [
      ['<input id="input0" /><input id="input101" /><input id=\'input7\' />'],
      ['Input 1', 'Input 2', 'Input 3', 'Input 4'],
    ],
  ];
  for (const [documents, expected] of cases) assert.deepEqual(labels(...documents), expected);
  assert.equal(read('<a input_count="250">').inputs.length, 100);
  // The number at the end decides, whatever stands before it, but 0 and 101 are out of range. A
  // name that goes on after the number isn't an id.
  const named = ['Input 3', 'input_3', 'INPUT-03', 'my input3', 'input0', 'input101', 'input3_long_name'];
  assert.deepEqual(named.map(normalizeTricasterInputId), ['input3', 'input3', 'input3', 'input3', '', '', '']);
});

test('a switcher that tells only what it is offers a guess', () => {
  // The guess fills `inputs` only: layouts get no sources that the switcher didn't name.
  const { discovered, model, inputs, layoutSources } = read('<product_name>Mini &amp; Co</product_name>');
  assert.deepEqual([discovered, model, inputs.length, layoutSources.length], [false, 'Mini & Co', 4, 0]);
  assert.equal(read().model, 'Desk');
  assert.equal(read("<info product_model='TC1' />").model, 'TC1');
});

test('layouts are built where layers can be placed, from everything that has a name', () => {
  // Native geometry needs all ten controls in both rows. They are given as `V6_…` here and must be
  // found as `v6`.
  const controls =
    'row_named_input position_x position_y scale_x scale_y crop_enable crop_left_value crop_right_value crop_up_value crop_down_value';
  const layers = ['a', 'b'].flatMap((row) => controls.split(' ').map((control) => state(`V6_${row}_${control}`, '0')));
  const { layoutOutputs, layoutSources } = read(
    [...layers, state('v6_long_name', 'No'), state('v2_long_name', 'Graphics'), state('ddr1_long_name', 'Clips')].join(
      '',
    ),
    '<input id="input1" /><source id="BFR3" />',
  );
  assert.deepEqual(
    layoutOutputs.map(({ id, label, nativeGeometry }) => [id, label, nativeGeometry]),
    [
      ['v2', 'Graphics', false],
      ['v6', 'V6', true],
    ],
  );
  // Inputs lead and outputs close the list, with the others between them as they were met. `bfr3`
  // has no label and shows its id; `V6` ignores the name `No`, as only `v1` to `v4` take theirs
  // from a state.
  assert.deepEqual(
    layoutSources.map(({ id, label }) => `${id} ${label}`),
    ['input1 Input 1', 'ddr1 Clips', 'bfr3 bfr3', 'v2 Graphics', 'v6 V6'],
  );
});

test('saved compositions are found in each of the ways that switchers tell them', () => {
  const found = (document: string) =>
    read(document).pipStates.map(({ id, label, recallShortcut }) => `${id} ${label} ${recallShortcut}`);
  // An unnamed bin still counts, so `Two Shot` is number 2. `Preset` without a number, memory 150
  // and output `v9` are dropped, and a comment alone proves that a state exists but doesn't name
  // it.
  const cases: [string, string[]][] = [
    [
      '<switcher name="V2"><comp_bins><compbin /><compbin name="Two Shot" /></comp_bins></switcher>',
      ['v2:2 Two Shot load_compbin'],
    ],
    ['<switcher name="v2"><comp_bins><compbin name="never ends" />', []],
    [
      state('v1_load_from_emem', '20:15|Preset2') + state('v2_load_from_emem', '20:15|Preset'),
      ['v1:emem:2 Preset2 load_from_emem'],
    ],
    [
      state('v3_mem_150_name', 'x') + state('v3_comp_name_4', 'Late') + state('v3_mem_2_comment', 'x'),
      ['v3:2 V3 · State 2 load_from_emem', 'v3:4 Late load_compbin'],
    ],
    ['<emem me="v1"><slot index="3" alias="Talk"></slot></emem>', ['v1:3 Talk load_from_emem']],
    [
      '<preset output="v4" slot="1" type="CompBin" name="Wall" /><preset output="v9" slot="1" />',
      ['v4:1 Wall load_compbin'],
    ],
  ];
  for (const [document, expected] of cases) assert.deepEqual(found(document), expected, document);
});

test('what is on air is read also from half a document', () => {
  // The position comes from the `tbar` that follows the overlay, and an empty one reads as 0. The
  // last overlay has none and is left out.
  const overlay = (attributes: string, position: string) =>
    `<overlay ${attributes} />\n<tbar position="${position}" />`;
  const overlays = [
    overlay('source="Gfx 1"', '0.5'),
    overlay('z_order_position="3" source="v2"', ''),
    '<overlay source="x" />',
  ].join('');
  assert.deepEqual(parseSwitcherState(`<switcher_update main_source="Input_1"><switcher_overlays>${overlays}`), {
    mainSource: 'INPUT1',
    previewSource: '',
    overlays: [
      { index: 0, source: 'GFX1', position: 0.5 },
      { index: 3, source: 'V2', position: 0 },
    ],
  });
});
