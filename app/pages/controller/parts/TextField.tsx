import { useState } from 'react';

interface Props {
  label: string;
  value: string;
  /** Gives nothing when it wasn't stored. */
  save: (value: string) => Promise<object | undefined>;
  placeholder?: string;
  className?: string;
  /** Shows dots. */
  secret?: boolean;
}

/** Text that is stored as a whole, once the operator leaves it or presses Enter. Until then it stands here. */
export function TextField({ label, value, save, placeholder, className = 'input', secret }: Props) {
  const [draft, setDraft] = useState<{ text: string; isLost?: boolean } | null>(null);
  const done = async () => {
    if (!draft) return;
    const isStored = draft.text === value || Boolean(await save(draft.text));
    const left = isStored ? null : { ...draft, isLost: true };
    setDraft((now) => (now === draft ? left : now)); // somebody may have typed on
  };
  return (
    <input
      className={className}
      type={secret ? 'password' : 'text'}
      autoComplete="off"
      dir="auto"
      aria-label={label}
      placeholder={placeholder}
      value={draft?.text ?? value}
      aria-invalid={draft?.isLost}
      onChange={(event) => setDraft({ text: event.target.value })}
      onBlur={done}
    />
  );
}
