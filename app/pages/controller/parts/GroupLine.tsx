/*
 * Draws the line of a group in the rundown: fold button, name, number of rows, and its length or,
 * while it runs, a playhead and the time left. `GroupLine` is memoized and doesn't ask for the
 * time itself. `Playhead` and `Left` do, so a tick of the clock draws just these two again and not
 * the whole line.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { memo } from 'react';
import type { Run } from '../../../shared/show.ts';
import { useSteadyNow } from '../../shared/now.ts';
import { clock } from '../../shared/time.ts';
import type { Group } from '../model/rundown.ts';
import { foldGroup } from '../state/rundown/rundown.ts';

interface Props {
  lineKey: string;
  group: Group;
  run: Run | undefined;
  selected: boolean;
  onAir: boolean;
}

export const GroupLine = memo(function GroupLine({ lineKey, group, run, selected, onAir }: Props) {
  const { rows, collapsed } = group;
  // Folded rows can't show that they are on air, so the line says it for them.
  const hidden = collapsed && onAir;
  const classes = ['group', run && 'rolling', selected && 'sel', collapsed && 'folded', hidden && 'air'];
  return (
    <li className={classes.filter(Boolean).join(' ')} data-key={lineKey} aria-current={selected || undefined}>
      <button
        type="button"
        className="fold"
        aria-label={collapsed ? 'Unfold' : 'Fold'}
        onClick={(event) => {
          // A click on the button must not reach handlers further up, which would take it for a
          // click on the line.
          event.stopPropagation();
          void foldGroup(group.id, !collapsed);
        }}
      >
        {collapsed ? <ChevronRight size="1.1em" /> : <ChevronDown size="1.1em" />}
      </button>
      <span dir="auto">{group.name || 'Group'}</span>
      <small>{rows.length === 1 ? '1 row' : `${rows.length} rows on one timeline`}</small>
      <span className="time">{run ? <Playhead group={group} run={run} /> : <span>{clock(group.length)}</span>}</span>
      <span />
      <span className="st">
        {hidden && <b>ON AIR</b>}
        {run && <Left group={group} run={run} />}
        {run && !hidden && ' left'}
      </span>
    </li>
  );
});

/**
 * Milliseconds in, seconds out. A start that is still ahead of `now` counts as 0.
 */
const passed = (run: Run, now: number) => Math.max(0, now - run.startedAt) / 1000;

function Playhead({ group, run }: { group: Group; run: Run }) {
  const seconds = passed(run, useSteadyNow());
  // Held at the end of the line: of 60 s, 45 give 75% and 70 give 100%, while the clock beside it
  // counts on.
  const left = `${(100 * Math.min(seconds, group.length)) / group.length}%`;
  return (
    <>
      <em style={{ left }}>{clock(Math.floor(seconds))}</em>
      <i className="playhead" style={{ left }} />
    </>
  );
}

const Left = ({ group, run }: { group: Group; run: Run }) => clock(group.length - passed(run, useSteadyNow()));
