import { type FormEvent, useState } from 'react';

/** Asks what a new folder or collection is called. */
export function Naming({ label, make }: { label: string; make: (name: string) => void }) {
  const [name, setName] = useState('');
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (name.trim()) make(name.trim());
  };
  return (
    <form onSubmit={submit}>
      <input
        className="input"
        // biome-ignore lint/a11y/noAutofocus: the operator asked to type a name
        autoFocus
        dir="auto"
        aria-label={label}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <button type="submit" className="button go" disabled={!name.trim()}>
        Make
      </button>
    </form>
  );
}
