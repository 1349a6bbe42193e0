import { useCallback, useEffect, useState } from 'react';
import { addDaysToDateKey, daysBetween } from '../../shared/calendarDays.ts';
import { wordsOf } from '../shared/api.ts';
import { useToday } from '../shared/now.ts';
import { BookingForm } from './BookingForm.tsx';
import { deleteBlock, GONE, saveBlock, saveFallback } from './calendar.ts';
import { tellNumber } from './formNames.ts';
import { type Draft, type Fallback, type Scope, timeOf } from './model.ts';
import { OpenKeys } from './OpenKeys.tsx';
import { ask, open, opened, settle } from './opened.ts';
import { Question } from './Question.tsx';
import { RundownChoice } from './RundownChoice.tsx';
import { DAYS, look, schedule, show } from './state.ts';
import { Week } from './Week.tsx';

export function Scheduler() {
  const { calendar, problem } = schedule.use((state) => state);
  const [scope, setScope] = useState<Scope>('team');
  const [week, setWeek] = useState(0);
  const { draft, turn } = opened.use((state) => state);
  const [message, setMessage] = useState('');
  const [left, setLeft] = useState<number | null>(null);
  /** The spare rundown that was just replaced, and where. */
  const [replaced, setReplaced] = useState<{ scope: Scope; fallback: Fallback } | null>(null);
  const today = useToday();
  const first = addDaysToDateKey(today, week * DAYS);
  useEffect(() => show(scope, first), [scope, first]);
  // A form takes the focus with it: the keys go on at its booking, as soon as that is there.
  useEffect(() => {
    const booking = draft ? null : document.querySelector<HTMLElement>(`[data-booking="${left}"]`);
    if (!booking) return;
    setLeft(null);
    if (document.activeElement === document.body) booking.focus();
  }, [draft, left, calendar]);

  const attempt = useCallback(async (run: () => Promise<unknown>, done = '') => {
    try {
      await run();
      setMessage(done);
    } catch (error) {
      setMessage(`▲ ${wordsOf(error)}`);
    }
  }, []);

  if (!calendar) return <p className="foot">{problem ? `▲ ${problem}` : 'Reading the calendar…'}</p>;
  const { teamName, teamId, availableScopes, calendarScope, blocks, fallback } = calendar;

  const change = (run: () => Promise<unknown>, done: string) =>
    attempt(async () => {
      await run();
      await look();
    }, done);
  const save = (booking: Draft, edits: Partial<Draft>): Promise<void> =>
    change(async () => {
      const { id } = await saveBlock(booking, edits).catch((error) => {
        const { id: gone, ...anew } = booking;
        const run = () => void save(anew, edits);
        if (wordsOf(error) === GONE) ask({ says: 'Somebody has deleted this booking.', act: 'Book it again', run });
        throw error;
      });
      if (!booking.id) tellNumber(turn, id);
      setLeft(id);
      settle(turn, { ...booking, ...edits, id });
      if (edits.dateKey) setWeek(Math.floor(daysBetween(today, edits.dateKey) / DAYS));
    }, 'Stored');
  return (
    <>
      <header>
        <h1>Schedule</h1>
        <span className="seg">
          {availableScopes.team && (
            <button type="button" aria-pressed={calendarScope === 'team'} onClick={() => setScope('team')}>
              {teamName ?? 'Team'}
            </button>
          )}
          <button type="button" aria-pressed={calendarScope === 'personal'} onClick={() => setScope('personal')}>
            Mine
          </button>
        </span>
        <span className="seg">
          <button type="button" aria-label="A week back" onClick={() => setWeek(week - 1)}>
            ‹
          </button>
          <button type="button" onClick={() => setWeek(0)}>
            Today
          </button>
          <button type="button" aria-label="A week on" onClick={() => setWeek(week + 1)}>
            ›
          </button>
        </span>
        <button type="button" className="button go" onClick={() => open(newBooking(first, 18 * 60))}>
          New booking
        </button>
        <small>A plan for people: nothing in it starts by itself.</small>
        <div className="fallback">
          Spare rundown: <b>{fallback?.playlist.length ? fallback.name : 'nothing'}</b>
          <RundownChoice
            label="Spare rundown"
            rows={fallback?.playlist ?? []}
            choose={(read) =>
              change(async () => {
                await saveFallback(calendarScope, { name: 'Fallback', playlist: await read() });
                setReplaced(fallback?.playlist.length ? { scope: calendarScope, fallback } : null);
              }, 'The spare rundown is stored')
            }
          />
          {replaced?.scope === calendarScope && (
            <button
              type="button"
              className="link"
              onClick={() =>
                change(async () => {
                  await saveFallback(calendarScope, replaced.fallback);
                  setReplaced(null);
                }, 'The spare rundown is the one before')
              }
            >
              Take back
            </button>
          )}
          {fallback && (
            <OpenKeys
              rundown={{ key: `fallback-${teamId ?? 'own'}`, title: fallback.name, playlist: fallback.playlist }}
              name={fallback.name}
              as="chosen"
              attempt={attempt}
            />
          )}
        </div>
      </header>
      <Week
        days={Array.from({ length: DAYS }, (_, day) => addDaysToDateKey(first, day))}
        blocks={blocks}
        selected={draft?.id ?? null}
        open={open}
        book={(dateKey, minutes) => open(newBooking(dateKey, minutes))}
      />
      <aside>
        {draft ? (
          <BookingForm
            key={turn}
            draft={draft}
            save={(edits) => save({ scope: calendarScope, ...draft }, edits)}
            remove={() =>
              change(async () => {
                await deleteBlock(draft);
                settle(turn, null);
              }, 'Deleted')
            }
            close={() => {
              setLeft(draft.id ?? null);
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
