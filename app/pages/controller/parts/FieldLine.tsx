/*
 * Draws one field of a row with the input that fits its kind, and below it either what is on air
 * or a suggestion. Input picks the control from the field's kind and choices, and every control
 * reports through the same set. A change takes the gap first; only without one does a text field
 * show its Suggestion.
 */
import { useId } from 'react';
import type { Change } from '../model/command.ts';
import type { Field } from '../model/field.ts';
import { textOf, valueFor } from '../model/values.ts';
import type { Suggestions } from '../state/rundown/suggestions.ts';
import { ColourField } from './ColourField.tsx';
import { NumberField } from './NumberField.tsx';

interface Props {
  field: Field;
  value: unknown;
  change: Change | undefined;
  set: (value: unknown) => void;
  suggestions: Suggestions;
}

/** Tab goes on to the next field: words meant for that would press a button with their first space. */
const BESIDE = { tabIndex: -1 };

/** One field. What is on air stands in the gap below it, so nothing moves when it differs. */
export function FieldLine({ field, value, change, set, suggestions }: Props) {
  const id = useId();
  // Binds the field's name, so Suggestion deals in nothing but texts.
  const keep = (text: string) => suggestions.keep(field.name, text);
  return (
    <div className={`f ${change ? 'diff' : ''}`} title={field.hint}>
      <label htmlFor={id}>{field.label}</label>
      <Input id={id} field={field} value={value ?? ''} set={set} />
      {change && (
        <span className="was">
          <span dir="auto">On air: {choiceOf(field, change.was)?.label || change.was || 'nothing'}</span>
          <button type="button" {...BESIDE} onClick={() => set(backAs(field, change.was))}>
            Undo
          </button>
        </span>
      )}
      {!change && field.kind === 'text' && (
        <Suggestion text={String(value ?? '')} offered={suggestions.texts[field.name]} use={set} keep={keep} />
      )}
    </div>
  );
}

interface SuggestionProps {
  text: string;
  offered: string | undefined;
  use: (text: string) => void;
  keep: (text: string) => void;
}

/** In the gap below the field that is being filled. */
function Suggestion({ text, offered = '', use, keep }: SuggestionProps) {
  // Nothing shows when the field already has the offered text, nor when both are empty, since a
  // missing offer counts as an empty text. With “Evening” on offer, an empty field gets Use, and
  // one with “Morning” gets the button that keeps it for new rows.
  if (text.trim() === offered) return null;
  return (
    <span className="was offer">
      {text.trim() ? (
        <button type="button" {...BESIDE} onClick={() => keep(text.trim())}>
          Offer this in new rows
        </button>
      ) : (
        <button type="button" {...BESIDE} onClick={() => use(offered)}>
          Use “<span dir="auto">{offered}</span>”
        </button>
      )}
    </span>
  );
}

/**
 * What was on air comes as text while a choice may have a value of another type, so they are
 * compared as texts: “2” finds the choice with the number 2.
 */
const choiceOf = ({ choices }: Field, was: string) => choices?.find(({ value }) => String(value) === was);

/**
 * Undo must give back the type that the field works with, not the text that is shown: a choice
 * returns its own value, and what matches none goes back as text.
 */
function backAs(field: Field, was: string): unknown {
  // An empty text stays empty, because Number would make it 0; “12” becomes 12.
  if (field.kind === 'number') return was && Number(was);
  return choiceOf(field, was)?.value ?? was;
}

interface InputProps {
  id: string;
  field: Field;
  value: unknown;
  set: (value: unknown) => void;
}

/** Choices stand side by side as long as they are few and short. */
const areShort = (choices: { label: string }[]) =>
  choices.length <= 4 && choices.map(({ label }) => label).join('').length <= 20;

function Input({ id, field, value, set }: InputProps) {
  const { kind, choices = [] } = field;
  const chosen = valueFor(field, value); // data sources fill in texts
  const typed = (event: { target: { value: string } }) => set(event.target.value);
  // Comes before the kind is looked at. The test for length is needed, since an empty list would
  // count as short.
  if (choices.length > 0 && areShort(choices)) return <Segments value={chosen} choices={choices} set={set} />;
  if (kind === 'choice') {
    // What was stored before the list changed is still what goes on air, and nothing chosen is nothing.
    const known = choices.some((choice) => choice.value === chosen);
    // Options go by their place in this list, because an option's value is always text and a
    // choice's need not be. A value that is not in the list is added last: after three choices it
    // gets place 3, and choosing it gives back the value unchanged.
    const offered = known ? choices : [...choices, { value: chosen, label: String(chosen ?? '') }];
    return (
      <select
        id={id}
        className="input"
        value={offered.findIndex((choice) => choice.value === chosen)}
        onChange={(event) => set(offered[Number(event.target.value)]?.value)}
      >
        {offered.map((choice, at) => (
          <option key={String(choice.value)} value={at}>
            {choice.label}
          </option>
        ))}
      </select>
    );
  }
  // Shown through textOf, but typing sends the raw text on, line breaks included.
  if (kind === 'lines' || kind === 'list')
    return (
      <textarea
        id={id}
        className="input"
        dir="auto"
        rows={3}
        placeholder={field.prompt}
        value={textOf(field, value)}
        onChange={typed}
      />
    );
  // Without a number the graphic takes its own.
  if (kind === 'number') return <NumberField id={id} value={value} set={set} placeholder={String(field.initial)} />;
  if (kind === 'colour') return <ColourField id={id} field={field} colour={String(chosen ?? '')} set={set} />;
  // What is left is edited as plain text. FieldLine has already turned a missing value into an
  // empty one, so no “null” or “undefined” appears here.
  return (
    <input
      id={id}
      className="input"
      type="text"
      dir="auto"
      autoComplete="off"
      placeholder={field.prompt}
      value={String(value)}
      onChange={typed}
    />
  );
}

interface SegmentsProps {
  value: unknown;
  choices: { value: unknown; label: string }[];
  set: (value: unknown) => void;
}

/**
 * Compares strictly, so the value must have the type of the choices: the text “2” would leave the
 * choice 2 unpressed. A press sends the choice's own value.
 */
export const Segments = ({ value, choices, set }: SegmentsProps) => (
  <span className="seg">
    {choices.map((choice) => (
      <button
        type="button"
        key={String(choice.value)}
        aria-pressed={choice.value === value}
        onClick={() => set(choice.value)}
      >
        {choice.label}
      </button>
    ))}
  </span>
);
