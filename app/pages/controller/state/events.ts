import { AIR, type AirQuestion } from '../../../shared/protocol.ts';
import { openSocket } from '../../shared/socket.ts';
import { steady } from '../../shared/steady.ts';

/** Like a display, it follows the studio's stage timers and prompters; only those may steer them. */
export const socket = openSocket({ localDisplay: true });

/** Every render page of the account answers with what it shows. */
export const askForAir = () => socket.emit('template:size', { itemId: AIR, asks: true } satisfies AirQuestion);

const SILENCE_MS = 500;
let heardAt = 0;
socket.onAny(() => {
  heardAt = steady();
});

/**
 * Whether the event channel told what was done at that time. One that stays silent is broken, though nobody has said so
 * yet: it is opened anew.
 */
export async function wasTold(at: number): Promise<boolean> {
  const patience = steady() + SILENCE_MS;
  while (socket.connected && heardAt < at) {
    if (steady() > patience) socket.disconnect().connect();
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return socket.connected;
}
