import { type ComponentProps, type KeyboardEvent, useState } from 'react';
import { numberIn } from '../../../shared/plainDigits.ts';

interface Props extends Pick<ComponentProps<'input'>, 'id' | 'placeholder' | 'aria-label'> {
  value: unknown;
  /** Given an empty text where no number stands. */
  set: (value: number | '') => void;
}

const STEPS: Record<string, number> = { ArrowUp: 1, ArrowDown: -1 };

/**
 * A number stands as it is typed until the operator leaves it: the minus before it is no number yet. A browser's own field
 * for numbers makes 473 of "47,3".
 */
export function NumberField({ value, set, ...rest }: Props) {
  const [draft, setDraft] = useState<string | null>(null);
  const step = (event: KeyboardEvent) => {
    const by = STEPS[event.key];
    if (!by) return;
    event.preventDefault();
    setDraft(null);
    set((numberIn(String(value)) || 0) + by);
  };
  return (
    <input
      className="input"
      inputMode="decimal"
      {...rest}
      value={draft ?? String(value)}
      onChange={({ target }) => {
        const number = numberIn(target.value);
        setDraft(target.value);
        set(Number.isNaN(number) ? '' : number);
      }}
      onKeyDown={step}
      onBlur={() => setDraft(null)}
    />
  );
}
