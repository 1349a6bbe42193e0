/*
 * Starts or ends the test on the outputs that a command names, and describes the pattern to the
 * page that draws it. The start is kept in wall-clock time for the page and carried over to the
 * engine's clock for the sound, so that both mean the same moment.
 */
import type { Unread } from '../../shared/looseValues.ts';
import type { TestPatternCommand } from '../../shared/outputs.ts';
import { limited } from '../utils/looseValues.ts';
import { clockNow } from './clock.ts';
import { areaOf, resolveNdiOutputTargets } from './outputIds.ts';
import type { NdiOutput } from './outputs.ts';

const START_DELAY_MS = 800;

export interface NdiTestPatternCommand extends Unread<TestPatternCommand> {
  renderTarget?: unknown;
  action?: unknown;
  startAtMs?: unknown;
}

/** Switches the pattern on the outputs that the command names, and says which. */
export function commandTestPattern(outputs: Record<string, NdiOutput>, command: NdiTestPatternCommand): NdiOutput[] {
  // Whatever is neither enabled nor a "start" in some casing ends the test, an empty command
  // included.
  const starts = command.enabled === true || String(command.action).toLowerCase() === 'start';
  const now = Date.now();
  const startAtMs = limited(
    command.startAtMs ?? undefined,
    Number.NEGATIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    now + START_DELAY_MS,
  );
  const targets = resolveNdiOutputTargets(command.renderTarget ?? command.outputId).map((id) => outputs[id]!);
  for (const { sound } of targets) {
    // Carries the distance from now over to the other clock: the default start, 800 ms after now,
    // becomes clockNow() + 800.
    if (starts) sound.startTest(startAtMs, clockNow() + startAtMs - now);
    else sound.endTest();
  }
  return targets;
}

/** What the page is told: to draw the pattern, or to take it away. */
export function testPatternForPage(output: NdiOutput): object {
  const { test } = output.sound;
  if (!test) return { enabled: false };
  const outputLabel = areaOf(output.id).toUpperCase();
  return { enabled: true, startAtMs: test.startAtMs, frameRate: output.pace.frameRate, outputLabel };
}
