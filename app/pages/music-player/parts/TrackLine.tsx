/*
 * Draws one row for both the own list and that of another computer, with its state worked out from
 * the index and what the player tells. The row keeps no state of its own apart from the element
 * that it scrolls to. The colour and the words at the end come from the same few flags, so a
 * change to one flag shows in both.
 */
import { type HTMLAttributes, useEffect, useRef } from 'react';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { Film } from '../../shared/media/Film.tsx';
import type { Heard } from '../../shared/musicPlayers.ts';
import type { ListedTrack } from '../../shared/musicState.ts';
import { clock, timeOfDay } from '../../shared/time.ts';
import { Left } from './Now.tsx';

/**
 * Other attributes of the list item are spread last, so a className passed in would replace the
 * row's own classes.
 */
interface Props extends HTMLAttributes<HTMLLIElement> {
  index: number;
  track: ListedTrack;
  state: Heard;
  file: MediaFile | null;
  isChosen: boolean;
  /** Red is for the outputs of this computer. */
  isFar?: boolean;
  /** Takes it out of the list. */
  remove?: () => void;
}

/** One track of a list, in the words and colours of the rundown. */
export function TrackLine({ index, track, state, file, isChosen, isFar = false, remove, ...others }: Props) {
  const { now, next } = state;
  const isOn = now?.index === index;
  // The track that is on can't also be next: with now.index 2 and next 2 the row shows only that
  // it plays.
  const isNext = !isOn && next === index;
  const { name, from, seconds, playedAt, problem } = track;
  const isOnAir = isOn && !isFar && !now.isPaused && now.outputs.length > 0;
  // The first match wins. A track with a problem that plays again is "here" or "air", and one that
  // was played but has a problem is "bad" rather than "done".
  const kind = isOnAir ? 'air' : isOn ? 'here' : problem ? 'bad' : playedAt ? 'done' : '';
  const line = useRef<HTMLLIElement>(null);
  // With "nearest" a row that is already in view doesn't move. The index is a dependency so that a
  // chosen row is followed when its place changes.
  useEffect(() => {
    if (isChosen) line.current?.scrollIntoView({ block: 'nearest' });
  }, [isChosen, index]);
  return (
    <li
      ref={line}
      className={`row ${kind} ${isNext ? 'next' : ''} ${isChosen ? 'sel' : ''}`}
      aria-current={isChosen}
      {...others}
    >
      <span className="no">{index + 1}</span>
      <span>
        <b dir="auto">{name}</b>
        <small dir="auto">{from}</small>
      </span>
      {file ? <Film file={file} /> : <i />}
      <span className="time">{seconds > 0 && clock(seconds)}</span>
      <span className="st">
        {isOn && (
          <>
            <em>{now.isPaused ? 'PAUSED' : isOnAir ? 'ON AIR' : 'PLAYS'}</em>
            <b>
              <Left state={state} />
            </b>
          </>
        )}
        {isNext && !problem && <em>NEXT</em>}
        {!isOn && problem && <b>▲ {problem}</b>}
        {!isOn && !isNext && !problem && playedAt && `Played ${timeOfDay(playedAt)}`}
      </span>
      {remove && !isOn && (
        <button
          type="button"
          className="remove"
          tabIndex={-1}
          title="Take out of the list (Delete)"
          aria-label={`Remove ${name}`}
          onClick={remove}
        >
          ×
        </button>
      )}
    </li>
  );
}
