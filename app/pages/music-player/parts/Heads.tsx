/*
 * Draws the head of the player: where the next track plays, the crossfade and the level. What
 * shows depends on whether this window is a player and whether another one is watched. Local
 * changes go straight to the player store or setGain, while those for a watched player travel as
 * commands.
 */
import { useEffect, useState } from 'react';
import { players } from '../../shared/musicPlayers.ts';
import { LevelFader } from '../../shared/parts/LevelFader.tsx';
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
  // Null means nobody is typing, and the stored seconds show; a string is the unfinished text.
  const [draft, setDraft] = useState<string | null>(null);
  const done = () => {
    // A decimal comma is read like a point, and the unit is ignored: "2,5 s" gives 2.5.
    const read = Number.parseFloat((draft ?? '').replace(',', '.'));
    // Empty or unreadable text gives NaN, which fails this test like a negative number, so the old
    // value stays. 45 is stored as 30.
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
    // Each new value clears both timers, so a moving fader sends only after resting for 60 ms.
    const sending = setTimeout(() => command('volume', asked), SENDING_MS);
    // After 1.5 s without another move the fader shows the level reported from there again,
    // whether or not the command was followed.
    const leaving = setTimeout(() => setAsked(null), ANSWER_MS);
    return () => {
      clearTimeout(sending);
      clearTimeout(leaving);
    };
  }, [asked]);
  // Until that player has reported a level there is no fader; a level of 0 still draws one.
  return gain === undefined ? null : <Level gain={asked ?? gain} set={setAsked} />;
}
const SENDING_MS = 60;
const ANSWER_MS = 1500;

const Level = (props: { gain: number; set: (gain: number) => void }) => (
  <div className="level">
    <span>Level</span>
    <LevelFader {...props} />
  </div>
);
