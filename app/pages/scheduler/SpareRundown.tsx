import { useState } from 'react';
import { saveFallback } from './calendar.ts';
import type { Calendar, Fallback, Rows, Scope } from './model.ts';
import { OpenKeys } from './OpenKeys.tsx';
import { RundownChoice } from './RundownChoice.tsx';

type Act = (run: () => Promise<unknown>, done: string) => Promise<void>;

interface Props {
  calendar: Calendar;
  /** Changes the calendar, and shows what it has then. */
  change: Act;
  attempt: Act;
}

/** The rundown that a calendar has ready beside its bookings. */
export function SpareRundown({ calendar, change, attempt }: Props) {
  const { calendarScope: scope, teamId, fallback } = calendar;
  /** The one that was just replaced, and where. */
  const [replaced, setReplaced] = useState<{ scope: Scope; fallback: Fallback } | null>(null);
  const replace = (read: () => Promise<Rows>) =>
    change(async () => {
      await saveFallback(scope, { name: 'Fallback', playlist: await read() });
      setReplaced(fallback?.playlist.length ? { scope, fallback } : null);
    }, 'The spare rundown is stored');
  const takeBack = (before: Fallback) =>
    change(async () => {
      await saveFallback(scope, before);
      setReplaced(null);
    }, 'The spare rundown is the one before');
  return (
    <div className="fallback">
      Spare rundown: <b>{fallback?.playlist.length ? fallback.name : 'nothing'}</b>
      <RundownChoice label="Spare rundown" rows={fallback?.playlist ?? []} choose={replace} />
      {replaced?.scope === scope && (
        <button type="button" className="link" onClick={() => takeBack(replaced.fallback)}>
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
  );
}
