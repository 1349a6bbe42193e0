/*
 * Shows one notice at a time beside the form, drawn from the shared opened store: a question
 * somebody raised with ask, or else word that a colleague has stored fields which are also edited
 * here. The first link does what the notice names; “Not now” clears a question.
 */
import { useEffect, useRef } from 'react';
import type { Booking } from '../../shared/bookings.ts';
import { opened, stay, yieldToRival } from './opened.ts';

/** What follows from other fields, or isn't in the form. */
type Unasked = 'id' | 'slot' | 'endDateKey' | 'contentType' | 'productionInfo' | 'updatedAt' | 'updatedByName';

/** What a booking's fields are called. */
const NAMES: Record<Exclude<keyof Booking, Unasked>, string> = {
  name: 'title',
  dateKey: 'day',
  startTime: 'time',
  endTime: 'time',
  playlist: 'rundown',
  studioPlan: 'studio',
  eventStatus: 'status',
  color: 'mark',
  loop: 'mark',
  teamRoles: 'people',
  notes: 'notes',
};

/** Whatever this page asks stands here, where nothing moves for it. */
export function Question() {
  const { question, rival, edits } = opened.use((state) => state);
  // Only clashes that are still edited count. The set merges fields with one name: startTime and
  // endTime both say “time” once.
  const fields = new Set(
    rival?.fields.filter((field) => field in edits).map((field) => NAMES[field as keyof typeof NAMES]),
  );
  const news = rival &&
    fields.size > 0 && {
      says: `${rival.name} has changed the ${[...fields].join(' and ')}, too. “Store” replaces that.`,
      act: 'Take theirs',
      run: yieldToRival,
    };
  // A pending question hides the colleague's news, which returns once that is answered.
  const asked = question || news || null;
  const says = asked?.says;
  const line = useRef<HTMLParagraphElement>(null);
  useEffect(() => void (says && line.current?.scrollIntoView({ block: 'nearest' })), [says]);
  // This return stands below the hooks, which have to run on each render.
  if (!asked) return null;
  const answer = () => {
    // The question goes first, since run may raise a new one that clearing afterwards would wipe
    // out.
    stay();
    asked.run();
  };
  return (
    <p className="question" role="alert" ref={line}>
      <span>▲ {says}</span>
      <button type="button" className="link" onClick={answer}>
        {asked.act}
      </button>
      {question && (
        <button type="button" className="link" onClick={stay}>
          Not now
        </button>
      )}
    </p>
  );
}
