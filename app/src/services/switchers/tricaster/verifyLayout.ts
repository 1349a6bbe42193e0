import type { ShortcutCommand, VisualLayoutPlan } from './layoutPlan.ts';
import type { ShortcutValues } from './liveState.ts';

const REPORTED = /^v[1-4]_[abc]_(?:row_named_input|position_[xy]|scale_[xy]|crop_(?:left|right|up|down)_value)$/;
const TOLERANCE = 0.02;

/** A control that the switcher reports otherwise than it was told. */
export interface Mismatch {
  command?: ShortcutCommand;
  text: string;
}

/** The commands of a plan whose effect the switcher reports. */
export const reportedCommands = ({ commands }: VisualLayoutPlan): ShortcutCommand[] =>
  commands.filter(({ query }) => REPORTED.test(query.get('name')!));

/** Null when the switcher reports the geometry that it was told. */
export function verifyNativeLayoutState(plan: VisualLayoutPlan, states: ShortcutValues | null): Mismatch | null {
  if (!states) return { text: 'TriCaster did not return shortcut states' };
  for (const command of reportedCommands(plan)) {
    const name = command.query.get('name')!;
    const expected = command.query.get('value') ?? '';
    const actual = states[name];
    if (actual === undefined) return { command, text: `${name}: state unavailable` };
    if (!isSame(name, expected, actual)) {
      return { command, text: `${name}: expected ${expected}, TriCaster reports ${actual}` };
    }
  }
  return null;
}

function isSame(name: string, expected: string, actual: string): boolean {
  const [wanted, found] = [expected, actual].map((value) => (value.trim() === '' ? Number.NaN : Number(value))) as [
    number,
    number,
  ];
  if (Number.isNaN(wanted) || Number.isNaN(found)) return expected.toLowerCase() === actual.toLowerCase();
  // Some models report a scale as a factor.
  const forms = name.includes('_scale_') ? [wanted, wanted / 100] : [wanted];
  return forms.some((form) => Math.abs(form - found) <= TOLERANCE);
}
