/*
 * Picks the one line to show at the foot of the page from the desk's state and the current notice.
 * The checks run from worst to mildest and the first that applies wins: no contact, a silent event
 * channel, a notice, the latest loss, then faults in the rundown.
 */
import { type Notice, say } from '../../shared/notices.ts';
import { faultOf } from '../model/hindrance.ts';
import { linesIn, titleIn } from '../model/scene.ts';
import { type Desk, forgetLoss } from './desk.ts';
import { select } from './rundown/selection.ts';

interface FootLine extends Notice {
  /** Stands beside it, in a quieter colour. */
  more?: string;
  /** Null for what goes by itself. */
  dismiss: (() => void) | null;
}

/** What the operator should know now; of several things the worst. */
export function footLine(state: Desk, notice: Notice | null): FootLine | null {
  const { contact, connected, losses, turn } = state;
  if (!contact) return { text: 'The server is away. Trying again.', problem: true, dismiss: null };
  // A notice that is itself a problem goes before this line; a harmless one has to wait.
  if (!connected && turn !== null && !notice?.problem)
    return {
      text: 'The keys work, but nothing is heard of other controllers. Trying again.',
      problem: true,
      dismiss: null,
    };
  if (notice) return { ...notice, dismiss: () => say(null) };
  // The entry added last is shown; once it is dismissed, the one before it comes up. With no
  // losses, `loss` is undefined.
  const [lost = '', loss] = [...losses].at(-1) ?? [];
  return loss ? { ...loss, dismiss: () => forgetLoss(lost) } : faultLine(state);
}

function faultLine(state: Desk): FootLine | null {
  const { rows, templates } = state;
  const broken = linesIn(rows).flatMap((line) => (line.kind === 'row' && faultOf(line.row, state) ? [line] : []));
  const [first] = broken;
  // While no templates are loaded, no faults are reported.
  if (!first || !templates.size) return null;
  return {
    text: broken.length === 1 ? '1 problem' : `${broken.length} problems`,
    problem: true,
    more: `${first.number} ${titleIn(state, first.key)}: ${faultOf(first.row, state)?.toLowerCase()}`,
    action: { label: 'Go to row', run: () => select(first.key) },
    dismiss: null,
  };
}
