/*
 * Draws one row of the rundown from its props alone; what the desk knows is gathered by the
 * caller. One state is worked out first, by priority, and serves both as a class of the line and
 * as the guide for the last cell. Name, mark, length and target depend on the type of the row.
 * Rows of a group also get a bar and, while the timeline runs, a piece of the playhead. Each line
 * can be dragged and hands its key to the drop handler of the list.
 */
import { type DragEvent, memo, type ReactNode } from 'react';
import { type OnAir, OUTPUTS, outputsOf } from '../../../shared/air.ts';
import type { Outcome, Run } from '../../../shared/show.ts';
import { Film } from '../../shared/media/Film.tsx';
import { useSteadyNow } from '../../shared/now.ts';
import { clock } from '../../shared/time.ts';
import { clipIn } from '../model/clip.ts';
import { cutIn } from '../model/cut.ts';
import { kindOf, nameOf, wordsOn } from '../model/names.ts';
import { outputsInWords } from '../model/news.ts';
import { type Group, keyOf, lengthOf, type Row, type RowType, startOf, typeOf } from '../model/rundown.ts';
import type { Template } from '../model/templates.ts';
import { startTime } from '../model/timeline.ts';
import { breakable } from './breakable.ts';
import { CopyMark } from './CopyMark.tsx';
import { Place } from './Place.tsx';
import { type RowState, StateCell } from './State.tsx';

export interface RowProps {
  row: Row;
  number: number;
  template: Template | undefined;
  onAir: OnAir | undefined;
  /** Why it can't be played. */
  fault: string | null;
  /** What the desktop made of it. */
  outcome: Outcome | undefined;
  /** There is no desktop to do it. */
  isFar: boolean;
  /** It would cut a switcher, and sends nothing now. */
  isRehearsed: boolean;
  group: Group | undefined;
  last: boolean;
  selected: boolean;
  marked: boolean;
  next: boolean;
  /** The timeline it is part of, while that runs. */
  run: Run | undefined;
  playedAt: number | undefined;
  /** How much of it the screen doesn't show yet. */
  unsent: number;
  drop: 'before' | 'after' | null;
}

/**
 * The memo skips a row whose props are all the same as before, compared one by one by identity. A
 * prop that is built anew at each drawing, such as an inline function or object, would make this
 * useless.
 */
export const RowLine = memo(function RowLine(props: RowProps) {
  const { row, number, template, onAir, outcome, group, run, last, selected, marked, unsent, drop } = props;
  // A start lies ahead only while the timeline runs and hasn't played this row yet. Null means
  // that there is nothing to count down to.
  const startsAt = run && !run.played.includes(keyOf(row)) ? startTime(row, run) : null;
  const state = stateOf(props, startsAt);
  const type = typeOf(row);
  const [first, second] = wordsOn(row, template, onAir?.command);
  const classes = [
    'row',
    state,
    group && 'in',
    last && 'last',
    selected && 'sel',
    marked && 'marked',
    drop && `drop-${drop}`,
    type === 'note' && 'note',
  ];
  return (
    <li
      className={classes.filter(Boolean).join(' ')}
      data-key={row.id}
      aria-current={selected || undefined}
      draggable
      onDragStart={startDrag}
    >
      <span className="no">{number}</span>
      <span className="who">
        <b dir="auto">{nameOf(row, template)}</b>
        <small>
          {MARKS[type](row, template)}
          {kindOf(row, template)}
          {type === 'clip' && <CopyMark file={clipIn(row)} />}
        </small>
      </span>
      <span className={`txt ${type === 'clip' ? 'filmed' : ''}`}>
        {type === 'clip' && <Film file={clipIn(row)} isGone={props.fault !== null} className={clipIn(row).type} />}
        <b dir="auto">{type === 'clip' ? breakable(first) : first}</b>
        {second && <small dir="auto">{second}</small>}
        {unsent > 0 && <span className="tag">{unsent} not sent</span>}
      </span>
      <span className="time">
        {group && <span>+{clock(startOf(row))}</span>}
        {type !== 'note' && type !== 'cut' && (lengthOf(row) ? clock(lengthOf(row)) : 'until out')}
        {group && <Bar row={row} group={group} />}
        {group && run && <Playhead run={run} length={group.length} />}
      </span>
      <span className="tgt">{targetOf(row, onAir)}</span>
      <StateCell
        state={state}
        onAir={onAir}
        fault={faultOf(props)}
        outcome={outcome}
        isRehearsed={props.isRehearsed}
        isFar={props.isFar}
        startsAt={startsAt}
        playedAt={props.playedAt}
      />
    </li>
  );
});

/**
 * The order is the priority: a row on air stays "air" even with a fault, and a failed row that is
 * also next shows as "bad".
 */
function stateOf({ onAir, next, playedAt, fault, outcome }: RowProps, startsAt: number | null): RowState {
  if (onAir) return 'air';
  if (fault || outcome?.state === 'failed') return 'bad';
  if (outcome?.state === 'building') return 'work';
  if (next) return 'next';
  if (startsAt !== null) return 'soon';
  // Failed and building outcomes have returned above, so one that gets here is finished, and the
  // row is done even without a time of play.
  return playedAt || outcome ? 'done' : 'ready';
}

/**
 * Words for the last cell. The fault passed in as a prop wins; only without one does a failure of
 * the desktop get words, and these depend on whether the row is a cut.
 */
function faultOf({ row, fault, outcome }: RowProps): string | null {
  if (fault !== null || outcome?.state !== 'failed') return fault;
  return typeOf(row) === 'cut' ? 'Not sent' : 'Not shown';
}

/** A small picture of where it stands, or of what it is. */
const MARKS: Record<RowType, (row: Row, template: Template | undefined) => ReactNode> = {
  clip: (row) => <i className={`place ${clipIn(row).type}`} />,
  page: () => <i className="place web" />,
  // A cut to a single input gets another mark than the other choices.
  cut: (row) => <i className={`place ${cutIn(row).choice.kind === 'input' ? 'cut' : 'boxes'}`} />,
  graphic: ({ placement }, template) => <Place placement={placement} template={template} />,
  note: () => null,
};

/** Where it is seen, or will be. */
function targetOf(row: Row, onAir: OnAir | undefined): ReactNode {
  const type = typeOf(row);
  if (type === 'note') return null;
  if (type === 'cut') return <small>{DESTINATIONS[cutIn(row).destination]}</small>;
  // While the row is on air, the outputs it went to count, not the target it has now; the two
  // differ once the target is edited.
  const outputs = onAir?.outputs ?? outputsOf(row.renderTarget);
  return (
    <>
      {OUTPUTS.map((output) => (
        <i key={output} className={outputs.includes(output) ? 'on' : ''} aria-hidden>
          {output}
        </i>
      ))}
      <span className="said">{outputsInWords(outputs)}</span>
    </>
  );
}

const DESTINATIONS = { program: 'Program', preview: 'Preview' };
/** A cut has no length, and is seen all the same. */
const MOMENT_SECONDS = 1;

function Bar({ row, group }: { row: Row; group: Group }) {
  // Turns seconds into a share of the group: in a group of 60 seconds, a row that starts at 15 and
  // lasts 30 lies at 25% and is 50% wide.
  const share = (seconds: number) => `${(100 * seconds) / group.length}%`;
  // For rows without a length of their own. In the same group, a graphic that starts at 15 fills
  // the remaining 45 seconds, or 75%, while a cut gets its one second.
  const untilOut = typeOf(row) === 'cut' ? MOMENT_SECONDS : group.length - startOf(row);
  const length = lengthOf(row) || untilOut;
  return (
    <i className="track">
      <i style={{ left: share(startOf(row)), width: share(length) }} />
    </i>
  );
}

/** Its parts in all rows of the group make one line. */
function Playhead({ run, length }: { run: Run; length: number }) {
  // The start of the run is in milliseconds and the group's length in seconds, hence the division.
  // The clock is read in this small component, so its ticks redraw the playhead and not the whole
  // memoized row.
  const passed = (useSteadyNow() - run.startedAt) / 1000;
  // Capped at the end of the group: with 60 seconds, 15 passed give 25%, and 90 passed still give
  // 100%.
  return <i className="playhead" style={{ left: `${(100 * Math.min(passed, length)) / length}%` }} />;
}

function startDrag(event: DragEvent<HTMLElement>) {
  event.dataTransfer.effectAllowed = 'move';
  // The list looks for this exact type before it accepts a drag, so the two names must change
  // together.
  event.dataTransfer.setData('text/torva-row', event.currentTarget.dataset.key ?? '');
}
