/*
 * Asks for name and description, and passes them to `saveAsNew`. A refusal comes back through the
 * `library` store and stays until the words are changed, the save is tried again or replacing is
 * chosen.
 */
import { type FormEvent, useState } from 'react';
import { Title, type TitleWords } from './panel/Title.tsx';
import { board } from './state/board.ts';
import { library, saveAsNew } from './state/library.ts';

/** What a first save asks for. */
export function SaveSheet() {
  const { refusal, isBusy } = library.use((state) => state);
  // Copied once, when the sheet opens. Typing changes only this copy, so Cancel leaves the
  // document's own name alone.
  const [words, setWords] = useState(() => {
    const { name, description } = board.get().document;
    return { name, description };
  });
  const write = (changed: Partial<TitleWords>) => {
    setWords({ ...words, ...changed });
    // The refusal was about the former words; with `isName` set it would also keep Save disabled.
    library.set({ refusal: null });
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The second argument is true only for "Replace it".
    void saveAsNew(words, false);
  };
  return (
    <form className="sheet first" onSubmit={submit}>
      <h2>Save to the library</h2>
      <Title {...words} write={write} refusal={refusal?.words ?? ''} isAsked />
      <div className="ways">
        <button type="button" className="button" onClick={() => library.set({ isAsking: false })}>
          Cancel
        </button>
        {refusal?.isReplaceable && (
          <button type="button" className="button" onClick={() => saveAsNew(words, true)}>
            Replace it
          </button>
        )}
        <button type="submit" className="button go" disabled={!words.name.trim() || isBusy || refusal?.isName}>
          Save
        </button>
      </div>
    </form>
  );
}
