/*
 * Starts the music window: styles first, then the background work, then the React view in the
 * `player` element. Joining the network and listening to keys happen in every window.
 */
import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import '../shared/look/layout.css';
import '../shared/look/rundown.css';
import '../shared/look/outputs.css';
import '../shared/look/deck.css';
import '../shared/look/sheets.css';
import '../shared/media/media.css';
import '../shared/media/clip.css';
import './player.css';
import { Player } from './Player.tsx';
import { askBeforeClosing } from './state/closing.ts';
import { followMusic } from './state/following.ts';
import { listenToKeys } from './state/keys.ts';
import { followFiles } from './state/moved.ts';
import { isPlayer } from './state/network.ts';
import { joinNetwork } from './state/remote.ts';

// Following music and files and asking before closing concern only a window that plays itself.
if (isPlayer) {
  void followMusic();
  followFiles();
  askBeforeClosing();
}
joinNetwork();
listenToKeys();
createRoot(document.getElementById('player')!).render(<Player />);
