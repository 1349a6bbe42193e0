/*
 * Shows the spare rundown of the current calendar and lets people replace it, open it, or undo the
 * latest replacement. Both changes store through saveFallback inside change; the one replaced is
 * remembered only in this component, together with its place.
 */
import { useState } from 'react';
import { placeOf, saveFallback } from './calendar.ts';
import type { Calendar, Fallback, Place, Rows } from './model.ts';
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
  const { fallback } = calendar;
  const place = placeOf(calendar);
  /** The one that was just replaced, and where. */
  const [replaced, setReplaced] = useState<(Place & { fallback: Fallback }) | null>(null);
  // Reading happens inside change, so a rundown that can't be read stores nothing and its error is
  // shown.
  const replace = (read: () => Promise<Rows>) =>
    change(async () => {
      await saveFallback(place, { name: 'Fallback', playlist: await read() });
      // Here fallback is still the one from when the choice was made, hence the one before. An
      // empty one leaves nothing to take back.
      setReplaced(fallback?.playlist.length ? { ...place, fallback } : null);
    }, 'The spare rundown is stored');
  // The key is offered only while the same calendar shows, so place is where the old one came
  // from. If storing fails, it stays for another try.
  const takeBack = (before: Fallback) =>
    change(async () => {
      await saveFallback(place, before);
      setReplaced(null);
    }, 'The spare rundown is the one before');
  return (
    <div className="fallback">
      Spare rundown: <b>{fallback?.playlist.length ? fallback.name : 'nothing'}</b>
      <RundownChoice label="Spare rundown" rows={fallback?.playlist ?? []} choose={replace} />
      {replaced?.scope === place.scope && replaced.teamId === place.teamId && (
        <button type="button" className="link" onClick={() => takeBack(replaced.fallback)}>
          Take back
        </button>
      )}
      {fallback && (
        <OpenKeys
          key={place.teamId}
          rundown={{ key: `fallback-${place.teamId ?? 'own'}`, title: fallback.name, playlist: fallback.playlist }}
          name={fallback.name}
          as="chosen"
          attempt={attempt}
        />
      )}
    </div>
  );
}
