/*
 * Shows for each known music player what it plays, what comes next and how much time is left. The
 * players store holds the list of devices and, apart from it, their states by deviceId, so a
 * player can be listed before anything is known of its state. Player works out its times from that
 * state and the steady clock; for a player of this computer it also passes the share already
 * played to Wave, which draws it over the track's film from the library.
 */
import './music.css';
import { useEffect } from 'react';
import type { MusicDeviceListItem } from '../../../shared/musicDevices.ts';
import { desktop } from '../../shared/desktop.ts';
import { Film } from '../../shared/media/Film.tsx';
import { library, openLibrary } from '../../shared/media/library.ts';
import { players, timesOf } from '../../shared/musicPlayers.ts';
import { useSteadyNow } from '../../shared/now.ts';
import { clock } from '../../shared/time.ts';
import { openPlayer, PLAYER_KEY } from '../state/devices/music.ts';

/** What every music player plays; they themselves have a page of their own. */
export function MusicPanel() {
  const list = players.use((state) => state.list);
  // Players found over the network don't count, so the hint to open one stays above them.
  const hasOwn = list.some(({ network }) => !network);
  return (
    <div className="players">
      {!hasOwn && (
        <p className="none">
          <b>No music player is open</b>
          It plays a list of tracks on the outputs, one after the other.
          <br />
          {desktop ? (
            <button type="button" className="button" onClick={openPlayer}>
              {PLAYER_KEY}
            </button>
          ) : (
            'Open it on the computer with the outputs; then you can steer it from here.'
          )}
        </p>
      )}
      {list.map((device) => (
        <Player key={device.deviceId} device={device} />
      ))}
    </div>
  );
}

function Player({ device }: { device: MusicDeviceListItem }) {
  const { deviceId, name, platform, network, paired } = device;
  // Until a state has come this is undefined: the position is 0, no time is shown, and the player
  // reads as quiet or not paired.
  const state = players.use(({ states }) => states[deviceId]);
  const time = useSteadyNow();
  const { position, left } = state ? timesOf(state, time) : { position: 0, left: null };
  const now = state?.now;
  // An index outside the list gives undefined, which leads to the words for nothing coming after.
  const next = state?.tracks[state.next];
  const isClosed = network && !paired;
  // Used only while a track is loaded; a pause outranks the name of the next track.
  const says = now?.isPaused ? 'Paused' : next ? `Next: ${next.name}` : 'Nothing comes after it';
  return (
    <div className="player">
      <small dir="auto">
        {network || !desktop ? name : 'This computer'}
        {now && !now.isPaused && now.outputs.length > 0 && (
          <span className={`where ${network ? 'far' : ''}`}>
            {now.outputs.map((output) => (
              <i key={output}>{output}</i>
            ))}
          </span>
        )}
      </small>
      <b dir="auto">{now?.name ?? (isClosed ? 'Not paired' : 'Quiet')}</b>
      <time>{left !== null && clock(left)}</time>
      {!network && now && <Wave mediaId={now.mediaId} part={now.seconds ? position / now.seconds : 0} />}
      <span className="next-up" dir="auto">
        {isClosed ? platform : now ? says : next ? `Ready: ${next.name}` : 'Nothing chosen'}
      </span>
      <button type="button" className="link" onClick={openPlayer}>
        {isClosed && desktop ? 'Pair in the player' : PLAYER_KEY}
      </button>
    </div>
  );
}

function Wave({ mediaId, part }: { mediaId: string; part: number }) {
  // An empty mediaId matches no file, so the film is left out and only the bar and its head are
  // drawn.
  const file = library.use(({ known }) => Object.values(known).find((each) => mediaId && each.mediaId === mediaId));
  useEffect(() => void openLibrary(), []);
  // At 30 s of a 120 s track the part is 0.25, so the past is 25% wide and the head stands at its
  // right edge. The caller passes 0 for a track without a length, which avoids a division by zero.
  const width = `${100 * part}%`;
  return (
    <div className="passing">
      {file && <Film key={file.path} file={{ connectionId: file.connectionId, path: file.path, type: 'audio' }} />}
      <i className="past" style={{ width }} />
      <i className="head" style={{ left: width }} />
    </div>
  );
}
