/*
 * Lays out the planner: views and undo at the top, keys that add things, the drawn stage with the
 * form and list beside it, and a line of notes below. What is in the plan lives in the planner
 * store and what concerns the form it came from in booking, so the parts don't hand data to each
 * other. The stage is no React component: it is opened once in an empty element and reached
 * through a ref.
 */
import { Redo2, Undo2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { CLOSE_ALL_THE_SAME } from '../shared/holdWindow.ts';
import { booking, giveToForm, LOSS } from './booking.ts';
import { ICONS } from './icons.ts';
import { listenToKeys } from './keyboard.ts';
import { ModelForm } from './ModelForm.tsx';
import { KINDS } from './plan.ts';
import { openStage, type Stage } from './stage/openStage.ts';
import type { Side } from './stage/view.ts';
import { add, KIND_NAMES, planner, redo, undo } from './state.ts';
import { ThingForm } from './ThingForm.tsx';
import { ThingList } from './ThingList.tsx';

const SIDES: [Side, string][] = [
  ['corner', 'Corner'],
  ['front', 'Front'],
  ['above', 'Above'],
];

export function Planner() {
  const place = useRef<HTMLDivElement>(null);
  // A ref and not state, since nothing drawn by React depends on it. It is empty during the first
  // render and stays so when opening fails, hence the optional calls.
  const stage = useRef<Stage | null>(null);
  const [adding, setAdding] = useState(false);
  const [isBlind, setBlind] = useState(false);
  useEffect(() => {
    try {
      stage.current = openStage(place.current!);
    } catch {
      // The failure is kept to the stage: the page goes on with list and form, and a text takes
      // the place of the drawing.
      setBlind(true);
    }
    // Gets the ref itself and not what is in it, and is called without a stage too.
    const forget = listenToKeys(stage);
    return () => {
      // Keys go first, so that none reaches a stage that is already closed.
      forget();
      stage.current?.close();
    };
  }, []);
  return (
    <>
      <Head look={(side) => stage.current?.look(side)} />
      <nav aria-label="Add">
        {KINDS.map((kind) => {
          const Icon = ICONS[kind];
          // The other kinds are added at a press; a model needs an address first, so its key opens
          // and closes the form instead.
          const isModel = kind === 'model';
          return (
            <button
              type="button"
              key={kind}
              aria-pressed={isModel ? adding : undefined}
              onClick={() => (isModel ? setAdding(!adding) : add(kind))}
            >
              <Icon size={20} strokeWidth={1.5} />
              {KIND_NAMES[kind]}
            </button>
          );
        })}
      </nav>
      <div className="stage" ref={place}>
        {isBlind && <p>This browser can’t draw in three dimensions. The list beside this works all the same.</p>}
      </div>
      <aside>
        {adding && <ModelForm close={() => setAdding(false)} />}
        <ThingForm />
        <ThingList />
      </aside>
      <Foot />
    </>
  );
}

function Head({ look }: { look: (side: Side) => void }) {
  // Null until the form has answered, and as long as it is, Done can't be pressed. An empty title
  // counts as an answer.
  const title = booking.use((state) => state.title);
  // Selecting a yes or no rather than the list itself spares a new render when a step is added to
  // others.
  const canUndo = planner.use((state) => state.before.length > 0);
  const canRedo = planner.use((state) => state.after.length > 0);
  return (
    <header>
      <h1>Studio plan</h1>
      <span className="booking" dir="auto">
        {title}
      </span>
      <span className="seg">
        {SIDES.map(([side, name]) => (
          <button type="button" key={side} onClick={() => look(side)}>
            {name}
          </button>
        ))}
      </span>
      <button type="button" className="sign" aria-label="Undo" disabled={!canUndo} onClick={undo}>
        <Undo2 size={18} />
      </button>
      <button type="button" className="sign" aria-label="Redo" disabled={!canRedo} onClick={redo}>
        <Redo2 size={18} />
      </button>
      <button type="button" className="button go" disabled={title === null} onClick={giveToForm}>
        Done
      </button>
    </header>
  );
}

function Foot() {
  const note = planner.use((state) => state.note);
  // Set when somebody tried to close the window while the booking lacked the plan. It then takes
  // the place of the note, and pressing the link calls it to close after all.
  const leave = booking.use((state) => state.leave);
  return (
    <footer>
      <span role="status" className={note.startsWith('▲') ? 'warn' : ''}>
        {leave ? (
          <>
            ▲ {LOSS}{' '}
            <button type="button" className="link" onClick={leave}>
              {CLOSE_ALL_THE_SAME}
            </button>
          </>
        ) : (
          note
        )}
      </span>
      <span className="keys">
        <kbd>←</kbd> <kbd>→</kbd> <kbd>↑</kbd> <kbd>↓</kbd> move <kbd>,</kbd> <kbd>.</kbd> turn <kbd>Enter</kbd> name{' '}
        <kbd>Del</kbd> remove · A square is a metre
      </span>
    </footer>
  );
}
