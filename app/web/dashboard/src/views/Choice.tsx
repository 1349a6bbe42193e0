/*
 * Draws a labelled switch that holds its own state. `isOn` only gives the first value, and later
 * changes of it are not followed.
 */
import { useId, useState } from 'react';
import { Label } from '../kit/Field.tsx';
import { Switch } from '../kit/Switch.tsx';

interface Words {
  title: string;
  about: string;
  isOn?: boolean;
  disabled?: boolean;
}

/** A switch of its view alone: nothing else follows it yet. */
export function Choice({ title, about, isOn = false, disabled = false }: Words) {
  const [checked, setChecked] = useState(isOn);
  // Each instance needs its own id, as several can stand on one page and the label and the
  // description refer to it.
  const id = useId();
  return (
    <div className="setting">
      <div>
        <Label htmlFor={id}>{title}</Label>
        <small id={`${id}-about`}>{about}</small>
      </div>
      <Switch
        id={id}
        aria-describedby={`${id}-about`}
        checked={checked}
        onCheckedChange={setChecked}
        disabled={disabled}
      />
    </div>
  );
}
