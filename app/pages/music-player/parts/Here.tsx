/*
 * Shows this computer's own player: the tally, the track that is on, and the list below it. It
 * takes the player store and turns it into the same state that other computers are told, so Now,
 * Left and TrackLine work from one shape. Drops of tracks, of files from the side column and of
 * files from the system all end in one handler, which changes the list through the state modules.
 */
import { type DragEvent, useState } from 'react';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { steady } from '../../shared/steady.ts';
import { isOnAir, type Playing, stateOf, type Track } from '../model/tracks.ts';
import { add, bringIn } from '../state/adding.ts';
import { playFrom } from '../state/now.ts';
import { choose, moveTrack, player, removeTrack } from '../state/player.ts';
import { Left, Now } from './Now.tsx';
import { FILE } from './Sounds.tsx';
import { TrackLine } from './TrackLine.tsx';

const TRACK = 'text/torva-track';

/** The player of this computer. */
export function Here() {
  const all = player.use((state) => state);
  const { tracks, chosen, now, places } = all;
  // One reading of the clock serves both the position and `at`. Two readings would put them
  // slightly apart, and the time shown is worked out from the pair.
  const at = steady();
  const state = { ...stateOf(all, at), at };
  const [over, setOver] = useState<string | null>(null);
  const drop = (event: DragEvent, before?: string) => {
    event.preventDefault();
    // A track line lies inside the section, which listens for drops too. Without this, one drop on
    // a line would be handled twice, the second time without a `before`.
    event.stopPropagation();
    setOver(null);
    const { dataTransfer } = event;
    // getData gives an empty string for a type that isn't there, so the first filled one decides:
    // a track is moved, a library file added, and anything else is read as system files.
    const [key, file] = [TRACK, FILE].map((type) => dataTransfer.getData(type));
    if (key) moveTrack(key, before);
    else if (file) add(JSON.parse(file), before);
    else void bringIn([...dataTransfer.files], before);
  };
  const allow = (event: DragEvent, key: string | null) => {
    const { types } = event.dataTransfer;
    // During a drag only the types can be read, not the data. For other types the default isn't
    // prevented, so the browser refuses the drop.
    if (![TRACK, FILE, 'Files'].some((type) => types.includes(type))) return;
    event.preventDefault();
    event.stopPropagation();
    setOver(key);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press on a file does the same
    <section className="play-area" onDragOver={(event) => allow(event, null)} onDrop={drop}>
      <div className={`out ${isOnAir(now) ? 'air' : ''}`}>
        <div className="tally">
          {(now?.places ?? places).map(
            (place) =>
              place !== 'here' && (
                <span key={place} className="n">
                  {place}
                </span>
              ),
          )}
          <span className="says">{tallyOf(now)}</span>
          <span className="left">{now && <Left state={state} />}</span>
        </div>
        <Now state={state} file={now && fileOf(now.track)} seek={playFrom} />
      </div>
      {tracks.length > 0 ? (
        <ol className="tracks">
          {tracks.map((track, index) => (
            <TrackLine
              key={track.key}
              index={index}
              track={track}
              state={state}
              file={fileOf(track)}
              isChosen={track.key === chosen}
              remove={() => removeTrack(track.key)}
              onPointerDown={() => choose(track.key)}
              draggable
              onDragStart={({ dataTransfer }) => dataTransfer.setData(TRACK, track.key)}
              onDragOver={(event) => allow(event, track.key)}
              onDrop={(event) => drop(event, track.key)}
              data-over={over === track.key}
            />
          ))}
        </ol>
      ) : (
        <p className="none">
          <b>Nothing to play yet</b>
          Press a file on the right, or drop files here.
        </p>
      )}
    </section>
  );
}

/**
 * A track without a path has no file here, and so no picture of its sound.
 */
const fileOf = ({ connectionId, path }: Track): MediaFile | null =>
  path ? { connectionId, path, type: 'audio' } : null;

function tallyOf(now: Playing | null): string {
  if (!now) return 'Quiet';
  if (now.phase === 'paused') return 'Paused';
  // Paused is ruled out above. With places [1, 'here'] this says ON AIR, with ['here'] alone only
  // this computer.
  return isOnAir(now) ? 'ON AIR' : 'This computer only';
}
