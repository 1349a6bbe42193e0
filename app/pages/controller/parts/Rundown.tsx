/*
 * Lists the groups and rows of the rundown, and handles clicks and drops for all of them on the
 * list itself. An event finds its line through the nearest element with a data-key, so every line
 * has to carry one. Dragging over a line stores the key and the half under the pointer; the drop
 * then uses that stored mark and not its own position. Each line is drawn with what the desk state
 * says about it, and the list redraws with any change of that state.
 */
import { type DragEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { changesOf } from '../model/command.ts';
import { isNext } from '../model/deck.ts';
import { faultOf } from '../model/hindrance.ts';
import { keyOf, type Line, needsDesktop, typeOf } from '../model/rundown.ts';
import { linesIn } from '../model/scene.ts';
import { seenIn } from '../model/tally.ts';
import { type Desk, desk } from '../state/desk.ts';
import { dropClip, dropRow } from '../state/rundown/rundown.ts';
import { markTo, select } from '../state/rundown/selection.ts';
import { GroupLine } from './GroupLine.tsx';
import { ModeLine } from './ModeLine.tsx';
import { RowLine } from './RowLine.tsx';
import { Spoken } from './Spoken.tsx';

interface Drop {
  key: string;
  side: 'before' | 'after';
}

/** A file on its way from the media browser. */
export const MEDIA = 'text/torva-media';

const lineUnder = ({ target }: { target: EventTarget }) => (target as HTMLElement).closest<HTMLElement>('[data-key]');

export function Rundown() {
  const state = desk.use((all) => all);
  const lines = linesIn(state.rows);
  const [drop, setDrop] = useState<Drop | null>(null);
  const list = useRef<HTMLOListElement>(null);

  // The selected row, and the last one that was marked, are always in sight; the list moves for nothing else.
  const edge = (state.marked[0] === state.selected ? state.marked.at(-1) : state.marked[0]) ?? state.selected ?? '';
  // A selected key may not be among the lines yet. As this flag is a dependency of the effect, the
  // scrolling is made up for once the line is there; a change of moves scrolls again for the same
  // key.
  const isThere = lines.some(({ key }) => key === edge);
  useEffect(() => {
    // The key is escaped because it becomes part of a selector, and "nearest" leaves the list
    // still if the line is already in full view.
    if (isThere) list.current?.querySelector(`[data-key="${CSS.escape(edge)}"]`)?.scrollIntoView({ block: 'nearest' });
  }, [edge, isThere, state.moves]);

  const click = (event: MouseEvent) => {
    const key = lineUnder(event)?.dataset.key;
    // With Shift the marks are extended to this line, else it is selected. A click beside the
    // lines finds no key and does nothing.
    if (key) (event.shiftKey ? markTo : select)(key);
  };

  const over = (event: DragEvent) => {
    const line = lineUnder(event);
    // Only the types can be read during a drag, the data not before the drop. Returning before
    // preventDefault makes the browser refuse the drop, so foreign text or files aren't taken.
    if (!line || !event.dataTransfer.types.some((type) => ['text/torva-row', MEDIA].includes(type))) return;
    event.preventDefault();
    const box = line.getBoundingClientRect();
    // For a line at 100 that is 40 high, a pointer at 119 means before and one at 120 means after.
    const side = event.clientY < box.top + box.height / 2 ? 'before' : 'after';
    const key = line.dataset.key!;
    // This event repeats while the pointer rests, so the state is set only when the line or the
    // side is another one.
    if (drop?.key !== key || drop.side !== side) setDrop({ key, side });
  };

  const dropped = (event: DragEvent) => {
    event.preventDefault();
    setDrop(null);
    // Clearing the state above doesn't touch the value this handler closed over, so the mark can
    // still be used. Without a mark nothing is moved.
    if (!drop) return;
    // Empty unless the drag came from the media browser; in that case it is a file in JSON,
    // otherwise a row of this list is moved.
    const file = event.dataTransfer.getData(MEDIA);
    if (file) void dropClip(JSON.parse(file), drop.key, drop.side);
    else dropRow(event.dataTransfer.getData('text/torva-row'), drop.key, drop.side);
  };

  return (
    <>
      <section className="run">
        <div className="cols">
          <span />
          <span>Graphic</span>
          <span>{state.marked.length > 1 ? `${state.marked.length} rows selected` : 'On screen'}</span>
          <span className="time">
            <span>Start</span>Length
          </span>
          <span className="o">Output</span>
          <span />
        </div>
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keys of the whole page select rows */}
        <ol
          aria-label="Rows"
          ref={list}
          onClick={click}
          onDragOver={over}
          onDragLeave={() => setDrop(null)}
          onDrop={dropped}
        >
          {lines.map((line) => draw(line, state, drop))}
        </ol>
        {state.turn !== null && !lines.length && (
          <p className="empty">
            <b>This rundown is empty</b>
            Choose a template on the right, or press <kbd>/</kbd> to find one.
          </p>
        )}
        <ModeLine />
      </section>
      <Spoken />
    </>
  );
}

/** A group or a row, with all that the desk knows of it. */
function draw(line: Line, state: Desk, drop: Drop | null) {
  const { key } = line;
  const selected = state.selected === key;
  if (line.kind === 'group') {
    const { group } = line;
    // One row on air is enough for the group to count as on air.
    const onAir = group.rows.some((row) => state.air.has(keyOf(row)));
    return (
      <GroupLine key={key} lineKey={key} group={group} run={state.runs[group.id]} selected={selected} onAir={onAir} />
    );
  }
  const { row, number, group, last = false } = line;
  const template = state.templates.get(row.template);
  const onAir = seenIn(state, key);
  // A missing desktop counts only once the state is aware, so rows aren't called far too early.
  // Rehearsal needs a desktop that says it isn't live; with no desktop at all, a cut isn't marked
  // so.
  return (
    <RowLine
      key={key}
      row={row}
      number={number}
      template={template}
      onAir={onAir}
      fault={faultOf(row, state)}
      outcome={state.desktop?.outcomes[key]}
      isFar={needsDesktop(row) && state.isAware && !state.desktop}
      isRehearsed={typeOf(row) === 'cut' && state.desktop?.isLive === false}
      group={group}
      last={last}
      selected={selected}
      marked={state.marked.includes(key)}
      next={isNext(state, key)}
      run={group && state.runs[group.id]}
      playedAt={state.played[key]}
      unsent={changesOf(row, template, onAir, state.look).length}
      drop={drop?.key === key ? drop.side : null}
    />
  );
}
