import { type ComponentProps, useState } from 'react';

interface Props extends Pick<ComponentProps<'input'>, 'id' | 'min' | 'max' | 'placeholder' | 'aria-label'> {
  value: unknown;
  /** Given an empty text where no number stands. */
  set: (value: number | '') => void;
}

/** A number stands as it is typed until the operator leaves it: the minus before it is no number yet. */
export function NumberField({ value, set, ...rest }: Props) {
  const [draft, setDraft] = useState<string | null>(null);
  return (
    <input
      className="input"
      type="number"
      step="any"
      {...rest}
      value={draft ?? String(value)}
      onChange={({ target }) => {
        setDraft(target.value);
        set(Number.isNaN(target.valueAsNumber) ? '' : target.valueAsNumber);
      }}
      onBlur={() => setDraft(null)}
    />
  );
}
