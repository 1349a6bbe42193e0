import { type FormEvent, useState } from 'react';
import { Line } from './panel/fields.tsx';
import { board } from './state/board.ts';
import { library, saveAsNew } from './state/library.ts';

/** What a first save asks for. */
export function SaveSheet() {
  const drawing = board.use((state) => state.document);
  const { refusal, isBusy } = library.use((state) => state);
  const [{ name, description }, setWords] = useState({ name: drawing.name, description: drawing.description });
  const write = (words: { name: string; description: string }) => {
    setWords(words);
    library.set({ refusal: null });
  };
  const store = (replaces: boolean) => saveAsNew({ name, description }, replaces);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void store(false);
  };
  return (
    <form className="sheet first" onSubmit={submit}>
      <h2>Save to the library</h2>
      <Line label="Name">
        <input
          className="input"
          // biome-ignore lint/a11y/noAutofocus: the one thing that is missing
          autoFocus
          dir="auto"
          aria-label="Name"
          aria-invalid={refusal?.isName ?? false}
          maxLength={100}
          value={name}
          onChange={({ target }) => write({ name: target.value, description })}
        />
      </Line>
      {refusal && (
        <p className="note warn" role="alert">
          ▲ {refusal.words}
        </p>
      )}
      <Line label="About">
        <input
          className="input"
          dir="auto"
          aria-label="About"
          placeholder="Optional"
          maxLength={300}
          value={description}
          onChange={({ target }) => write({ name, description: target.value })}
        />
      </Line>
      <div className="ways">
        <button type="button" className="button" onClick={() => library.set({ isAsking: false })}>
          Cancel
        </button>
        {refusal?.isReplaceable && (
          <button type="button" className="button" onClick={() => store(true)}>
            Replace it
          </button>
        )}
        <button type="submit" className="button go" disabled={!name.trim() || isBusy || refusal?.isName}>
          Save
        </button>
      </div>
    </form>
  );
}
