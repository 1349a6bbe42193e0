import { useCallback, useEffect, useState } from 'react';
import { wordsOf } from '../shared/api.ts';
import { openSocket } from '../shared/socket.ts';
import { BookingForm, type Draft } from './BookingForm.tsx';
import { deleteBlock, readCalendar, type Scope, saveBlock, saveFallback } from './calendar.ts';
import { keepFormName } from './formNames.ts';
import { addDays, type Block, type Calendar, keyOfDate, timeOf } from './model.ts';
import { RundownChoice } from './RundownChoice.tsx';
import { Week } from './Week.tsx';

const DAYS = 7;
const socket = openSocket();

export function Scheduler() {
  const [first, setFirst] = useState(() => keyOfDate(new Date()));
  const [scope, setScope] = useState<Scope>('team');
  const [calendar, setCalendar] = useState<Calendar | null>(null);
  const [draft, setDraft] = useState<Draft | null>(null);
  const [message, setMessage] = useState('');

  const attempt = useCallback(async (run: () => Promise<unknown>, done = '') => {
    try {
      await run();
      setMessage(done);
    } catch (error) {
      setMessage(`▲ ${wordsOf(error)}`);
    }
  }, []);
  const load = useCallback(
    () => attempt(async () => setCalendar(await readCalendar(scope, first, DAYS))),
    [attempt, scope, first],
  );

  useEffect(() => {
    void load();
    // Nobody tells a page of what was booked before it is connected.
    const news = ['connect', 'playlist-scheduler:update'];
    for (const event of news) socket.on(event, load);
    window.addEventListener('focus', load);
    return () => {
      for (const event of news) socket.off(event, load);
      window.removeEventListener('focus', load);
    };
  }, [load]);

  const change = (run: () => Promise<unknown>, done: string) =>
    attempt(async () => {
      await run();
      setDraft(null);
      setCalendar(await readCalendar(scope, first, DAYS));
    }, done);
  const open = (run: () => Promise<unknown>) => attempt(run, 'It is open in the controller');

  if (!calendar) return <p className="foot">{message || 'Reading the calendar…'}</p>;
  const { teamName, availableScopes, calendarScope, blocks, fallback } = calendar;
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
          <button type="button" aria-label="A week back" onClick={() => setFirst(addDays(first, -DAYS))}>
            ‹
          </button>
          <button type="button" onClick={() => setFirst(keyOfDate(new Date()))}>
            Today
          </button>
          <button type="button" aria-label="A week on" onClick={() => setFirst(addDays(first, DAYS))}>
            ›
          </button>
        </span>
        <button type="button" className="button go" onClick={() => setDraft(newBlock(first, 18 * 60))}>
          New booking
        </button>
        <small>A plan for people: nothing in it starts by itself.</small>
        <div className="fallback">
          Spare rundown: <b>{fallback?.playlist.length ? fallback.name : 'nothing'}</b>
          <RundownChoice
            rows={fallback?.playlist ?? []}
            choose={(playlist) =>
              change(() => saveFallback(scope, { name: 'Fallback', playlist }), 'The spare rundown is stored')
            }
          />
        </div>
      </header>
      <Week
        days={Array.from({ length: DAYS }, (_, day) => addDays(first, day))}
        blocks={blocks}
        selected={draft?.id ?? null}
        open={setDraft}
        book={(dateKey, minutes) => setDraft(newBlock(dateKey, minutes))}
      />
      <aside>
        {draft ? (
          <BookingForm
            key={`${draft.id} ${draft.dateKey} ${draft.slot}`}
            draft={draft}
            save={(block, form) =>
              change(async () => {
                const { id } = await saveBlock(scope, block);
                keepFormName(id, form);
              }, 'Stored')
            }
            remove={() => change(() => deleteBlock(scope, draft as Block), 'Deleted')}
            close={() => setDraft(null)}
            open={open}
          />
        ) : (
          <p>Choose a booking, or an empty half-hour to book it.</p>
        )}
      </aside>
      <footer className="foot" role="status">
        {message}
      </footer>
    </>
  );
}

const newBlock = (dateKey: string, minutes: number): Draft => ({
  dateKey,
  slot: Math.floor(minutes / 30),
  startTime: timeOf(minutes),
  endDateKey: dateKey,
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
