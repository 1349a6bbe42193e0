/*
 * Builds the small controls that the panels are made of: a labelled line, a number, choices, a
 * switch and a colour. They show the value they are given and report a new one through `set`, so a
 * caller has to pass it back in for the change to be seen. Just the number keeps state, the text
 * while it is typed, so that half a number isn't rewritten under the cursor.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useState } from 'react';
import { plainDigits } from '../../../../shared/plainDigits.ts';

interface LineProps {
  label?: string;
  children: ReactNode;
}

export const Line = ({ label = '', children }: LineProps) => (
  <div className="cells">
    <span>{label}</span>
    <div>{children}</div>
  </div>
);

export interface FigureProps {
  /** What it is called beside the number, where the line alone doesn't tell. */
  label?: string;
  /** Its whole name, for whoever doesn't see the line. */
  name: string;
  value: number;
  range: readonly [min: number, max: number];
  set: (value: number) => void;
  unit?: string;
  /** Places behind the point. */
  places?: number;
  /** A mark for keyframes. */
  children?: ReactNode;
  /** What K does, as no number has letters. */
  pressK?: () => void;
}

/** A number to type, to step with the arrow keys, or to change by dragging its label. */
export function Figure({ label, name, value, range, set, unit = '', places = 0, children, pressK }: FigureProps) {
  // Null shows the value with its places and unit, a string shows exactly what was typed. With two
  // places, "1.5" stays "1.5" until Enter, an arrow key or leaving the field turns it into "1.50".
  const [typed, setTyped] = useState<string | null>(null);
  const step = 10 ** -places;
  // Typing, stepping and dragging all end here. It rounds first and limits afterwards, so the
  // range has the last word: with one place and a range up to 10, 10.26 becomes 10.3 and then 10.
  const give = (next: number) => set(Math.min(range[1], Math.max(range[0], Number(next.toFixed(places)))));
  const type = (text: string) => {
    setTyped(text);
    // A decimal comma works too: "1,5" is read as 1.5. Whatever follows the number is ignored, so
    // the unit may stay in the text. An empty field or a lone "-" gives NaN, and the value stays
    // as it was.
    const next = Number.parseFloat(plainDigits(text).replace(',', '.'));
    if (Number.isFinite(next)) give(next);
  };
  const press = (event: KeyboardEvent) => {
    // Undefined for other keys, which return below before anything is stepped.
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (event.key === 'Enter') setTyped(null);
    // Ctrl+K and Cmd+K are left alone. The plain letter is kept out of the text.
    if (pressK && event.key.toLowerCase() === 'k' && !event.ctrlKey && !event.metaKey) {
      event.preventDefault();
      pressK();
    }
    if (!direction) return;
    event.preventDefault();
    // Without this, the typed text would go on hiding the stepped value.
    setTyped(null);
    // Steps from the value, not from the text. With one place a step is 0.1, and with Shift it is
    // 1.
    give(value + direction * step * (event.shiftKey ? 10 : 1));
  };
  const drag = (event: PointerEvent<HTMLElement>) => {
    // Each move is counted from where the drag began, not from the move before, so rounding
    // doesn't add up and going back to the start gives the old value. With one place, 40 pixels to
    // the right add 4.
    const [from, before] = [event.clientX, value];
    const handle = event.currentTarget;
    // Keeps the moves coming here once the pointer has left the small label.
    handle.setPointerCapture(event.pointerId);
    handle.onpointermove = (move) => give(before + Math.round(move.clientX - from) * step);
    // Capture is lost on release as well as when the browser cancels the pointer, so the drag ends
    // either way.
    handle.onlostpointercapture = () => {
      handle.onpointermove = null;
    };
  };
  return (
    <label className="figure">
      <i onPointerDown={drag}>{label}</i>
      <input
        inputMode="decimal"
        aria-label={name}
        aria-keyshortcuts={pressK && 'K'}
        value={typed ?? `${value.toFixed(places)}${unit}`}
        onChange={({ target }) => type(target.value)}
        onKeyDown={press}
        onFocus={({ target }) => target.select()}
        onBlur={() => setTyped(null)}
      />
      {children}
    </label>
  );
}

interface ChoiceProps<Value extends string> {
  name: string;
  /**
   * With null, `Sides` presses none of its buttons.
   */
  value: Value | null;
  /**
   * The third part is used by `Sides` alone, as tooltip and spoken name.
   */
  choices: readonly (readonly [value: Value, words: ReactNode, name?: string])[];
  set: (value: Value) => void;
}

/** A few choices side by side. */
export function Sides<Value extends string>({ name, value, choices, set }: ChoiceProps<Value>) {
  return (
    <fieldset className="seg" aria-label={name}>
      {choices.map(([choice, words, spoken]) => (
        <button
          type="button"
          key={choice}
          aria-pressed={choice === value}
          aria-label={spoken}
          title={spoken}
          onClick={() => set(choice)}
        >
          {words}
        </button>
      ))}
    </fieldset>
  );
}

/** Many choices, one of them shown. */
export function Pick<Value extends string>({ name, value, choices, set }: ChoiceProps<Value>) {
  return (
    <select
      className="input"
      aria-label={name}
      value={value ?? ''}
      onChange={({ target }) => set(target.value as Value)}
    >
      {choices.map(([choice, words]) => (
        <option key={choice} value={choice}>
          {words}
        </option>
      ))}
    </select>
  );
}

interface SwitchProps {
  name: string;
  isOn: boolean;
  set: (isOn: boolean) => void;
}

export const Switch = ({ name, isOn, set }: SwitchProps) => (
  <button
    type="button"
    role="switch"
    className="switch"
    aria-label={name}
    aria-checked={isOn}
    onClick={() => set(!isOn)}
  />
);

interface InkProps {
  name: string;
  /** `#rrggbb`, or `transparent`. */
  value: string;
  set: (colour: string) => void;
}

/**
 * A colour input can't hold `transparent`, so it is given black then, and the class `none` tells
 * the two apart.
 */
export const Ink = ({ name, value, set }: InkProps) => (
  <input
    type="color"
    className={value.startsWith('#') ? 'colour' : 'colour none'}
    aria-label={name}
    value={value.startsWith('#') ? value : '#000000'}
    onChange={({ target }) => set(target.value)}
  />
);
