/*
 * Turns a request into a plan: the output to build on, the commands that fill it and the route
 * that shows it. A request with `pipState` takes its own way; the others are checked against what
 * was discovered before an output is chosen. Problems are thrown with a text for the operator,
 * before there is a plan to carry out.
 */
import type { TricasterCapabilities } from '../../../../shared/switchers.ts';
import { layouts, normalize, type VisualLayoutModel } from '../../../../shared/visualLayouts.ts';
import { isRecord } from '../../../utils/looseValues.ts';
import {
  assertDiscovered,
  destinationOf,
  findOffAir,
  liveSourcesIn,
  routeOf,
  sourceIdsOf,
  type VisualLayoutPlan,
} from './layoutPlan.ts';
import { normalizeSwitcherSource, type SwitcherState } from './liveState.ts';
import { buildPipStatePlan } from './pipStatePlan.ts';
import { filled, type LayoutRecipe, nativeRecipe } from './recipes.ts';

/** Plans a requested layout, or a saved composition with other sources; throws what the operator has to know. */
export function buildLayoutPlan(
  request: Record<string, unknown>,
  capabilities: TricasterCapabilities,
  state: SwitcherState | null,
): VisualLayoutPlan {
  if (request.pipState) return buildPipStatePlan(request, capabilities, state);
  if (!layouts.some(({ id }) => id === request.layout)) throw new Error('Unknown visual layout');
  const model = normalize(request);
  const destination = destinationOf(model.destination);
  assertDiscovered(capabilities);
  const available = sourceIdsOf(capabilities);
  assertAvailable(model, available);
  const recorded = recordedRecipe(model);
  // A recorded recipe names its own output. Without one, `freeOutput` chooses it, and refuses one
  // that is live.
  const recipe = recorded ?? nativeRecipe(freeOutput(model, capabilities, state));
  const output = String(recipe.output).toLowerCase();
  // A recorded output hasn't been matched with the sources yet: `V3` becomes `v3` and passes if
  // the switcher has it, `v9` never does.
  if (!/^(?:me[1-8]|v[1-4])$/.test(output) || !available.includes(output)) {
    throw new Error('The mapped layout output is unavailable');
  }
  // Compared in lower case, the form that `output` has by now; an output that contains itself
  // can't be built.
  if ([...Object.values(model.sources), model.background].includes(output)) {
    throw new Error('A layout cannot use its own output as a source');
  }
  return {
    layout: model.layout,
    destination,
    output,
    commands: filled({ ...recipe, output }, model),
    native: !recorded,
    knownSources: available,
    protectedOutputs: [output],
    route: routeOf(output, destination),
    sourceAssignments: [],
    outputAssignments: [],
    transferCommands: [],
  };
}

/**
 * The message takes the label, then the id, then the key, so that even a source without an id is
 * named somehow.
 */
function assertAvailable({ sources, background, sourceLabels }: VisualLayoutModel, available: string[]): void {
  for (const [key, id] of Object.entries({ ...sources, background })) {
    if (!available.includes(id)) throw new Error(`${sourceLabels[key] || id || key} — unavailable`);
  }
}

/**
 * `profile` wins over the recipe listed for this layout. The cast checks no fields, which is why
 * `buildLayoutPlan` still tests the output.
 */
function recordedRecipe({ layout, adapter }: VisualLayoutModel): LayoutRecipe | undefined {
  const { profile, recipes } = adapter ?? {};
  const recorded = profile ?? (isRecord(recipes) ? recipes[layout] : undefined);
  return isRecord(recorded) ? (recorded as unknown as LayoutRecipe) : undefined;
}

/** The output that was asked for, or the first that nobody sees. */
function freeOutput(
  { output, sources, background }: VisualLayoutModel,
  { layoutOutputs }: TricasterCapabilities,
  state: SwitcherState | null,
): string {
  if (output === undefined) {
    const free = findOffAir(layoutOutputs, ({ id }) => id, [...Object.values(sources), background], state);
    if (free) return free.id;
    throw new Error(
      layoutOutputs.length > 0
        ? 'Every native TriCaster layout output is currently live. Choose an off-air output.'
        : 'This TriCaster did not report native geometry controls for an automatic layout.',
    );
  }
  const chosen = layoutOutputs.find(({ id }) => id === output.toLowerCase());
  if (!chosen) {
    throw new Error(`The selected PiP output ${output.toUpperCase()} is unavailable. Choose another output.`);
  }
  // Ids such as `v2` are normalized first because the state holds sources in the form `V2`.
  const isLive = liveSourcesIn(state).includes(normalizeSwitcherSource(chosen.id));
  if (isLive) throw new Error(`The selected PiP output ${chosen.label} is live. Choose an off-air output.`);
  return chosen.id;
}
