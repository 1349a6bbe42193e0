import type { KeyboardEvent } from 'react';

/** What somebody looks for, and which of the found ones Enter takes. */
export interface Search {
  text: string;
  at: number;
}

export const NO_SEARCH: Search = { text: '', at: 0 };

interface Props {
  label: string;
  search: Search;
  /** How many were found. */
  count: number;
  change: (search: Search) => void;
  take: (at: number) => void;
}

/** Finds while somebody types; the arrows choose, Enter takes. `/` leads here from anywhere. */
export function FindField({ label, search: { text, at }, count, change, take }: Props) {
  const typed = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return; // its keys choose among the words of an input method
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault(); // the caret stays
      change({ text, at: Math.max(0, Math.min(at + step, count - 1)) });
    }
    if (event.key !== 'Enter' || !text) return;
    event.preventDefault(); // or a field that this opens would begin with a new line
    if (count) take(at);
    else event.stopPropagation(); // which would leave the field: what is typed next is for nobody else
  };
  return (
    <input
      className="input find"
      placeholder={label}
      aria-label={label}
      data-find
      dir="auto"
      value={text}
      onChange={({ target }) => change({ text: target.value, at: 0 })}
      onKeyDown={typed}
    />
  );
}
