/*
 * Plans how a saved composition is recalled with new sources; it sends nothing itself. The
 * composition is loaded on its own M/E, copied to PREVIZ and given its sources there, then copied
 * to the output M/E, where the same sources are set again. Both sets of assignments are also
 * returned on their own, so that whoever runs the plan can read them back and repeat the ones that
 * were lost.
 */
import type { PipState, PresetInputRow, TricasterCapabilities } from '../../../../shared/switchers.ts';
import { asText, recordOf } from '../../../utils/looseValues.ts';
import {
  assertDiscovered,
  commandOf,
  destinationOf,
  findOffAir,
  routeOf,
  type ShortcutAssignment,
  type ShortcutCommand,
  sourceIdsOf,
  type VisualLayoutPlan,
} from './layoutPlan.ts';
import type { SwitcherState } from './liveState.ts';

/**
 * Tested after lowering, so a request for "V2" passes as v2, while v9 is refused.
 */
const IS_OUTPUT = /^v[1-8]$/;
/**
 * Stands in when a composition doesn't list its rows: input1 goes to row a and input2 to row b.
 */
const TWO_ROWS: Pick<PresetInputRow, 'row' | 'layer'>[] = [{ row: 'a' }, { row: 'b' }];

/** A layer of the composition and the source it gets. */
interface Layer {
  row: string;
  /**
   * The number of an overlay; when it is set, the row plays no part in the control's name.
   */
  layer?: number;
  source: string;
}

/** Recalls a saved composition where nobody sees it, gives its layers their sources, and copies it to its output. */
export function buildPipStatePlan(
  request: Record<string, unknown>,
  capabilities: TricasterCapabilities,
  switcherState: SwitcherState | null,
): VisualLayoutPlan {
  const destination = destinationOf(request.destination);
  assertDiscovered(capabilities);
  const { pipStates, layoutOutputs } = capabilities;
  const chosen = pipStates.find(({ id }) => id === request.pipState);
  if (!chosen) throw new Error('The selected PIP State is no longer available on this TriCaster.');
  const wanted = [...Object.values(recordOf(request.sources)), request.background].map(asText);
  // The chosen composition comes first among its equals and wins when they are equally free. If
  // all of them are on air it is planned all the same, and the check before sending has to stop
  // it.
  const state = findOffAir(equalTo(chosen, pipStates), ({ output }) => output, wanted, switcherState) ?? chosen;
  const stateOutputs = pipStates.map(({ output }) => output);
  const outputs = layoutOutputs.length > 0 ? layoutOutputs.map(({ id }) => id) : stateOutputs;
  // Without a requested output the composition stays on the M/E that it is recalled on.
  const output = (asText(request.output) || state.output).toLowerCase();
  if (!IS_OUTPUT.test(output) || !outputs.includes(output)) {
    throw new Error('Choose an available output M/E for the PIP State.');
  }
  const available = sourceIdsOf(capabilities);
  const layers = layersOf(state, request, available);
  // An M/E that shows itself can't give the intended picture, so this is refused before anything
  // is sent.
  if (layers.some(({ source }) => source === output)) {
    throw new Error('A PIP State cannot use its own output as a source.');
  }
  // The same layers are named twice, once for each target: row b becomes previz_b_row_named_input
  // here and v2_b_row_named_input for the output v2.
  const onPreviz = layers.map((layer) => assignmentOn('previz', layer));
  const onOutput = layers.map((layer) => assignmentOn(output, layer));
  return {
    layout: state.id,
    destination,
    output,
    commands: [
      commandOf(`show_${state.output}_tab`, {}, 100),
      commandOf(`${state.output}_${state.recallShortcut}`, { value: String(state.index) }, 1000),
      commandOf('copy_me_to_previz', {}, 350),
      ...assigned(onPreviz, 150),
    ],
    native: false,
    knownSources: [...available, ...layoutOutputs.map(({ id }) => id), ...stateOutputs],
    protectedOutputs: [state.output, output],
    route: routeOf(output, destination),
    sourceAssignments: onPreviz,
    outputAssignments: onOutput,
    transferCommands: [
      commandOf(`show_${output}_tab`, {}, 100),
      commandOf('copy_previz_to_me', {}, 350),
      ...assigned(onOutput, 100),
    ],
  };
}

/** Often the same composition is saved on several M/Es. */
const equalTo = (chosen: PipState, all: PipState[]): PipState[] => [
  chosen,
  ...all.filter(({ layoutSignature }) => layoutSignature && layoutSignature === chosen.layoutSignature),
];

function layersOf(state: PipState, request: Record<string, unknown>, available: string[]): Layer[] {
  const sources = recordOf(request.sources);
  const labels = recordOf(request.sourceLabels);
  // The error names the source as the operator knows it: by its label, else by its id, else by its
  // place, such as "Input 2".
  const sourceOf = (key: string, id: unknown, name: string): string => {
    const source = asText(id);
    if (available.includes(source)) return source;
    throw new Error(`${asText(labels[key]) || source || name} — unavailable`);
  };
  // Sources are matched by position and not by row letter: a composition whose only input row is b
  // takes the source of input1.
  const inputs = (state.inputRows ?? TWO_ROWS).map(({ row, layer }, index) => {
    const key = `input${index + 1}`;
    return { row, layer, source: sourceOf(key, sources[key], `Input ${index + 1}`) };
  });
  const background = { row: state.backgroundRow ?? 'c', layer: state.backgroundLayer };
  return [...inputs, { ...background, source: sourceOf('background', request.background, 'Background') }];
}

/**
 * Layer 2 on v2 gives v2_dsk2_select_named_input; without a layer, row a gives
 * v2_a_row_named_input.
 */
function assignmentOn(target: string, { row, layer, source }: Layer): ShortcutAssignment {
  const name = layer ? `${target}_dsk${layer}_select_named_input` : `${target}_${row}_row_named_input`;
  return { name, value: source };
}

/** Gives the layers their sources. Those of overlays are then made visible: their usual control only toggles. */
function assigned(assignments: ShortcutAssignment[], delayMs: number): ShortcutCommand[] {
  const last = assignments.length - 1;
  // Cuts v2_dsk2_select_named_input down to v2_dsk2. Names of plain rows don't match and add
  // nothing, so only overlays get the two extra shortcuts.
  const keys = assignments.flatMap(({ name }) => /^.+_dsk\d(?=_select_named_input$)/.exec(name) ?? []);
  return [
    ...assignments.map(({ name, value }, index) => commandOf(name, { value }, index === last ? 0 : delayMs)),
    ...keys.flatMap((key) => [commandOf(`${key}_select_fade`), commandOf(`${key}_value`, { value: '1' }, 100)]),
  ];
}
