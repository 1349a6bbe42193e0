import { type FormEvent, type ReactNode, useEffect, useState } from 'react';
import { formNameOf } from './formNames.ts';
import { addDays, type Block, minutesOf, STATUSES, type Status } from './model.ts';
import { RundownChoice } from './RundownChoice.tsx';
import { StudioPlan } from './StudioPlan.tsx';
import { findOpenedBefore, openAsBooked, openEdited } from './savedRundowns.ts';

export type Draft = Omit<Block, 'id'> & { id?: number };

interface Props {
  draft: Draft;
  /** The form's name goes along, for pages that still talk to it. */
  save: (block: Draft, form: string) => void;
  remove: () => void;
  close: () => void;
  /** Opens a rundown in the controller. */
  open: (run: () => Promise<unknown>) => void;
}

const MARKS = ['#6366f1', '#0ea5b7', '#3f9e6b', '#b98a2f', '#8b5cf6', '#64748b'];

const STATUS_NAMES: Record<Status, string> = {
  new: 'New',
  todo: 'To do',
  requested: 'Requested',
  playout: 'Ready',
  done: 'Done',
  postponed: 'Postponed',
  cancelled: 'Cancelled',
};

export function BookingForm({ draft, save, remove, close, open }: Props) {
  const [block, setBlock] = useState(draft);
  const [form] = useState(() => formNameOf(draft));
  const [people, setPeople] = useState(linesOf(draft.teamRoles));
  const set = (patch: Partial<Draft>) => setBlock((now) => ({ ...now, ...patch }));
  const submit = (event: FormEvent) => {
    event.preventDefault();
    const { startTime, endTime, dateKey } = block;
    const overnight = startTime && endTime && minutesOf(endTime) <= minutesOf(startTime);
    const slot = startTime ? Math.floor(minutesOf(startTime) / 30) : block.slot;
    const endDateKey = overnight ? addDays(dateKey, 1) : dateKey;
    save({ ...block, slot, endDateKey, teamRoles: rolesOf(people) }, form);
  };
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
        <input
          className="input"
          type="date"
          required
          value={block.dateKey}
          onChange={(event) => set({ dateKey: event.target.value })}
        />
      </Line>
      <Line label="Time">
        <span className="times">
          <Time label="Start" value={block.startTime} set={(startTime) => set({ startTime })} />
          to
          <Time label="End" value={block.endTime} set={(endTime) => set({ endTime })} />
        </span>
      </Line>
      <Line label="Rundown">
        <RundownChoice rows={block.playlist} choose={(playlist) => set({ playlist })} />
      </Line>
      <Line label="Studio">
        <StudioPlan
          form={form}
          booking={[block.name || 'Untitled', block.dateKey, block.startTime].filter(Boolean).join(' · ')}
          plan={block.studioPlan}
          take={(studioPlan) => set({ studioPlan })}
        />
      </Line>
      <Line label="Status">
        <select
          className="input"
          value={block.eventStatus}
          onChange={(event) => set({ eventStatus: event.target.value as Status })}
        >
          {STATUSES.map((status) => (
            <option key={status} value={status}>
              {STATUS_NAMES[status]}
            </option>
          ))}
        </select>
      </Line>
      <Line label="Mark">
        <span className="marks">
          {MARKS.map((mark) => (
            <button
              type="button"
              key={mark}
              aria-label={mark}
              aria-pressed={(block.color || MARKS[0]) === mark}
              style={{ background: mark }}
              onClick={() => set({ color: mark })}
            />
          ))}
          <label>
            <input type="checkbox" checked={block.loop} onChange={(event) => set({ loop: event.target.checked })} /> For
            a loop
          </label>
        </span>
      </Line>
      <Line label="People">
        <textarea
          className="input"
          rows={3}
          dir="auto"
          placeholder="Director: Name"
          value={people}
          onChange={(event) => setPeople(event.target.value)}
        />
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
        <button type="submit" className="button go">
          {block.id ? 'Store' : 'Book'}
        </button>
        {isStored(block) && <OpenKeys block={block} open={open} />}
        <button type="button" className="link" onClick={close}>
          Close
        </button>
        {block.id && (
          <button type="button" className="link" onClick={remove}>
            Delete
          </button>
        )}
      </div>
    </form>
  );
}

const isStored = (block: Draft): block is Block => block.id !== undefined;

/** A booking that was opened before has been edited since, perhaps: both can be had. */
function OpenKeys({ block, open }: { block: Block; open: Props['open'] }) {
  const [before, setBefore] = useState<string | null>(null);
  const { id } = block;
  useEffect(() => void findOpenedBefore({ id }).then(setBefore, () => setBefore(null)), [id]);
  const asBooked = () => open(async () => setBefore(await openAsBooked(block)));
  return (
    <>
      {before && (
        <button type="button" className="button" onClick={() => open(() => openEdited(before))}>
          Open as edited
        </button>
      )}
      <button type="button" className="button" disabled={!block.playlist.length} onClick={asBooked}>
        {before ? 'Open as booked' : 'Open in controller'}
      </button>
    </>
  );
}

interface TimeProps {
  label: string;
  value: string | null;
  set: (time: string) => void;
}

/** On the 24-hour clock, whatever the browser's language. */
const Time = ({ label, value, set }: TimeProps) => (
  <input
    className="input"
    required
    pattern="([01]\d|2[0-3]):[0-5]\d"
    placeholder="18:00"
    aria-label={label}
    value={value ?? ''}
    onChange={(event) => set(event.target.value)}
  />
);

const Line = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="field">
    <span>{label}</span>
    {children}
  </div>
);

const linesOf = (roles: Record<string, string>) =>
  Object.entries(roles)
    .map(([role, name]) => `${role}: ${name}`)
    .join('\n');

function rolesOf(text: string): Record<string, string> {
  const lines = text.split('\n').filter((line) => line.trim());
  return Object.fromEntries(
    lines.map((line) => {
      const [role = '', ...name] = line.split(':');
      return [role.trim(), name.join(':').trim()];
    }),
  );
}
