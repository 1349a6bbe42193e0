import { AIR, type AirQuestion } from '../../../shared/protocol.ts';
import { openSocket } from '../../shared/socket.ts';

/** Like a display, it follows the studio's stage timers and prompters; only those may steer them. */
export const socket = openSocket({ localDisplay: true });

/** Every render page of the account answers with what it shows. */
export const askForAir = () => socket.emit('template:size', { itemId: AIR, asks: true } satisfies AirQuestion);
