/*
 * Lets the operator write what is read at a row and steer the prompter's speed, size and position.
 * The selected row passes through useTypedInto, and the key it returns picks the row for both the
 * text field and the jump button. Typing goes to the rundown through edit, while the buttons and
 * the wheel speak to prompter. The prompter's picture is a single shared element that is appended
 * into this panel, and appending moves it rather than copying it, so it can stand in one place at
 * a time.
 */
import { useState } from 'react';
import { keyOf } from '../model/rundown.ts';
import { linesIn, rowIn } from '../model/scene.ts';
import { presenterText } from '../model/script.ts';
import { Segments } from '../parts/FieldLine.tsx';
import { desk } from '../state/desk.ts';
import { prompter, prompterPicture, stage } from '../state/devices/stage.ts';
import { edit } from '../state/rundown/edits.ts';
import { useTypedInto } from '../state/rundown/useTypedInto.ts';
import './stage.css';

/** The text that presenters read, and every prompter that shows it. */
export function PrompterPanel() {
  const rows = desk.use((state) => state.rows);
  // When isTyped is set the field stays enabled even if its row is gone; what is typed then
  // changes nothing, since the edit needs a row.
  const { about, isTyped, watch } = useTypedInto(desk.use((state) => state.selected));
  const { script } = stage.use((all) => all.told);
  // Until the stage has told its steering, the prompter's own state fills in.
  const steering = stage.use((all) => all.steering) ?? prompter.state;
  const [view, setView] = useState<'text' | 'picture' | null>(null);
  const row = rowIn({ rows }, about);
  const line = linesIn(rows).find(({ key }) => key === about);
  const name = line?.kind === 'row' ? `row ${line.number}` : 'row';
  // As long as nobody has chosen a view, a script shows the picture and an empty one shows the
  // text field. A choice, or focus in the field, then holds.
  const shown = view ?? (script.length ? 'picture' : 'text');
  // Also vouches for the row: the jump button is disabled without it, so its keyOf gets a real
  // row.
  const hasText = row !== undefined && script.some(({ rowId }) => rowId === keyOf(row));
  return (
    <div className="stage-panel prompting">
      <div className="line">
        <button type="button" className="button go" disabled={!script.length} onClick={() => prompter.run()}>
          {steering.running ? 'Stop' : 'Run'}
        </button>
        <button type="button" className="button" disabled={!hasText} onClick={() => prompter.jumpTo(keyOf(row!))}>
          To {name}
        </button>
        <Segments
          value={shown}
          choices={[
            { value: 'text', label: 'Text' },
            { value: 'picture', label: 'Picture' },
          ]}
          set={(value) => setView(value as typeof view)}
        />
      </div>
      <div className="line">
        <Stepper label="Speed" value={steering.speed} step={(by) => prompter.change('speed', 5 * by)} />
        <Stepper label="Size" value={steering.fontSize} step={(by) => prompter.change('fontSize', 4 * by)} />
      </div>
      <div className="sight" {...watch}>
        <div
          className="picture"
          title="The wheel moves the text"
          ref={(place) => place?.append(prompterPicture)}
          onWheel={({ deltaY }) => prompter.moveBy(2 * deltaY)}
        />
        {shown === 'text' && (
          <textarea
            className="input"
            dir="auto"
            aria-label={`Read at ${name}`}
            placeholder={row ? `What is read at ${name}` : 'Select a row to write what is read there'}
            maxLength={20_000}
            disabled={!row && !isTyped}
            value={row ? presenterText(row) : ''}
            // The first words are a script, and a script is a picture: not under the hands of who writes it.
            onFocus={() => setView('text')}
            onChange={({ target }) => row && edit(row.id, { presenterText: target.value })}
          />
        )}
      </div>
    </div>
  );
}

interface StepperProps {
  label: string;
  value: number;
  step: (by: 1 | -1) => void;
}

/**
 * Passes on only the direction, and the caller scales it: "down" gives −1, which is a change of −5
 * for speed and −4 for size. The value is rounded for display only.
 */
const Stepper = ({ label, value, step }: StepperProps) => (
  <span className="stepper">
    <span className="label">{label}</span>
    <button type="button" className="button" aria-label={`${label} down`} onClick={() => step(-1)}>
      −
    </button>
    <b>{Math.round(value)}</b>
    <button type="button" className="button" aria-label={`${label} up`} onClick={() => step(1)}>
      +
    </button>
  </span>
);
