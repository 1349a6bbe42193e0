import { type MouseEvent, type ReactNode, useState } from 'react';

interface Props {
  run: () => void;
  /** Stands in the button after the first press, and says what the second one does. */
  question: ReactNode;
  /** Whether there is anything to ask at the moment of the first press. Without it there always is. */
  asks?: () => boolean;
  className?: string;
  /** What a picture in the button means. */
  label?: string | undefined;
  disabled?: boolean;
  children: ReactNode;
}

/** Acts at the second press; whoever turns away has thought better of it. */
export function AskingButton({ run, question, asks = () => true, className = '', label, disabled, children }: Props) {
  const [asked, setAsked] = useState(false);
  const press = ({ detail }: MouseEvent) => {
    if (asked && detail > 1) return; // nobody reads a question within a double click
    const isToAsk = !asked && asks();
    setAsked(isToAsk);
    if (!isToAsk) run();
  };
  return (
    <button
      type="button"
      className={`${className} ${asked ? 'sure' : ''}`}
      aria-label={asked ? undefined : label}
      disabled={disabled}
      onClick={press}
      onKeyDown={(event) => event.repeat && event.preventDefault()} // a key that is held has answered nothing
      // a finger leaves with every press
      onPointerLeave={({ pointerType }) => pointerType !== 'touch' && setAsked(false)}
      onBlur={() => setAsked(false)}
    >
      {asked ? question : children}
    </button>
  );
}
