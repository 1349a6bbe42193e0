/*
 * Draws the control panel for the stage timer. What the displays were told (timer, message) and
 * their arrangement both come from the `stage` state, and the buttons and fields send partial
 * changes back through `setTimer`, `addMinutes`, `arrange` and `showMessage`. `Count` turns the
 * same timer into a phase, a figure and a line of words. `Message` keeps a draft of its own, apart
 * from the message that is shown.
 */
import { useState } from 'react';
import { phaseOf } from '../../../shared/stage.ts';
import { useNow } from '../../shared/now.ts';
import { TimeField } from '../../shared/parts/TimeField.tsx';
import { clock, timeOfDay } from '../../shared/time.ts';
import { Segments } from '../parts/FieldLine.tsx';
import { addMinutes, arrange, setTimer, showMessage, stage, timeLeft } from '../state/devices/stage.ts';
import './stage.css';

/** Drives the countdown and the message on every stage timer. */
export function Timer() {
  const { told, arrangement } = stage.use((all) => all);
  // A length of 0 means that no countdown is set: Start, −1 min and Reset are disabled then, while
  // +1 min stays usable. Setting a new length also sets `left` to it and stops the timer, so a
  // running countdown never jumps to another length by itself.
  const { length, running, warnAt } = told.timer;
  return (
    <div className="stage-panel">
      <Count />
      <div className="line">
        <button type="button" className="button go" disabled={!length} onClick={() => setTimer({ running: !running })}>
          {running ? 'Pause' : 'Start'}
        </button>
        <button type="button" className="button" disabled={!length} onClick={() => addMinutes(-1)}>
          −1 min
        </button>
        <button type="button" className="button" onClick={() => addMinutes(1)}>
          +1 min
        </button>
        <button
          type="button"
          className="button"
          disabled={!length}
          onClick={() => setTimer({ left: length, running: false })}
        >
          Reset
        </button>
      </div>
      <div className="line">
        <TimeField
          label="Length"
          empty="none"
          seconds={length}
          set={(seconds) => setTimer({ length: seconds, left: seconds, running: false })}
        />
        <TimeField label="Warn at" seconds={warnAt} set={(seconds) => setTimer({ warnAt: seconds })} />
      </div>
      <Message shown={told.message} />
      <div className="line">
        <Segments
          value={arrangement.layout}
          choices={[
            { value: 'classic', label: 'Time' },
            { value: 'production', label: 'Production' },
          ]}
          set={(layout) => arrange({ ...arrangement, layout: layout as typeof arrangement.layout })}
        />
        <span className="label">Message</span>
        <Segments
          value={arrangement.sizing?.message ?? 0.3}
          choices={[
            { value: 0.2, label: 'S' },
            { value: 0.3, label: 'M' },
            { value: 0.5, label: 'L' },
          ]}
          set={(message) => arrange({ ...arrangement, sizing: { message: message as number } })}
        />
      </div>
    </div>
  );
}

function Count() {
  const now = useNow();
  const { timer } = stage.use((all) => all.told);
  const left = timeLeft();
  // The phase decides everything below: the words, the sign of the figure and the `data-phase`
  // that the styles can select on.
  const phase = phaseOf(timer, left);
  // All the texts are built on every draw and one is picked by phase. `left` counts seconds and
  // `now` milliseconds, hence the factor: 90 seconds left give an end 90000 ms from now.
  const says = {
    clock: 'Displays show the time of day',
    ready: 'Ready',
    paused: 'Paused',
    running: `Ends ${timeOfDay(now + left * 1000)}`,
    warn: `Ends ${timeOfDay(now + left * 1000)}`,
    over: timer.running ? 'Over' : 'Over, paused',
  }[phase];
  // Past the end `left` is negative. It is turned round and rounded down, so −75.4 is shown as a
  // plus sign and the clock of 75 seconds.
  return (
    <div className="count" data-phase={phase}>
      <b>{phase === 'over' ? `+${clock(Math.floor(-left))}` : clock(left)}</b>
      <span>{says}</span>
    </div>
  );
}

/** Nothing that is typed shows before it is sent. */
function Message({ shown }: { shown: string }) {
  const [draft, setDraft] = useState('');
  const text = draft.trim();
  // Compared after trimming, so blanks alone, or the shown text with blanks around it, cannot be
  // sent. The draft stays in the field after sending; once the message is cleared, the same words
  // count as new again.
  const isNew = text !== '' && text !== shown;
  // Enter comes here without passing the disabled button, so the check is repeated.
  const show = () => isNew && showMessage(text);
  return (
    <div className="line">
      <input
        className="input"
        dir="auto"
        aria-label="Message to the stage"
        placeholder="Message to the stage"
        maxLength={240}
        value={draft}
        onChange={({ target }) => setDraft(target.value)}
        onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && show()}
      />
      <button type="button" className="button go" disabled={!isNew} onClick={show}>
        Show
      </button>
      <button type="button" className="button" disabled={!shown} onClick={() => showMessage('')}>
        Clear
      </button>
    </div>
  );
}
