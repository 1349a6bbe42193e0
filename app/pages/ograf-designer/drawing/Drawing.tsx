/*
 * Puts together the editor for one graphic. On mounting it resets the board, the library state and
 * the talk, opens the graphic if one is named, and listens to the keys until it is unmounted. From
 * then on its parts work through the `board` and `library` stores instead of props: the chosen
 * tool decides which shelf is open, and `isAsking` whether the save sheet is. The top bar reads
 * the same stores for undo, redo and saving, and tells how far the work is saved.
 */
import { Redo2, Undo2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { emptyDocument } from '../../../shared/designer/newLayer.ts';
import { beginTalk } from '../assistant/talk.ts';
import { bench } from '../bench.ts';
import { TopBar } from '../TopBar.tsx';
import { Help } from './Help.tsx';
import { Panel } from './Panel.tsx';
import { SaveSheet } from './SaveSheet.tsx';
import { FilmShelf } from './shelf/FilmShelf.tsx';
import { TemplateShelf } from './shelf/TemplateShelf.tsx';
import { Stage } from './stage/Stage.tsx';
import { board, open, redo, select, undo } from './state/board.ts';
import { listenToKeys } from './state/keyboard.ts';
import { forget, library, openGraphic, replace, save } from './state/library.ts';
import { Tools } from './Tools.tsx';
import { Timeline } from './timeline/Timeline.tsx';
import './drawing.css';
import './stage/stage.css';
import './timeline/timeline.css';
import './panel/panel.css';
import './shelf/sheets.css';

/** A graphic that is drawn by hand: its picture, its layers over time, and the values of what is selected. */
export function Drawing({ graphic }: { graphic: string | null }) {
  useEffect(() => {
    // The stores outlive this component, so what an earlier graphic left in them has to go first.
    // `openGraphic` comes after the resets, or they could wipe what it has set.
    open(emptyDocument());
    forget();
    beginTalk();
    if (graphic) void openGraphic(graphic);
    // Hands React the function that ends the listening. As the effect runs once per mount, a
    // `graphic` that changes later reloads nothing and the work stays; another graphic needs a
    // fresh mount.
    return listenToKeys();
  }, []);
  // While a graphic is opening, the work area is inert, so that nobody draws on the empty document
  // in the meantime.
  const { isAsking, isOpening } = library.use((state) => state);
  const tool = board.use((state) => state.tool);
  return (
    <div className="drawing">
      <Top />
      <div className="work" inert={isOpening}>
        <Tools />
        <Stage />
        <Timeline />
        <Panel />
      </div>
      {tool === 'template' && <TemplateShelf />}
      {tool === 'video' && <FilmShelf />}
      {isAsking && <SaveSheet />}
    </div>
  );
}

function Top() {
  const { document, past, future } = board.use((state) => state);
  // `isAsking` disables Save too, since the open sheet has a Save of its own.
  const { isBusy, isAsking } = library.use((state) => state);
  const [isHelping, setHelping] = useState(false);
  // Without layers there is nothing to save: Save is disabled and "Save as…" is not offered.
  const isEmpty = !document.layers.length;
  return (
    <TopBar
      title={document.name || 'New graphic'}
      state={<Saved />}
      more={
        !isEmpty && (
          <button type="button" onClick={saveAs}>
            Save as…
          </button>
        )
      }
    >
      <button type="button" className="icon" aria-label="Undo" disabled={!past.length} onClick={undo}>
        <Undo2 />
      </button>
      <button type="button" className="icon" aria-label="Redo" disabled={!future.length} onClick={redo}>
        <Redo2 />
      </button>
      <button
        type="button"
        className="icon"
        aria-label="Keys"
        aria-expanded={isHelping}
        onClick={() => setHelping(!isHelping)}
      >
        <kbd>?</kbd>
      </button>
      <button type="button" className="button go save" disabled={isEmpty || isBusy || isAsking} onClick={save}>
        Save <kbd>Ctrl S</kbd>
      </button>
      {isHelping && <Help />}
    </TopBar>
  );
}

/** How far the graphic is saved, or why it isn't. */
function Saved() {
  const { document, saved, notice, selected } = board.use((state) => state);
  const { slug, savedAt, isBusy, isOpening, isAsking, refusal, missing } = library.use((state) => state);
  // While the save sheet is open it shows the refusal itself, so the words don't appear twice.
  if (refusal && !isAsking) {
    // The first refused layer that isn't selected. If a and b are refused and a is selected, the
    // button selects b.
    const other = refusal.layers.find((id) => !selected.includes(id));
    return (
      <span className="refused" role="alert">
        <b>▲ Not saved</b>
        {refusal.words}
        {other && (
          <button type="button" className="link" onClick={() => select(other)}>
            Show the other
          </button>
        )}
        {refusal.isReplaceable && (
          <>
            <button type="button" className="link" onClick={replace}>
              Replace it
            </button>
            <button type="button" className="link" onClick={saveAs}>
              Save as…
            </button>
          </>
        )}
      </span>
    );
  }
  // The order of these checks is their rank: a refusal hides a problem, and a problem hides the
  // progress of opening or saving.
  const problem = missing || notice;
  if (problem) return <b className="warn">▲ {problem}</b>;
  if (isOpening) return 'Opening…';
  if (isBusy) return 'Saving…';
  if (!slug) return 'Not saved yet';
  // `toTimeString` begins with the local time as in 14:05:09, of which the first five characters
  // are kept. A graphic with a slug but no time of saving is just "In the library".
  const when = savedAt ? `Saved ${savedAt.toTimeString().slice(0, 5)}` : 'In the library';
  // Compared by identity, which relies on edits replacing the document instead of altering it in
  // place.
  return document === saved ? when : `${when}, changed since`;
}

/**
 * Opens the sheet in place of the list of earlier graphics. The refusal is cleared, or the sheet
 * would open with the words of the last failed save.
 */
function saveAs(): void {
  bench.set({ isOpening: false });
  library.set({ isAsking: true, refusal: null });
}
