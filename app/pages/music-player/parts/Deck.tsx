/*
 * Draws the function keys as buttons, from what keysOf() says about each; a key without an `act`
 * looks off and does nothing when pressed.
 */
import { players } from '../../shared/musicPlayers.ts';
import { keysOf } from '../state/deck.ts';
import { network } from '../state/network.ts';
import { player } from '../state/player.ts';

/** The only keys that change what is heard, besides the level. */
export function Deck() {
  // The three results are unused: subscribing redraws the deck on any change, since keysOf() gets
  // no state passed in.
  player.use((state) => state);
  network.use((state) => state);
  players.use((state) => state);
  return (
    <div className="deck">
      {keysOf().map(({ title, says, isGo, act }, place) => (
        <button
          type="button"
          key={place}
          tabIndex={-1}
          className={act ? (isGo ? 'go' : 'on') : 'off'}
          aria-disabled={!act}
          onClick={act}
        >
          <kbd>F{place + 1}</kbd>
          <strong>{title}</strong>
          <small dir="auto">{says}</small>
        </button>
      ))}
    </div>
  );
}
