/*
 * Lays out the schedule page: the week, the form of the open booking, questions and a status line.
 * The calendar comes from the schedule store and the open draft from the opened store, while scope
 * and week are kept here and decide which days are asked for. Storing and deleting go through
 * change, which wraps changeCalendar in attempt, so a result or an error ends up in the footer.
 * After a booking is stored or its form is closed, the focus returns to it in the week.
 */
import { useCallback, useEffect, useState } from 'react';
import { addDaysToDateKey, daysBetween } from '../../shared/calendarDays.ts';
import { wordsOf } from '../shared/api.ts';
import { useToday } from '../shared/now.ts';
import { BookingForm } from './BookingForm.tsx';
import { deleteBlock, GONE, placeOf, saveBlock } from './calendar.ts';
import { formNameOf, tellNumber } from './formNames.ts';
import { type Calendar, type Draft, type Scope, timeOf } from './model.ts';
import { ask, open, opened, settle } from './opened.ts';
import { Question } from './Question.tsx';
import { SpareRundown } from './SpareRundown.tsx';
import { changeCalendar, DAYS, schedule, show } from './state.ts';
import { Week } from './Week.tsx';

export function Scheduler() {
  const { calendar, problem } = schedule.use((state) => state);
  const [scope, setScope] = useState<Scope>('team');
  const [week, setWeek] = useState(0);
  const { draft, turn } = opened.use((state) => state);
  const [message, setMessage] = useState('');
  const comeBackTo = useWayBack();
  const today = useToday();
  // The view starts at today plus whole blocks of DAYS, not at a fixed weekday, so it moves along
  // when the day changes.
  const first = addDaysToDateKey(today, week * DAYS);
  useEffect(() => show(scope, first), [scope, first]);

  // Turns a failure into a message instead of passing it on, so callers needn't catch. Without
  // words for success it empties the footer.
  const attempt = useCallback(async (run: () => Promise<unknown>, done = '') => {
    try {
      await run();
      setMessage(done);
    } catch (error) {
      setMessage(`▲ ${wordsOf(error)}`);
    }
  }, []);

  // A problem replaces the page only while there is no calendar at all; later ones go to the
  // footer and leave the week usable.
  if (!calendar) return <p className="foot">{problem ? `▲ ${problem}` : 'Reading the calendar…'}</p>;

  const change = (run: () => Promise<unknown>, done: string) => attempt(() => changeCalendar(run), done);
  // The turn is the one of the form that was showing when storing began, so the steps after the
  // wait still refer to that form.
  const save = (booking: Draft, edits: Partial<Draft>): Promise<void> =>
    change(async () => {
      const { id } = await saveBlock(booking, edits, formNameOf(booking.id, turn)).catch((error) => {
        // Without its id the booking counts as a new one, so the retry gets the form name of a new
        // booking and tells the planner its number afterwards.
        const { id: gone, ...anew } = booking;
        const run = () => void save(anew, edits);
        if (wordsOf(error) === GONE) ask({ says: 'Somebody has deleted this booking.', act: 'Book it again', run });
        // Thrown on, so that nothing below treats the booking as stored and attempt shows the
        // words.
        throw error;
      });
      if (!booking.id) tellNumber(turn, id);
      comeBackTo(id);
      // What was stored becomes the form's new basis. Edits typed during the wait differ from it
      // and stay; if another form is open by now, settle does nothing.
      settle(turn, { ...booking, ...edits, id });
      // Follows a booking to its new day. Rounding down puts yesterday in week −1, where cutting
      // off the fraction would leave it in week 0.
      if (edits.dateKey) setWeek(Math.floor(daysBetween(today, edits.dateKey) / DAYS));
    }, 'Stored');
  const remove = (booking: Draft) =>
    change(async () => {
      await deleteBlock(booking);
      // Null drops the edits, so the form closes or gives way to the booking that was waiting.
      settle(turn, null);
    }, 'Deleted');
  return (
    <>
      <header>
        <h1>Schedule</h1>
        <ScopeKeys calendar={calendar} choose={setScope} />
        <WeekKeys week={week} turnTo={setWeek} />
        <button type="button" className="button go" onClick={() => open(newBooking(first, 18 * 60))}>
          New booking
        </button>
        <small>A plan for people: nothing in it starts by itself.</small>
        <SpareRundown calendar={calendar} change={change} attempt={attempt} />
      </header>
      <Week
        days={Array.from({ length: DAYS }, (_, day) => addDaysToDateKey(first, day))}
        blocks={calendar.blocks}
        selected={draft?.id ?? null}
        open={open}
        book={(dateKey, minutes) => open(newBooking(dateKey, minutes))}
      />
      <aside>
        {draft ? (
          <BookingForm
            key={turn}
            draft={draft}
            save={(edits) => save({ ...placeOf(calendar), ...draft }, edits)}
            remove={() => remove(draft)}
            close={() => {
              // Said before closing, while the draft is at hand. If unsaved edits hold the form
              // open, the focus waits until it is really gone.
              comeBackTo(draft.id ?? null);
              open(null);
            }}
            attempt={attempt}
          />
        ) : (
          <p>Choose a booking, or an empty half-hour to book it.</p>
        )}
        <Question />
      </aside>
      <footer className="foot" role="status">
        {problem ? `▲ ${problem}` : message}
      </footer>
    </>
  );
}

/** A form takes the focus with it: the keys go on at the booking that is named here, as soon as that is there. */
function useWayBack(): (booking: number | null) => void {
  // Null matches no booking, so it means that nothing is waited for.
  const [left, setLeft] = useState<number | null>(null);
  const { calendar } = schedule.use((state) => state);
  const { draft } = opened.use((state) => state);
  // Runs again with each new calendar, because a booking just stored may not be drawn yet when its
  // form closes.
  useEffect(() => {
    const booking = draft ? null : document.querySelector<HTMLElement>(`[data-booking="${left}"]`);
    if (!booking) return;
    // Cleared once found, or a later calendar would pull the focus back again.
    setLeft(null);
    // The body has the focus when the focused element vanished with the form; if somebody has
    // moved on to another control, it stays there.
    if (document.activeElement === document.body) booking.focus();
  }, [draft, left, calendar]);
  return setLeft;
}

interface ScopeKeysProps {
  calendar: Calendar;
  choose: (scope: Scope) => void;
}

/** Whose calendar it is. */
const ScopeKeys = ({ calendar: { teamName, availableScopes, calendarScope }, choose }: ScopeKeysProps) => (
  <span className="seg">
    {availableScopes.team && (
      <button type="button" aria-pressed={calendarScope === 'team'} onClick={() => choose('team')}>
        {teamName ?? 'Team'}
      </button>
    )}
    <button type="button" aria-pressed={calendarScope === 'personal'} onClick={() => choose('personal')}>
      Mine
    </button>
  </span>
);

interface WeekKeysProps {
  /** Counted from this one. */
  week: number;
  turnTo: (week: number) => void;
}

const WeekKeys = ({ week, turnTo }: WeekKeysProps) => (
  <span className="seg">
    <button type="button" aria-label="A week back" onClick={() => turnTo(week - 1)}>
      ‹
    </button>
    <button type="button" onClick={() => turnTo(0)}>
      Today
    </button>
    <button type="button" aria-label="A week on" onClick={() => turnTo(week + 1)}>
      ›
    </button>
  </span>
);

/**
 * An hour from the given minute, with slot as the half-hour's index. From 1410 that is slot 47,
 * 23:30 to 00:30; the end day is left out, as it follows from the times.
 */
const newBooking = (dateKey: string, minutes: number): Draft => ({
  dateKey,
  slot: Math.floor(minutes / 30),
  startTime: timeOf(minutes),
  endTime: timeOf(minutes + 60),
  name: '',
  contentType: 'general',
  eventStatus: 'new',
  color: '',
  loop: false,
  notes: '',
  teamRoles: {},
  playlist: [],
  studioPlan: null,
});
