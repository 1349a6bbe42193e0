import { type CSSProperties, useEffect, useState } from 'react';
import { players } from '../../shared/musicPlayers.ts';
import { PLACES } from '../model/tracks.ts';
import { command, isPlayer, sendList } from '../state/network.ts';
import { player, togglePlace } from '../state/player.ts';
import { setGain } from '../state/playing.ts';

/** How the next track plays, and how loud all of them are. */
export function Heads({ watched }: { watched: string | null }) {
  const hasList = player.use((state) => state.tracks.length > 0);
  return (
    <div className="heads">
      <h1>Music player</h1>
      {isPlayer && !watched && <Ways />}
      {isPlayer && watched && (
        <button type="button" className="button" disabled={!hasList} onClick={sendList}>
          Send it the list of this computer
        </button>
      )}
      {watched ? <LevelThere watched={watched} /> : isPlayer && <LevelHere />}
    </div>
  );
}

function Ways() {
  const places = player.use((state) => state.places);
  return (
    <>
      <span>Plays on</span>
      <span className="seg">
        {PLACES.map((place) => (
          <button
            type="button"
            key={place}
            aria-pressed={places.includes(place)}
            title="From the next key on"
            onClick={() => togglePlace(place)}
          >
            {place === 'here' ? 'This computer' : place}
          </button>
        ))}
      </span>
      <Crossfade />
    </>
  );
}

const LONGEST_SECONDS = 30;

function Crossfade() {
  const seconds = player.use((state) => state.crossfade);
  const [draft, setDraft] = useState<string | null>(null);
  const done = () => {
    const read = Number.parseFloat((draft ?? '').replace(',', '.'));
    if (read >= 0) player.set({ crossfade: Math.min(read, LONGEST_SECONDS) });
    setDraft(null);
  };
  return (
    <>
      <label htmlFor="crossfade">Crossfade</label>
      <input
        id="crossfade"
        className="input"
        value={draft ?? `${seconds} s`}
        onChange={({ target }) => setDraft(target.value)}
        onFocus={({ target }) => target.select()}
        onBlur={done}
      />
    </>
  );
}

const LevelHere = () => <Level gain={player.use((state) => state.gain)} set={setGain} />;

function LevelThere({ watched }: { watched: string }) {
  const gain = players.use((state) => state.states[watched]?.gain);
  const [asked, setAsked] = useState<number | null>(null);
  // The hand is ahead of what comes back from there.
  useEffect(() => {
    if (asked === null) return;
    const sending = setTimeout(() => command('volume', asked), SENDING_MS);
    const leaving = setTimeout(() => setAsked(null), ANSWER_MS);
    return () => {
      clearTimeout(sending);
      clearTimeout(leaving);
    };
  }, [asked]);
  return gain === undefined ? null : <Level gain={asked ?? gain} set={setAsked} />;
}
const SENDING_MS = 60;
const ANSWER_MS = 1500;

/** Near the middle it is the file's own level. */
const CATCH = 0.06;

function Level({ gain, set }: { gain: number; set: (gain: number) => void }) {
  const decibels = (20 * Math.log10(gain)).toFixed(1).replace(/\.0$/, '').replace('-', '−');
  return (
    <div className="level">
      <span>Level</span>
      <input
        type="range"
        className="fader"
        aria-label="Level"
        min={0}
        max={2}
        step={0.01}
        value={gain}
        style={{ '--at': `${50 * gain}%` } as CSSProperties}
        onChange={({ target }) => set(Math.abs(target.valueAsNumber - 1) < CATCH ? 1 : target.valueAsNumber)}
        onPointerUp={({ currentTarget }) => currentTarget.blur()}
      />
      <output>{gain ? `${decibels} dB` : 'off'}</output>
    </div>
  );
}
