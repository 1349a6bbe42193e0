import { useState } from 'react';

interface Props {
  label: string;
  value: string;
  save: (value: string) => unknown;
  placeholder?: string;
  className?: string;
  /** Shows dots. */
  secret?: boolean;
}

/** Text that is stored as a whole, once the operator leaves it or presses Enter. */
export function TextField({ label, value, save, placeholder, className = 'input', secret }: Props) {
  const [draft, setDraft] = useState<string | null>(null);
  const done = () => {
    if (draft !== null && draft !== value) save(draft);
    setDraft(null);
  };
  return (
    <input
      className={className}
      type={secret ? 'password' : 'text'}
      autoComplete="off"
      dir="auto"
      aria-label={label}
      placeholder={placeholder}
      value={draft ?? value}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={done}
    />
  );
}
