/*
 * Collects words and pictures in the draft of the talk store and sends them to the assistant.
 * Pictures come from the file dialog or the clipboard and take the same way through attach. While
 * a question is under way, Stop takes the place of Send. A note above the field tells whether the
 * whole graphic or only the selected layers may change.
 */
import { Paperclip, X } from 'lucide-react';
import { type ClipboardEvent, type KeyboardEvent, useRef } from 'react';
import { commandKeyOf } from '../../shared/commandKey.ts';
import { useNow } from '../../shared/now.ts';
import { board, redo, undo } from '../drawing/state/board.ts';
import { readExample } from '../drawing/state/photos.ts';
import { openProvider, provider } from './provider.ts';
import { minutes } from './Turns.tsx';
import { MOST_PICTURES, send, stop, talk, write } from './talk.ts';

const ACCEPTED = /^image\//;

async function attach(files: Iterable<File>): Promise<void> {
  // The files are copied before the first await, so the caller may empty its own list right after
  // the call.
  for (const file of [...files].filter(({ type }) => ACCEPTED.test(type))) {
    const picture = await readExample(file).catch(() => null);
    // Read only after the await: the draft may have changed while the picture was being read, and
    // an older copy would undo that. The limit is checked for each picture, so with one place left
    // and three files, only the first readable one gets in.
    const { pictures } = talk.get().draft;
    if (picture && pictures.length < MOST_PICTURES) write({ pictures: [...pictures, picture] });
  }
}

/** Where one says what is wanted, and shows what it is to look like. */
export function Ask({ model }: { model: string }) {
  const { draft, askedAt } = talk.use((state) => state);
  const files = useRef<HTMLInputElement>(null);
  const press = (event: KeyboardEvent) => {
    const isUndo = (event.ctrlKey || event.metaKey) && commandKeyOf(event).toLowerCase() === 'z';
    // With words in the field, the keys keep their usual meaning and undo typing. In an empty
    // field they undo and redo changes on the board.
    if (isUndo && !draft.words) {
      event.preventDefault();
      if (event.shiftKey) redo();
      else undo();
    }
    // Shift and Enter make a new line. While an input method is composing, Enter confirms the
    // characters and must not send.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void send();
  };
  const paste = (event: ClipboardEvent) => {
    // Pasted text without files goes into the field as usual.
    if (!event.clipboardData.files.length) return;
    event.preventDefault();
    void attach(event.clipboardData.files);
  };
  return (
    <div className="ask">
      <Scope />
      {draft.pictures.length > 0 && (
        <div className="shown">
          {draft.pictures.map((source) => (
            <button
              type="button"
              key={source}
              aria-label="Leave this picture out"
              onClick={() => write({ pictures: draft.pictures.filter((each) => each !== source) })}
            >
              <img src={source} alt="" />
              <X />
            </button>
          ))}
        </div>
      )}
      <textarea
        className="input"
        dir="auto"
        rows={3}
        maxLength={8000}
        aria-label="What the assistant is to do"
        placeholder="Describe a graphic or a change"
        value={draft.words}
        onChange={({ target }) => write({ words: target.value })}
        onKeyDown={press}
        onPaste={paste}
      />
      <div className="send">
        <button
          type="button"
          className="button"
          disabled={draft.pictures.length >= MOST_PICTURES}
          onClick={() => files.current!.click()}
        >
          <Paperclip /> Picture
        </button>
        {askedAt ? (
          <button type="button" className="button" onClick={stop}>
            Stop
          </button>
        ) : (
          <Send />
        )}
      </div>
      <div className="model">
        <small>{model || 'No model'}</small>
        <button type="button" className="link" onClick={() => openProvider()}>
          Provider…
        </button>
      </div>
      <input
        ref={files}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ target }) => {
          void attach([...(target.files ?? [])]);
          // Without this, choosing the same file again would bring no change event.
          target.value = '';
        }}
      />
    </div>
  );
}

/** What the assistant may change. */
function Scope() {
  const { document, selected } = board.use((state) => state);
  // Goes by the layers of the document, so a selected id without a layer doesn't count. With three
  // selected, more holds two and the note says "3 layers"; a single one is called by its name.
  const [first, ...more] = document.layers.filter(({ id }) => selected.includes(id));
  if (!first) {
    return (
      <p className="note">
        Changes <b>the whole graphic</b>
      </p>
    );
  }
  return (
    <p className="note">
      Changes only <b dir="auto">{more.length ? `${more.length + 1} layers` : first.name}</b>
    </p>
  );
}

function Send() {
  const words = talk.use(({ draft }) => draft.words);
  const waitsUntil = provider.use((state) => state.waitsUntil);
  // Zero or less means that nothing holds the key back. With 12,400 ms to wait this gives 12;
  // below half a second it rounds to 0, and the key is free again.
  const seconds = Math.round((waitsUntil - useNow()) / 1000);
  return (
    <button type="button" className="button go" disabled={seconds > 0 || !words.trim()} onClick={send}>
      {seconds > 0 ? `Send again in ${minutes(seconds * 1000)}` : 'Send'}
    </button>
  );
}
