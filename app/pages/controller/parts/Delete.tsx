import { type ReactNode, useState } from 'react';

interface Props {
  remove: () => void;
  /** How many things go together. */
  count?: number;
  className?: string;
  /** Asks in other words than "Delete for good". */
  question?: string;
  /** Stands in the button before the first press. */
  children?: ReactNode;
}

/** Deletes at the second press; whoever turns away has thought better of it. */
export function Delete({ remove, count = 1, className = 'link', question, children = 'Delete' }: Props) {
  const [asked, setAsked] = useState(false);
  return (
    <button
      type="button"
      className={`${className} ${asked ? 'sure' : ''}`}
      aria-label={asked || question ? undefined : 'Delete'}
      onClick={() => (asked ? remove() : setAsked(true))}
      // a finger leaves with every press
      onPointerLeave={({ pointerType }) => pointerType !== 'touch' && setAsked(false)}
      onBlur={() => setAsked(false)}
    >
      {asked ? (question ?? `Delete ${count > 1 ? `all ${count} ` : ''}for good`) : children}
    </button>
  );
}
