/*
 * Draws the track that is on, with its elapsed part, and turns presses and keys into seconds for
 * `seek`. The position isn't stored here: timesOf works it out from the given state and a running
 * clock on each render. Left shows the remaining time in the same way.
 */
import type { KeyboardEvent, PointerEvent } from 'react';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { Film } from '../../shared/media/Film.tsx';
import { type Heard, timesOf } from '../../shared/musicPlayers.ts';
import { useSteadyNow } from '../../shared/now.ts';
import { clock } from '../../shared/time.ts';

interface Props {
  state: Heard;
  /** Null where the file isn't known. */
  file: MediaFile | null;
  seek: (seconds: number) => void;
}

/**
 * Seconds per key. PageUp goes forward and PageDown back, as on other sliders.
 */
const STEPS: Record<string, number> = { ArrowLeft: -5, ArrowRight: 5, PageDown: -30, PageUp: 30 };

/** What is on, as a picture of its sound: a press plays from there, and arrows from a little before or after. */
export function Now({ state, file, seek }: Props) {
  const { now } = state;
  const { position } = timesOf(state, useSteadyNow());
  if (!now) return <div className="heard-now" />;
  // 45 s of 180 s gives 25%. A length of 0 means unknown and must not be divided by.
  const part = now.seconds ? `${(100 * position) / now.seconds}%` : '0%';
  const press = ({ clientX, currentTarget }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    // The press counts as a share of the width: 300 px into 1200 px of a 200 s track plays from 50
    // s.
    if (now.seconds) seek((now.seconds * (clientX - left)) / width);
  };
  const typed = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    // Other keys leave before preventDefault, so Tab still moves the focus.
    if (!step) return;
    // Held keys are stopped here too, otherwise the page could scroll although only the first
    // press seeks.
    event.preventDefault();
    // each step is heard
    if (now.seconds && !event.repeat) seek(Math.max(0, position + step));
  };
  const times = `${clock(position)} of ${clock(now.seconds)}`;
  return (
    <div className="heard-now">
      <b dir="auto">{now.name}</b>
      {now.seconds > 0 && <span className="times">{times}</span>}
      {file && <Film key={`${file.connectionId} ${file.path}`} file={file} />}
      <i className="past" style={{ width: part }} />
      <i className="head" style={{ left: part }} />
      <div
        className="seek"
        role="slider"
        tabIndex={0}
        aria-label="Time in the track"
        aria-valuemin={0}
        aria-valuemax={now.seconds}
        aria-valuenow={Math.floor(position)}
        aria-valuetext={times}
        title="Press to play from here"
        onPointerDown={press}
        onKeyDown={typed}
      />
    </div>
  );
}

export function Left({ state }: { state: Heard }) {
  const { left } = timesOf(state, useSteadyNow());
  // Compared with null, because 0 seconds left is still a time to show.
  return left === null ? null : clock(left);
}
