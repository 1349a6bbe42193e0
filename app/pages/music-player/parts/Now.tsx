import type { PointerEvent } from 'react';
import { clock } from '../../controller/model/time.ts';
import { Film } from '../../controller/parts/Film.tsx';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { type Heard, timesOf } from '../../shared/musicPlayers.ts';
import { useSteadyNow } from '../../shared/now.ts';

interface Props {
  state: Heard;
  /** Null where the file isn't known. */
  file: MediaFile | null;
  seek: (seconds: number) => void;
}

/** What is on, as a picture of its sound: a press plays from there. */
export function Now({ state, file, seek }: Props) {
  const { now } = state;
  const { position } = timesOf(state, useSteadyNow());
  if (!now) return <div className="heard-now" />;
  const part = now.seconds ? `${(100 * position) / now.seconds}%` : '0%';
  const press = ({ clientX, currentTarget }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    if (now.seconds) seek((now.seconds * (clientX - left)) / width);
  };
  return (
    <div className="heard-now" title="Press to play from here" onPointerDown={press}>
      <b dir="auto">{now.name}</b>
      {now.seconds > 0 && (
        <span className="times">
          {clock(position)} of {clock(now.seconds)}
        </span>
      )}
      {file && <Film key={`${file.connectionId} ${file.path}`} file={file} />}
      <i className="past" style={{ width: part }} />
      <i className="head" style={{ left: part }} />
    </div>
  );
}

export function Left({ state }: { state: Heard }) {
  const { left } = timesOf(state, useSteadyNow());
  return left === null ? null : clock(left);
}
