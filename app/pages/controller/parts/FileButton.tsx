/*
 * Opens the browser's file dialog through a hidden input, and passes the first file on.
 */
import { useRef } from 'react';

interface Props {
  label: string;
  accept: string;
  choose: (file: File) => unknown;
}

/** A button that asks for one file. */
export function FileButton({ label, accept, choose }: Props) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <button type="button" className="button" onClick={() => input.current?.click()}>
        {label}
      </button>
      <input
        ref={input}
        type="file"
        accept={accept}
        hidden
        onChange={({ target }) => {
          const file = target.files?.[0];
          // The file is read before this empties the list. Cleared, the input reports a change
          // even when the same file is picked again.
          target.value = '';
          if (file) choose(file);
        }}
      />
    </>
  );
}
