import { asText } from '../utils/looseValues.ts';

export const OUTPUT_IDS = ['render1', 'render2', 'prompter', 'stageTimer'] as const;
export type OutputId = (typeof OUTPUT_IDS)[number];
/** The two that carry graphics, media, music, microphones and the test pattern. */
export type RenderOutputId = 'render1' | 'render2';

export const isOutputId = (id: unknown): id is OutputId => OUTPUT_IDS.includes(id as OutputId);
export const isRenderOutput = (id: unknown): id is RenderOutputId => id === 'render1' || id === 'render2';

/** What the operator reads of an output; the others are reported with the first. */
export const areaOf = (id: OutputId) => (id === 'render2' ? 'Render 2' : 'Render 1');

/** Render 1, Render 2 or, for anything else, both. */
export function resolveNdiOutputTargets(target: unknown): RenderOutputId[] {
  const name = asText(target);
  if (name === '1' || name === 'render1') return ['render1'];
  if (name === '2' || name === 'render2') return ['render2'];
  return ['render1', 'render2'];
}
