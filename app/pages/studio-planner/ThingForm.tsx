/*
 * Edits the selected thing. A name goes into the plan with each keystroke, while numbers wait in
 * Amount until Enter or until the field is left. Both call endStep when the operator is done with
 * the field. A thing with an address also gets a line that tells why its model couldn't be loaded.
 */
import { type KeyboardEvent, useEffect, useState } from 'react';
import { wordsOf } from '../shared/api.ts';
import { FLOOR, type Thing } from './plan.ts';
import { modelFrom } from './stage/models.ts';
import { endStep, KIND_NAMES, planner, put, remove, selectedThing } from './state.ts';

export function ThingForm() {
  const thing = planner.use(selectedThing);
  if (!thing) return <p className="hint">Add what is in the studio, and drag it where it belongs.</p>;
  // Positions are kept from the middle of the floor but shown from its left and back edges. Half
  // of FLOOR is therefore added for display and taken off again from what was typed: an x of 0
  // reads as FLOOR / 2.
  const { id, kind, name, x, z, turn, address } = thing;
  // The third argument names the changed fields, such as "x" for { x: 1.5 }.
  const set = (patch: Partial<Thing>) => put(id, patch, Object.keys(patch).join());
  // The key builds the fields anew for another thing, so a number half typed for one can't end up
  // in the next.
  return (
    <section className="thing" key={id}>
      <h2>{KIND_NAMES[kind]}</h2>
      <button type="button" className="link" onClick={() => remove(id)}>
        Remove
      </button>
      <label className="inner name">
        <small>Name</small>
        <input
          id="name"
          className="input"
          dir="auto"
          value={name}
          onBlur={endStep}
          onChange={(event) => set({ name: event.target.value })}
        />
      </label>
      <Amount label="From left" unit="m" value={x + FLOOR / 2} set={(left) => set({ x: left - FLOOR / 2 })} />
      <Amount label="From back" unit="m" value={z + FLOOR / 2} set={(back) => set({ z: back - FLOOR / 2 })} />
      <Amount label="Turn" unit="°" value={turn} set={(degrees) => set({ turn: degrees })} />
      {address && <Missing address={address} />}
    </section>
  );
}

/** Why there is a box in place of a model. */
function Missing({ address }: { address: string }) {
  const [word, setWord] = useState('');
  // Asks for the model just to learn of a failure; when it loads, there is nothing to say.
  useEffect(() => void modelFrom(address).catch((error) => setWord(`▲ ${wordsOf(error)}`)), [address]);
  return word && <small className="warn">{word}</small>;
}

interface AmountProps {
  label: string;
  unit: string;
  value: number;
  set: (value: number) => void;
}

/** Counts when the operator is done with it: half a number is another number. */
function Amount({ label, unit, value, set }: AmountProps) {
  // Null while nobody types: the field then shows the value to a tenth. That rounding is display
  // alone, as leaving the field untouched writes nothing back.
  const [typed, setTyped] = useState<string | null>(null);
  const done = () => {
    const number = Number(typed?.replace(',', '.'));
    // An emptied field has to be caught by its text, because Number makes 0 of it. "2,5" arrives
    // here as 2.5.
    if (typed?.trim() && Number.isFinite(number)) set(number);
    endStep();
    setTyped(null);
  };
  const press = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') done();
    // With the text dropped, leaving the field afterwards finds nothing to set.
    if (key === 'Escape') setTyped(null);
  };
  return (
    <label className="inner amount">
      <small>{label}</small>
      <input
        className="input"
        inputMode="decimal"
        value={typed ?? `${Math.round(value * 10) / 10}`}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setTyped(event.target.value)}
        onBlur={done}
        onKeyDown={press}
      />
      <small>{unit}</small>
    </label>
  );
}
