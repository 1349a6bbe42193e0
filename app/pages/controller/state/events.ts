import { PICTURE } from '../../../shared/protocol.ts';
import { openSocket } from '../../shared/socket.ts';

/** Like a display, it follows the studio's stage timers and prompters; only those may steer them. */
export const socket = openSocket({ localDisplay: true });

/** Every render page of the account answers with what its viewers see. */
export const askForPictures = () => socket.emit('template:size', { itemId: PICTURE, asks: true });

/** What this page knows may be told to a server that began anew for so long. */
const BRIEF_MS = 30_000;
const LOOK_MS = 1000;
let wasThereAt = 0;
socket.onAny(() => {
  wasThereAt = Date.now();
});
// A page that slept has a gap here: until it hears something again, it may have missed anything.
setInterval(() => {
  if (socket.connected && Date.now() - wasThereAt < 3 * LOOK_MS) wasThereAt = Date.now();
}, LOOK_MS);

/** Whether this page has missed nothing but a moment. */
export const isFresh = () => Math.abs(Date.now() - wasThereAt) < BRIEF_MS;
