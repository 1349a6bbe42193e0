/*
 * Gathers what is wrong from four stores into one list, then shows its length and the text and
 * button of its first entry. The order in which useTroubles adds them is thus their rank: a held
 * closing, outputs that are off, a refusal, microphones, then outputs with gaps. The list is made
 * anew at each render, so a trouble leaves it when the state behind it changes.
 */
import { OUTPUTS } from '../../../shared/air.ts';
import { desktop } from '../../shared/desktop.ts';
import { CLOSE_ALL_THE_SAME } from '../../shared/holdWindow.ts';
import { idOf, keyOf, microphonesIn } from '../model/strips.ts';
import { closing, lossOf } from '../state/closing.ts';
import { ask, engine } from '../state/engine.ts';
import { gaps, inGaps } from '../state/gaps.ts';
import { microphones } from '../state/microphones.ts';

/**
 * The label of the next larger buffer mode. The largest has no entry, so no advice is given there.
 */
const MORE: Record<string, string> = { low: 'Balanced', balanced: 'Stable', stable: 'Maximum' };

interface Trouble {
  says: string;
  act?: { label: string; run: () => unknown };
}

/** One line that says what is wrong and what helps. */
export function Foot() {
  const troubles = useTroubles();
  const [first] = troubles;
  return (
    <footer className="foot" role="status">
      {first && (
        <>
          <span className="warn">▲ {troubles.length === 1 ? '1 problem' : `${troubles.length} problems`}</span>
          <span>{first.says}</span>
          {first.act && (
            <button type="button" className="link" onClick={first.act.run}>
              {first.act.label}
            </button>
          )}
        </>
      )}
      <span className="end">Keys act at once, while this window is in front.</span>
    </footer>
  );
}

function useTroubles(): Trouble[] {
  const { status, refusal } = engine.use((all) => all);
  const lost = microphones.use((all) => all.lost);
  const counts = gaps.use((all) => all);
  const close = closing.use((all) => all.close);
  // Before the first status nothing can be judged, so not even a refusal is shown.
  if (!status) return [];
  const inputs = microphonesIn(status);
  const troubles: Trouble[] = [];
  const loss = lossOf();
  // Both are needed: close stays set after an attempt to close, while the loss turns empty once
  // every microphone is muted, and the line then goes.
  if (close && loss) troubles.push({ says: loss, act: { label: CLOSE_ALL_THE_SAME, run: close } });
  if (!status.available) {
    const start = () => ask('The outputs did not start', () => desktop!.refreshNdiSources());
    troubles.push({ says: 'The outputs are off: nothing is heard.', act: { label: 'Try again', run: start } });
  }
  if (refusal) troubles.push({ says: refusal });
  for (const microphone of inputs) {
    const { inputId, name } = microphone;
    const count = counts[keyOf(microphone)] ?? 0;
    // A missing microphone is told as missing only; its gaps aren't blamed on a busy computer.
    if (lost.has(inputId)) {
      troubles.push({ says: `${name} is not there. Plug it in again: it comes back by itself.` });
    } else if (count > 0) {
      troubles.push({ says: `${name}: ${inGaps(count)}, the computer is busy. Close what else runs on it.` });
    }
  }
  for (const output of OUTPUTS) {
    const count = counts[keyOf({ outputId: idOf(output) })] ?? 0;
    // Without a status for this output the mode becomes an empty string, which finds no entry, and
    // the advice is left out.
    const more = MORE[status.outputs[idOf(output)]?.bufferMode ?? ''];
    const helps = more ? ` Try “${more}”.` : '';
    if (count > 0) troubles.push({ says: `Output ${output}: ${inGaps(count)}, the computer is busy.${helps}` });
  }
  return troubles;
}
