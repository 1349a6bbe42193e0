/*
 * Draws the list and the current track of the watched player from the states that the players
 * store holds. Nothing is changed in that state here: seeking goes out as a command, while
 * choosing a row is kept in this page's network store. When the watched player isn't in the list
 * of devices, a message based on the entry state takes the place of the tracks.
 */
import { useEffect } from 'react';
import type { MediaFile } from '../../shared/clipPicture.ts';
import { library, openLibrary } from '../../shared/media/library.ts';
import { players } from '../../shared/musicPlayers.ts';
import type { MusicState } from '../../shared/musicState.ts';
import { steady } from '../../shared/steady.ts';
import { chosenThere, command, isPlayer, network, watch } from '../state/network.ts';
import { Left, Now } from './Now.tsx';
import { TrackLine } from './TrackLine.tsx';

/**
 * Stands in until a player has told its state. With next at -1 no row can match as the next one.
 */
const SILENT = { now: null, next: -1, gain: 1, tracks: [], at: steady() };

/** The player of another computer, as it tells. */
export function There({ watched }: { watched: string | null }) {
  const { list, states } = players.use((all) => all);
  const { entry } = network.use((all) => all);
  const files = useFiles();
  // The library is opened only once entry is "open", and the effect runs again when that changes
  // from "asked".
  useEffect(() => void (entry === 'open' && openLibrary()), [entry]);
  const device = list.find(({ deviceId }) => deviceId === watched);
  // A remote control begins with the first player that it hears of.
  const first = isPlayer || watched ? undefined : list.find(({ network: isFar, paired }) => !isFar || paired);
  // Watching writes to a store, so it waits for the effect. It ends by itself: once something is
  // watched, first is undefined. A far player that isn't paired is passed over for a later one
  // that is.
  useEffect(() => {
    if (first) watch(first.deviceId);
  }, [first]);
  const state = states[watched ?? ''] ?? SILENT;
  const { now, tracks } = state;
  // This reads the stores without subscribing. The two use calls above take the whole of both, so
  // their changes draw the choice anew.
  const chosen = chosenThere();
  const fileOf = ({ mediaId }: Pick<MusicState['tracks'][number], 'mediaId'>) => files(mediaId);
  return (
    <section className="play-area">
      <div className="out">
        <div className="tally there">
          <span dir="auto">{device?.name ?? 'No player'}</span>
          <span className="left">{now && <Left state={state} />}</span>
        </div>
        <Now state={state} file={now && fileOf(now)} seek={(seconds) => command('seek', seconds)} />
      </div>
      {tracks.length > 0 ? (
        <ol className="tracks">
          {tracks.map((track, index) => (
            <TrackLine
              key={index}
              index={index}
              track={track}
              state={state}
              file={fileOf(track)}
              isFar
              isChosen={index === chosen}
              onPointerDown={() => network.set({ chosen: index })}
            />
          ))}
        </ol>
      ) : (
        <p className="none">{device ? <b>Its list is empty</b> : <Missing entry={entry} />}</p>
      )}
    </section>
  );
}

/** Files that this computer has as well, by the name that they have everywhere. */
function useFiles(): (mediaId: string) => MediaFile | null {
  const known = library.use((state) => state.known);
  return (mediaId) => {
    // A track without a mediaId gets null without a search. If several files share the id, the
    // first one found is taken.
    const file = mediaId && Object.values(known).find((each) => each.mediaId === mediaId);
    return file ? { connectionId: file.connectionId, path: file.path, type: 'audio' } : null;
  };
}

function Missing({ entry }: { entry: 'open' | 'asked' | 'refused' }) {
  if (entry === 'asked') {
    return (
      <>
        <b>Waiting to be let in</b>
        Press “Allow” in the music player of the computer with the outputs.
      </>
    );
  }
  if (entry === 'refused') {
    return (
      <>
        <b>Not let in</b>
        Load this page again to ask once more.
      </>
    );
  }
  // Entry is "open" from here on, so what is missing is the player itself and not the permission.
  if (isPlayer) {
    return (
      <>
        <b>This player has gone</b>
        Choose another one on the right.
      </>
    );
  }
  return (
    <>
      <b>No music player is open</b>
      Open it on the computer with the outputs: controller, Music.
    </>
  );
}
