/*
 * Turns a row into a clip with clipIn and draws the controls for which part of it plays, how it
 * sounds and how it is laid over others. No control keeps an edit of its own: each hands a patch
 * to set, and shows the new value once it comes back in the row. The strip and the two time fields
 * share one path, play, which sends both ends through playingPart. What is on air comes in beside
 * the row, and feeds the playhead and the Undo buttons.
 */
import { fileKey } from '../../shared/media/files.ts';
import '../../shared/media/clip.css';
import type { CSSProperties, PointerEvent } from 'react';
import type { OnAir } from '../../../shared/air.ts';
import { Film } from '../../shared/media/Film.tsx';
import { useSteadyNow } from '../../shared/now.ts';
import { LevelFader } from '../../shared/parts/LevelFader.tsx';
import { TimeField } from '../../shared/parts/TimeField.tsx';
import { clock, point } from '../../shared/time.ts';
import { type Clip, clipIn, MUSIC_FADE_SECONDS, playingPart } from '../model/clip.ts';
import type { Change } from '../model/command.ts';
import type { Row } from '../model/rundown.ts';
import { Copies } from '../panels/media/Copies.tsx';
import { preparation } from '../state/media/preparation.ts';

interface Props {
  row: Row;
  /**
   * Without it the strip has no playhead, and undoing the level goes to a gain of 1.
   */
  onAir: OnAir | undefined;
  /** How its sound differs on air. */
  changeOf: (name: string) => Change | undefined;
  /**
   * Takes only the settings that a control changes, under the names the row uses: the Transparent
   * toggle reads transparent but writes preserveAlpha, and the music toggle writes seconds, 0 for
   * off.
   */
  set: (patch: Record<string, unknown>) => void;
}

/** What of a file plays, and how. */
export function ClipFields({ row, onAir, changeOf, set }: Props) {
  // The order of the names decides which is which: sound is the change of muted, level that of
  // gain. Both are undefined while nothing differs.
  const [sound, level] = ['muted', 'gain'].map(changeOf);
  const clip = clipIn(row);
  const { type, full, from, to, muted, transparent, fadesMusic } = clip;
  // The set of files being made is asked only for a transparent clip, so the note about the light
  // copy can't appear for another one.
  const isBeingMade = preparation.use(({ making }) => transparent && making.has(fileKey(clip)));
  // Both ends go along each time, also when just one has moved, so playingPart has the whole range
  // to work with.
  const play = (start: number, end: number) => set(playingPart(clip, start, end));
  return (
    <>
      {type !== 'image' && full > 0 && <Strip clip={clip} onAir={onAir} play={play} />}
      {type !== 'image' && (
        <div className="ends-at">
          <TimeField label="From" show={point} seconds={from} set={(start) => play(start, to)} />
          <TimeField label="To" show={point} empty="end" seconds={to} set={(end) => play(from, end)} />
          {full > 0 && (
            <span>
              {clock(to - from)} of {clock(full)}
            </span>
          )}
        </div>
      )}
      <div className="f inline">
        <span className="label">Play</span>
        <div className="toggles">
          {type === 'video' && (
            <Toggle isOn={!muted} isChanged={Boolean(sound)} press={() => set({ muted: !muted })}>
              Sound
            </Toggle>
          )}
          {type !== 'audio' && (
            <Toggle
              isOn={transparent}
              title="It lies over the clip that is on air"
              press={() => set({ preserveAlpha: !transparent })}
            >
              Transparent
            </Toggle>
          )}
          {type !== 'image' && (
            <Toggle
              isOn={fadesMusic}
              title="Fade the music out"
              press={() => set({ crossfadeSeconds: fadesMusic ? 0 : MUSIC_FADE_SECONDS })}
            >
              {type === 'audio' ? 'Fade the music out' : '♪ out'}
            </Toggle>
          )}
        </div>
        {isBeingMade && !sound && (
          <span className="was">
            <span>The outputs’ light copy is still being made</span>
          </span>
        )}
        {sound && <Was change={sound} undo={() => set({ muted: !muted })} />}
      </div>
      {type !== 'image' && (
        <div className="f inline">
          <span className="label">Level</span>
          <div className="level">
            <LevelFader gain={clip.gain} set={(gain) => set({ gain })} />
          </div>
          {level && <Was change={level} undo={() => set({ gain: onAir?.command.ndiVideo?.gain ?? 1 })} />}
        </div>
      )}
      <div className="f inline">
        <span className="label">Copies</span>
        <Copies file={{ ...clip, ...(row.mediaId ? { mediaId: String(row.mediaId) } : {}) }} />
      </div>
    </>
  );
}

/**
 * What undo does is up to the caller. Sound has two states, so flipping it is enough to get back;
 * the level has to read its old gain from the command on air.
 */
const Was = ({ change, undo }: { change: Change; undo: () => void }) => (
  <span className="was">
    <span>On air: {change.was}</span>
    <button type="button" onClick={undo}>
      Undo
    </button>
  </span>
);

interface ToggleProps {
  isOn: boolean;
  /** On air it is the other way. */
  isChanged?: boolean;
  title?: string;
  press: () => void;
  children: string;
}

/**
 * The rest in about holds the title and the children, so the label reaches the button through the
 * spread and not between its tags.
 */
const Toggle = ({ isOn, isChanged = false, press, ...about }: ToggleProps) => (
  <button
    type="button"
    className={`button ${isChanged ? 'diff' : ''}`}
    aria-pressed={isOn}
    onClick={press}
    {...about}
  />
);

interface StripProps {
  clip: Clip;
  onAir: OnAir | undefined;
  /**
   * Both are in seconds from the start of the file, not from the start of the part that plays.
   */
  play: (from: number, to: number) => void;
}

/** Where in the clip the pictures of its strip come from. */
const FRAMES = [1, 3, 5, 7, 9, 11].map((part) => part / 12);

/** The whole file, and between two handles what plays of it. */
function Strip({ clip, onAir, play }: StripProps) {
  // ClipFields draws the strip only when full is above 0, and the division in share depends on
  // that.
  const { full, from, to } = clip;
  // Gives a place in the file as a CSS length: 50 seconds of a file of 200 are 25%.
  const share = (seconds: number) => `${(100 * seconds) / full}%`;
  // Serves both pointerdown and pointermove: the first picks a handle and already moves it, the
  // later ones go on moving the same one.
  const drag = (event: PointerEvent<HTMLDivElement>) => {
    // Moves also arrive while a mouse merely passes over the strip; with no button down they must
    // not change the range.
    if (!event.buttons) return;
    const strip = event.currentTarget;
    const box = strip.getBoundingClientRect();
    // On a strip 400 pixels wide that begins at 100, a pointer at 200 is a quarter along, so 30
    // seconds into a file of 120. The clamp matters because a drag can go beyond the strip: left
    // of it gives 0, right of it gives full.
    const at = full * Math.min(1, Math.max(0, (event.clientX - box.left) / box.width));
    if (event.type === 'pointerdown') {
      // With the pointer captured the moves keep coming here after it has left the strip, so a
      // handle can be pulled right to the end.
      strip.setPointerCapture(event.pointerId);
      // The nearer handle is taken, and at equal distance the end. With a range of 10 to 50, a
      // press at 25 is 15 from the one and 25 from the other, so it moves the start. The choice is
      // kept on the element for the whole drag; made anew at each move, it could jump to the other
      // handle.
      strip.dataset.end = Math.abs(at - from) < Math.abs(at - to) ? 'from' : 'to';
    }
    if (strip.dataset.end === 'from') play(at, to);
    else play(from, at);
  };
  // The second is measured from the right edge: in a file of 200 seconds that plays from 50 to
  // 150, both are 25%. The cast is there because CSSProperties doesn't know custom properties.
  const span = { '--from': share(from), '--to': share(full - to) } as CSSProperties;
  return (
    <div className="strip" style={span} onPointerDown={drag} onPointerMove={drag}>
      <i className="frames">
        {clip.type === 'audio' ? (
          <Film file={clip} />
        ) : (
          FRAMES.map((part) => <Film key={part} file={clip} time={part * full} />)
        )}
      </i>
      <i className="span" />
      {onAir && <Head onAir={onAir} share={share} />}
    </div>
  );
}

/** Where the clip is that is on air. */
function Head({ onAir: { command, since }, share }: { onAir: OnAir; share: (seconds: number) => string }) {
  // The clock and since are in milliseconds, the strip counts in seconds. Should the clock still
  // be behind since, the head waits at the start of the part instead of standing before it.
  const passed = Math.max(0, useSteadyNow() - since) / 1000;
  // The head counts from the start of the file, so the trimmed start is added: trimmed by 20 and 5
  // seconds on air, it stands at 25% of a file of 100.
  return <i className="head" style={{ left: share((command.ndiVideo?.trimStart ?? 0) + passed) }} />;
}
