/*
 * Shows the sheet with the saved rundowns, and the ways to open, delete, save, schedule and export
 * them. The list is read when the sheet appears and again after a deletion. Opening and saving
 * close the sheet first and then do their work, while deleting leaves it open. Opening asks for a
 * second press when something is on air.
 */
import { Trash2 } from 'lucide-react';
import { type FormEvent, useEffect, useState } from 'react';
import { titleOf } from '../../../shared/rundown.ts';
import { openBeside } from '../../shared/desktop.ts';
import { openExport } from '../../shared/exportWindow.ts';
import { AskingButton } from '../../shared/parts/AskingButton.tsx';
import { desk } from '../state/desk.ts';
import { isAnythingOnAir } from '../state/devices/outputs.ts';
import { deleteFile, listFiles, newRundown, openFile, saveAs } from '../state/rundown/files.ts';
import { Delete } from './Delete.tsx';

/**
 * The sheet is part of the desk's state, so clearing it there takes this component away.
 */
const close = () => desk.set({ sheet: null });

/** Saved rundowns. Opening one keeps the one that was open, and leaves the air as it is. */
export function Files() {
  const { file: open, titles } = desk.use((state) => state);
  // Null until the list has come, so “No saved rundown yet” can't flash up before it is known.
  const [files, setFiles] = useState<string[] | null>(null);
  const [naming, setNaming] = useState(false);
  // The void matters: an effect may return only a cleanup, and this would return a promise.
  useEffect(() => void listFiles().then(setFiles), []);

  // Doesn't wait for the work, which goes on after the sheet has gone.
  const run = (what: () => Promise<unknown>) => {
    close();
    void what();
  };
  // The list is read anew only after the deletion is done; read earlier, it could still have the
  // file.
  const remove = async (file: string) => {
    await deleteFile(file);
    setFiles(await listFiles());
  };

  return (
    <div className="sheet files">
      <ul>
        {files?.map((file) => (
          <li key={file} className={file === open ? 'on' : ''}>
            {file === open ? (
              <button type="button" onClick={close}>
                <span dir="auto">{titleOf(file, titles)}</span>
                <small>Open</small>
              </button>
            ) : (
              <>
                <Opening title={titleOf(file, titles)} open={() => run(() => openFile(file))} />
                <Delete className="delete" remove={() => remove(file)}>
                  <Trash2 size="1.1em" strokeWidth={1.75} />
                </Delete>
              </>
            )}
          </li>
        ))}
        {files?.length === 0 && <li className="none">No saved rundown yet</li>}
      </ul>
      <hr />
      {naming ? (
        <Naming
          title={open ? titleOf(open, titles) : ''}
          taken={(files ?? []).filter((file) => file !== open).map((file) => titleOf(file, titles))}
          save={(title, replace) => run(() => saveAs(title, replace))}
        />
      ) : (
        <button type="button" onClick={() => setNaming(true)}>
          Save as…
        </button>
      )}
      <Opening title="New rundown" open={() => run(newRundown)} />
      {/* without the # a schedule that is open already would be loaded anew */}
      <button type="button" onClick={() => [close(), openBeside('/scheduler.html#', 'torva-schedule')]}>
        Schedule
      </button>
      <button type="button" onClick={() => [close(), openExport(desk.get().selected)]}>
        Export as film
      </button>
    </div>
  );
}

/** Everybody's desk changes, and a timeline loses its rows: in the middle of a show that takes a second press. */
function Opening({ title, open }: { title: string; open: () => void }) {
  // Decides only the words of the question. Whether it is asked at all is up to isAnythingOnAir.
  const isRunning = desk.use(({ runs }) => Object.keys(runs).length > 0);
  return (
    <AskingButton
      run={open}
      asks={isAnythingOnAir}
      question={
        <>
          <span dir="auto">{title}</span>
          <small>{isRunning ? 'Ends the timeline, for everybody' : 'On air: open it for everybody'}</small>
        </>
      }
    >
      <span dir="auto">{title}</span>
    </AskingButton>
  );
}

interface NamingProps {
  /**
   * The title of the open rundown is left out by Files, so saving under its own name needs no
   * Replace.
   */
  title: string;
  /** What other rundowns are called. */
  taken: string[];
  /**
   * The second argument is true only from the Replace button, so a title that is taken is never
   * replaced by plain saving.
   */
  save: (title: string, replace: boolean) => void;
}

function Naming({ title, taken, save }: NamingProps) {
  const [text, setText] = useState(title);
  // Spaces around the name don't count but capitals do: “ News ” meets an existing “News”, “news”
  // doesn't.
  const isTaken = taken.includes(text.trim());
  const submit = (event: FormEvent) => {
    // Otherwise the browser would send the form and load the page anew.
    event.preventDefault();
    // Checked here as well as at the buttons: Enter can submit the form while Replace stands in
    // the place of Save, and must not save over the other rundown.
    if (text.trim() && !isTaken) save(text.trim(), false);
  };
  return (
    <form onSubmit={submit}>
      <input
        className="input"
        // biome-ignore lint/a11y/noAutofocus: the operator asked to type a name
        autoFocus
        dir="auto"
        aria-label="Name of the rundown"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onFocus={(event) => event.target.select()}
      />
      {isTaken ? (
        <button type="button" className="button go" onClick={() => save(text.trim(), true)}>
          Replace
        </button>
      ) : (
        <button type="submit" className="button go" disabled={!text.trim()}>
          Save
        </button>
      )}
    </form>
  );
}
