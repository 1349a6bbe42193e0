/*
 * Starts and stops the stream that a TriCaster sends by itself, and selects a preset for one of
 * its encoders. Everything shown about the device comes from one overview, which is read again
 * after each start or stop. The preset form is independent of that: it posts a name and an encoder
 * and confirms with a note.
 */
import { type FormEvent, useState } from 'react';
import type { StreamingOverview, StreamingStatus } from '../../../../shared/switchers.ts';
import { post, request } from '../../../shared/api.ts';
import { addressOf, type Connection } from '../../../shared/media/connections.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { Segments } from '../../parts/FieldLine.tsx';

/** A TriCaster waits until it has seen its stream start or stop. */
const SLOW_MS = 60_000;

/** The stream that a TriCaster sends out by itself. */
export function OwnStream({ connection }: { connection: Connection }) {
  const root = addressOf(connection.id);
  const [overview, reload] = useLoaded<StreamingOverview>(`${root}/streaming-configurations`, connection);
  const [preset, setPreset] = useState('');
  const [encoder, setEncoder] = useState(1);
  const [busy, setBusy] = useState(false);
  if (!overview) return null;
  // May be true, false or null, where null means that the device doesn't tell. Both buttons are
  // then offered, since each is hidden only when its own state is certain.
  const { active } = overview.status;

  const turn = async (on: boolean) => {
    setBusy(true);
    // Uses request instead of post to set the longer timeout. The status in the answer isn't read;
    // the overview loaded next supplies it.
    await attempt(on ? 'The stream did not start' : 'The stream did not stop', () =>
      request<{ status: StreamingStatus }>(`${root}/streaming-active`, { body: { active: on }, timeout: SLOW_MS }),
    );
    // Runs after a failure too, as a request that timed out may still have taken effect. Busy
    // lasts until this is done, so neither button can be pressed while the state shown is out of
    // date.
    await reload();
    setBusy(false);
  };
  const select = async (event: FormEvent) => {
    event.preventDefault();
    const chosen = await attempt('The preset was not selected', () =>
      post(`${root}/streaming-preset/select`, { name: preset, encoder }),
    );
    // The name and encoder stay in the form, so the same preset can be selected on another encoder
    // next.
    if (chosen) note(`${preset} is selected on encoder ${encoder}`);
  };
  return (
    <>
      <div className="line">
        <h3>Its own stream</h3>
        <small className="end">{busy ? 'Waiting for the TriCaster…' : sayingOf(active)}</small>
        {active !== true && (
          <button type="button" className="button" disabled={busy} onClick={() => turn(true)}>
            Start the stream
          </button>
        )}
        {active !== false && (
          <button type="button" className="button" disabled={busy} onClick={() => turn(false)}>
            Stop the stream
          </button>
        )}
      </div>
      <form className="line" onSubmit={select}>
        <input
          className="input"
          placeholder="Name of a preset on the TriCaster"
          aria-label="Name of a preset on the TriCaster"
          value={preset}
          onChange={(event) => setPreset(event.target.value)}
        />
        <span className="label">Encoder</span>
        <Segments
          value={encoder}
          choices={overview.capabilities.encoders.map((value) => ({ value, label: String(value) }))}
          set={(value) => setEncoder(Number(value))}
        />
        <button type="submit" className="button" disabled={!preset.trim()}>
          Select
        </button>
      </form>
      <p>{overview.notice}</p>
    </>
  );
}

const sayingOf = (active: boolean | null) => {
  // Has to be asked first: null is falsy and would otherwise read as 'Off'.
  if (active === null) return 'It doesn’t tell whether it streams';
  return active ? 'Streaming' : 'Off';
};
