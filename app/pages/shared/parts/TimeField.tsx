import { useId, useState } from 'react';
import { clock, readClock } from '../time.ts';

interface Props {
  label: string;
  seconds: number;
  set: (seconds: number) => unknown;
  /** What no time at all means; without it 0 is a time like any other. */
  empty?: string;
  diff?: boolean;
  /** How a time is written; as 0:08 without it. */
  show?: (seconds: number) => string;
}

/** A time as operators type it: 8, 0:08 or 1:12. What can't be read is put back. */
export function TimeField({ label, seconds, set, empty, diff = false, show = clock }: Props) {
  const id = useId();
  const [draft, setDraft] = useState<string | null>(null);
  const done = () => {
    const read = draft?.trim() === '' && empty ? 0 : readClock(draft ?? '');
    if (read !== null && read !== seconds) set(read);
    setDraft(null);
  };
  return (
    <>
      <label htmlFor={id}>{label}</label>
      <input
        id={id}
        className={`input time-field ${diff ? 'diff' : ''}`}
        placeholder={empty}
        value={draft ?? (empty && !seconds ? '' : show(seconds))}
        onChange={(event) => setDraft(event.target.value)}
        onFocus={(event) => event.target.select()}
        onBlur={done}
      />
    </>
  );
}
