/*
 * Shows and changes the buffer settings: a mode for all outputs, a switch for adaptive growth, and
 * a table of rates and buffers by output. Nothing is stored here but half-typed text. Each control
 * hands a function from old to new settings to change, which sends it through ask, and the new
 * values come back in the settings prop.
 */
import { useState } from 'react';
import { BUFFER_MODES, type BufferMode } from '../../../shared/bufferModes.ts';
import type { NdiBufferSettings } from '../../../shared/outputs.ts';
import { desktop } from '../../shared/desktop.ts';
import { changeSettings } from '../../shared/outputSettings.ts';
import { ask } from '../state/engine.ts';

const MODES: [BufferMode, string][] = [
  ['low', 'Low'],
  ['balanced', 'Balanced'],
  ['stable', 'Stable'],
  ['maximum', 'Maximum'],
];

/**
 * Each id must exist in the settings' outputs: Buffers asserts that it does, and Row reads its
 * fields unchecked.
 */
const SOURCES = [
  ['render1', 'Output 1'],
  ['render2', 'Output 2'],
  ['prompter', 'Prompter'],
  ['stageTimer', 'Stage timer'],
] as const;

/**
 * Sets the headings as well as the fields of each row, so both stay in the same order.
 */
const FIELDS = [
  ['fps', 'fps'],
  ['videoBufferMs', 'Picture'],
  ['audioBufferMs', 'Sound'],
] as const;

/**
 * Takes a function rather than finished settings, so that a change to one field is laid over the
 * settings it is given and not over those last drawn here.
 */
const change = (how: (inForce: NdiBufferSettings) => NdiBufferSettings) =>
  ask('The buffers did not change', () => changeSettings(desktop!, how));

/** Without buffers of their own the outputs take that of the mode. */
const withMode =
  (mode: BufferMode) =>
  ({ adaptive, outputs }: NdiBufferSettings): NdiBufferSettings => {
    // Only the rate survives a change of mode: { fps: 25, videoBufferMs: 80, audioBufferMs: 120 }
    // becomes { fps: 25 }.
    const rates = Object.entries(outputs).map(([id, { fps }]) => [id, { fps }]);
    return { mode, adaptive, outputs: Object.fromEntries(rates) };
  };

/** How much the outputs hold back, and how many pictures a second they send. */
export function Buffers({ settings }: { settings: NdiBufferSettings }) {
  const { mode, adaptive, outputs } = settings;
  return (
    <>
      <h2>Buffers</h2>
      <span className="seg">
        {MODES.map(([each, label]) => (
          <button type="button" key={each} aria-pressed={each === mode} onClick={() => change(withMode(each))}>
            {label}
            <small>{BUFFER_MODES[each]} ms</small>
          </button>
        ))}
      </span>
      <p>More keeps sound whole on a busy computer; less answers sooner.</p>
      <button
        type="button"
        role="switch"
        aria-checked={adaptive}
        className="switch"
        onClick={() => change((inForce) => ({ ...inForce, adaptive: !adaptive }))}
      >
        <i />
        <span>Grow by itself when there are gaps</span>
      </button>
      <div className="outs">
        <span />
        {FIELDS.map(([field, label]) => (
          <span className="h" key={field}>
            {label}
          </span>
        ))}
        {SOURCES.map(([id, name]) => (
          <Row key={id} name={name} values={outputs[id]!} set={(news) => change(withOutput(id, news))} />
        ))}
      </div>
    </>
  );
}

type Values = NdiBufferSettings['outputs'][string];

/**
 * Copies at both levels, so the other outputs and the other two fields of this one stay as they
 * were.
 */
const withOutput =
  (id: string, news: Partial<Values>) =>
  (inForce: NdiBufferSettings): NdiBufferSettings => ({
    ...inForce,
    outputs: { ...inForce.outputs, [id]: { ...inForce.outputs[id]!, ...news } },
  });

function Row({ name, values, set }: { name: string; values: Values; set: (news: Partial<Values>) => unknown }) {
  // A fragment without a wrapper: the name and three fields lie beside the heading cells, four to
  // a row like them.
  return (
    <>
      <b>{name}</b>
      {FIELDS.map(([field, label]) => (
        <NumberField
          key={field}
          label={`${name}, ${label}`}
          value={values[field]!}
          set={(value) => set({ [field]: value })}
        />
      ))}
    </>
  );
}

/** What is typed counts when the field is left or Enter pressed; the outputs answer with what they made of it. */
function NumberField({ label, value, set }: { label: string; value: number; set: (value: number) => unknown }) {
  // Null means that nobody is typing and the value in force is shown. An empty string is
  // different: the field was cleared and stays empty until it is left.
  const [typed, setTyped] = useState<string | null>(null);
  const finish = () => {
    const number = Number(typed);
    // The trim check keeps a cleared field from being sent as 0, which is what Number makes of
    // empty text. Text such as "12x" gives NaN and is dropped too.
    if (typed?.trim() && Number.isFinite(number) && number !== value) set(number);
    setTyped(null);
  };
  return (
    <input
      className="input"
      inputMode="numeric"
      aria-label={label}
      value={typed ?? value}
      onChange={({ target }) => setTyped(target.value)}
      onBlur={finish}
      onKeyDown={({ key, currentTarget }) => {
        // Enter only leaves the field, and the blur then runs finish, so the value is sent once.
        // After Escape the later blur finds null and sends nothing.
        if (key === 'Enter') currentTarget.blur();
        if (key === 'Escape') setTyped(null);
      }}
    />
  );
}
