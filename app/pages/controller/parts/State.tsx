/*
 * Words the last cell of a row and counts down the times in it. What is on air comes first, then
 * rows that need a missing desktop, and only then does the state passed in choose the words. The
 * times tick in small components of their own, which the top of the cell needn't follow.
 */
import { endOf, type OnAir } from '../../../shared/air.ts';
import type { Outcome } from '../../../shared/show.ts';
import { useSteadyNow } from '../../shared/now.ts';
import { clock, timeAt } from '../../shared/time.ts';

/**
 * Takes a moment in milliseconds of the steady clock, not a time of day: with 90000 as the goal
 * and 75000 now, 15 seconds are shown.
 */
export const TimeTo = ({ at }: { at: number }) => clock((at - useSteadyNow()) / 1000);

/** Time left of a graphic on air; nothing when it stays until somebody takes it out. */
export function TimeLeft({ onAir }: { onAir: OnAir }) {
  const end = endOf(onAir);
  return end === null ? null : <TimeTo at={end} />;
}

export type RowState = 'air' | 'bad' | 'work' | 'next' | 'soon' | 'done' | 'ready';

interface Props {
  state: RowState;
  onAir: OnAir | undefined;
  fault: string | null;
  outcome: Outcome | undefined;
  isFar: boolean;
  isRehearsed: boolean;
  startsAt: number | null;
  playedAt: number | undefined;
}

/** The last cell of a row: what the row is to the air, in words first. */
export function StateCell({ state, onAir, fault, outcome, isFar, isRehearsed, startsAt, playedAt }: Props) {
  // Goes before the check for on air, since an item that is still loading is already in the air
  // state and would read as ON AIR.
  if (onAir?.isLoading)
    return (
      <span className="st">
        <b>Loading</b>
      </span>
    );
  if (onAir) return <span className="st">{endOf(onAir) === null ? <b>ON AIR</b> : <Countdown onAir={onAir} />}</span>;
  // Returns before the state is looked at, so a far row shows neither its fault nor NEXT.
  if (isFar) return <span className="st">desktop only</span>;
  return (
    <span className="st">
      {state === 'bad' && <b>▲ {fault}</b>}
      {state === 'next' && <em>NEXT</em>}
      {state !== 'bad' && startsAt !== null && (
        <b>
          in <TimeTo at={startsAt} />
        </b>
      )}
      {state === 'work' && <b>Building…</b>}
      {state === 'done' && <Done outcome={outcome} playedAt={playedAt} />}
      {isRehearsed && !['done', 'bad'].includes(state) && <span className="tag">rehearsal</span>}
    </span>
  );
}

function Done({ outcome, playedAt }: Pick<Props, 'outcome' | 'playedAt'>) {
  if (outcome?.state === 'sent') return `Sent ${timeAt(outcome.at)}`;
  if (outcome?.state === 'overtaken') return `Overtaken ${timeAt(outcome.at)}`;
  // Failed and building outcomes don't lead to the state "done", and sent and overtaken have
  // returned above; what is left reads as rehearsed.
  if (outcome)
    return (
      <>
        <em>Rehearsed</em>
        {timeAt(outcome.at)}
      </>
    );
  return playedAt && `Played ${timeAt(playedAt)}`;
}

const Countdown = ({ onAir }: { onAir: OnAir }) => (
  <>
    <em>ON AIR</em>
    <b>
      <TimeLeft onAir={onAir} />
    </b>
  </>
);
