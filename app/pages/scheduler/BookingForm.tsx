/*
 * Renders the form in which one booking is made or changed. What it shows is the calendar's draft
 * with the unsaved edits from the shared store laid over it, and a change in a field goes back
 * into that store as a patch, which renders the form anew. Submitting hands over the edits alone,
 * not the merged booking. Whether the booking has an id decides between booking and storing, and
 * whether deleting and opening its keys are offered. The smaller components below turn single
 * values into inputs and back.
 */
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import { BOOKING_STATUSES, type BookingStatus } from '../../shared/bookings.ts';
import { plainDigits } from '../../shared/plainDigits.ts';
import { formNameOf } from './formNames.ts';
import { type Draft, dayInWords, STATUS_NAMES } from './model.ts';
import { OpenKeys } from './OpenKeys.tsx';
import { ask, edit, isSame, opened } from './opened.ts';
import { linesOf, rolesOf } from './people.ts';
import { RundownChoice } from './RundownChoice.tsx';
import { StudioPlan } from './StudioPlan.tsx';

interface Props {
  /** The booking as the calendar has it now. */
  draft: Draft;
  /**
   * Gets just the fields that were changed here, so the rest of the booking isn't written back
   * with old values.
   */
  save: (edits: Partial<Draft>) => Promise<void>;
  remove: () => void;
  close: () => void;
  /** Does something, and tells whether it worked. */
  attempt: (run: () => Promise<unknown>, done?: string) => Promise<void>;
}

/**
 * The keys are what is stored as the booking's colour, the values are read out as names. The order
 * counts: the first one appears chosen while a booking has no colour.
 */
const MARKS = {
  '#6366f1': 'Indigo',
  '#0ea5b7': 'Turquoise',
  '#3f9e6b': 'Green',
  '#b98a2f': 'Ochre',
  '#8b5cf6': 'Violet',
  '#64748b': 'Grey',
};

export function BookingForm({ draft, save, remove, close, attempt }: Props) {
  const { edits, turn } = opened.use((state) => state);
  const [isBusy, setIsBusy] = useState(false);
  // Edits win field by field. If only the name was edited and a colleague moves the start from
  // 18:00 to 19:00, the form shows the edited name together with 19:00.
  const block = { ...draft, ...edits };
  // The turn goes along with each patch, as the store keeps edits for the booking that is open and
  // not for this component.
  const set = (patch: Partial<Draft>) => edit(turn, patch);
  /** What is under way must be there before anything is stored, and nothing is stored twice. */
  const during = async (task: Promise<void>) => {
    // Disables the submit button until the task is over, both while saving and while a chosen
    // rundown is still being read.
    setIsBusy(true);
    await task;
    setIsBusy(false);
  };
  const submit = (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    void during(save(edits));
  };
  // Nothing is deleted here: the removal is handed over together with the question.
  const askToDelete = () => ask({ says: 'Delete this booking for good?', act: 'Delete it', run: remove });
  return (
    <form className="booking-form" onSubmit={submit}>
      <Line label="Title">
        <input
          className="input"
          // biome-ignore lint/a11y/noAutofocus: a booking was just opened to be named
          autoFocus
          dir="auto"
          value={block.name}
          onChange={(event) => set({ name: event.target.value })}
        />
      </Line>
      <Line label="Day">
        <span className="day-of">
          <input
            className="input"
            type="date"
            required
            value={block.dateKey}
            onChange={(event) => set({ dateKey: event.target.value })}
          />
          {/* the browser writes it in its own order of day and month */}
          <small>{block.dateKey && Object.values(dayInWords(block.dateKey)).join(' ')}</small>
        </span>
      </Line>
      <Lines label="Time">
        <span className="times">
          <Time label="Start" value={block.startTime} set={(startTime) => set({ startTime })} />
          to
          <Time label="End" value={block.endTime} set={(endTime) => set({ endTime })} />
        </span>
      </Lines>
      <Line label="Rundown">
        <RundownChoice
          rows={block.playlist}
          choose={(read) => during(attempt(async () => set({ playlist: await read() })))}
        />
      </Line>
      <Lines label="Studio">
        <StudioPlan
          form={formNameOf(draft.id, turn)}
          booking={[block.name || 'Untitled', block.dateKey, block.startTime].filter(Boolean).join(' · ')}
          plan={block.studioPlan}
          take={(studioPlan) => set({ studioPlan })}
        />
      </Lines>
      <Line label="Status">
        <StatusChoice value={block.eventStatus} set={(eventStatus) => set({ eventStatus })} />
      </Line>
      <Lines label="Mark">
        <Marks block={block} set={set} />
      </Lines>
      <Line label="People">
        <People roles={block.teamRoles} set={(teamRoles) => set({ teamRoles })} />
      </Line>
      <Line label="Notes">
        <textarea
          className="input"
          rows={3}
          dir="auto"
          value={block.notes}
          onChange={(event) => set({ notes: event.target.value })}
        />
      </Line>
      <div className="actions">
        <button type="submit" className="button go" disabled={isBusy}>
          {block.id ? 'Store' : 'Book'}
        </button>
        <button type="button" className="link" onClick={close}>
          Close
        </button>
        {block.id && (
          <button type="button" className="link" onClick={askToDelete}>
            Delete
          </button>
        )}
      </div>
      {block.id && (
        <div className="actions">
          <OpenKeys rundown={plannedAs(block)} name={block.name || 'Untitled'} as="booked" attempt={attempt} />
        </div>
      )}
    </form>
  );
}

/**
 * Gets the merged booking, so unsaved edits count in it too. An id of 7 gives the key booking-7.
 * Parts of the title that are empty or null drop out, and a start of 18:00 is written as 18.00.
 */
const plannedAs = ({ id, name, dateKey, startTime, playlist }: Draft) => ({
  key: `booking-${id}`,
  title: [name || 'Booking', dateKey, startTime?.replace(':', '.')].filter(Boolean).join(' '),
  playlist,
});

interface StatusProps {
  value: BookingStatus;
  set: (status: BookingStatus) => void;
}

/**
 * The cast holds because the options are made from BOOKING_STATUSES and from nothing else.
 */
const StatusChoice = ({ value, set }: StatusProps) => (
  <select className="input" value={value} onChange={(event) => set(event.target.value as BookingStatus)}>
    {BOOKING_STATUSES.map((status) => (
      <option key={status} value={status}>
        {STATUS_NAMES[status]}
      </option>
    ))}
  </select>
);

interface MarksProps {
  /**
   * Its colour may be empty; then the first mark is shown as checked, but nothing is stored until
   * one is chosen.
   */
  block: Draft;
  set: (patch: Partial<Draft>) => void;
}

/** How the booking stands out in the week. */
const Marks = ({ block, set }: MarksProps) => (
  <span className="marks">
    {Object.entries(MARKS).map(([mark, name], at) => (
      <input
        type="radio"
        name="mark"
        key={mark}
        aria-label={name}
        checked={block.color ? block.color === mark : at === 0}
        style={{ backgroundColor: mark }}
        onChange={() => set({ color: mark })}
      />
    ))}
    <label>
      <input type="checkbox" checked={block.loop} onChange={(event) => set({ loop: event.target.checked })} /> For a
      loop
    </label>
  </span>
);

interface PeopleProps {
  /**
   * The parsed list, not the text. It changes with each key typed here, and also when the calendar
   * brings another list.
   */
  roles: Draft['teamRoles'];
  set: (roles: Draft['teamRoles']) => void;
}

/** As it was typed, unless a colleague has changed the list since. */
function People({ roles, set }: PeopleProps) {
  // Null until somebody types; up to then the text is written out from the roles.
  const [typed, setTyped] = useState<string | null>(null);
  // The typed text stays only as long as it parses to the very roles handed in. Writing the lines
  // out from the roles after each key could drop a half-typed line or move spaces under the
  // cursor. Once the roles differ, the text gives way to the list as it is now.
  const isTyped = typed !== null && isSame(rolesOf(typed), roles);
  return (
    <textarea
      className="input"
      rows={3}
      dir="auto"
      placeholder="Director: Name"
      value={isTyped ? typed : linesOf(roles)}
      onChange={({ target: { value } }) => {
        // Both are needed: the text keeps the field as it was typed, and the parsed roles are what
        // the booking gets.
        setTyped(value);
        set(rolesOf(value));
      }}
    />
  );
}

interface TimeProps {
  label: string;
  /**
   * Null shows as an empty field, which the required attribute keeps from being submitted.
   */
  value: string | null;
  /**
   * Gets the text after each key, so it may be unfinished, such as 18: without minutes. Only
   * submitting holds it against the pattern, which takes 00:00 to 23:59 and refuses 24:00 or 9:30.
   */
  set: (time: string) => void;
}

/** On the 24-hour clock, whatever the browser's language. What is still being composed stays as it is. */
const Time = ({ label, value, set }: TimeProps) => (
  <input
    className="input"
    required
    pattern="([01]\d|2[0-3]):[0-5]\d"
    placeholder="18:00"
    aria-label={label}
    value={value ?? ''}
    onChange={({ target, nativeEvent }) =>
      set((nativeEvent as InputEvent).isComposing ? target.value : withColon(target.value))
    }
    onCompositionEnd={({ currentTarget }) => set(withColon(currentTarget.value))}
  />
);

/** Many countries write 18.30. */
const withColon = (typed: string) => plainDigits(typed).replace('.', ':');

interface LineProps {
  label: string;
  children: ReactNode;
}

/** One field and its name. */
const Line = ({ label, children }: LineProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: its field is handed in
  <label className="field">
    <span>{label}</span>
    {children}
  </label>
);

/** Several that belong together; each has a name of its own. */
function Lines({ label, children }: LineProps) {
  // Each group needs an id of its own, since several stand in one form and each is named by its
  // own span. A label element around them would belong to the first field alone.
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a grid with its legend
    <div className="field" role="group" aria-labelledby={id}>
      <span id={id}>{label}</span>
      {children}
    </div>
  );
}
