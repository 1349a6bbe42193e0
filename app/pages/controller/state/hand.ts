import { socket } from './events.ts';

/** The `itemId` under which controllers tell each other which of them somebody has just used. */
const HAND = 'controller-in-hand';

let inHand = true;

/** Of several open controllers a remote control moves the one that was used last. */
export const onRemote = <Payload>(event: string, run: (payload: Payload) => unknown) =>
  socket.on(event, (payload: Payload) => void (inHand && run(payload)));

export function followHand(): void {
  const tell = () => inHand && socket.emit('template:size', { itemId: HAND, by: socket.id });
  const take = () => {
    if (inHand) return;
    inHand = true;
    tell();
  };
  socket.on('connect', tell);
  socket.on('template:size', ({ itemId, by }: { itemId: string; by?: string }) => {
    if (itemId === HAND && by !== socket.id) inHand = false;
  });
  window.addEventListener('pointerdown', take, true);
  window.addEventListener('keydown', take, true);
}
