import { desk } from './desk.ts';
import { socket } from './events.ts';

/** The `itemId` under which controllers tell each other which of them somebody has just used. */
const HAND = 'controller-in-hand';

export const onRemote = <Payload>(event: string, run: (payload: Payload) => unknown) =>
  socket.on(event, (payload: Payload) => void (desk.get().inHand && run(payload)));

const tell = (by = socket.id) => socket.connected && socket.emit('template:size', { itemId: HAND, by });

export function takeHand(): void {
  if (desk.get().inHand) return;
  desk.set({ inHand: true });
  tell();
}

export function followHand(): void {
  socket.on('connect', () => desk.get().inHand && tell());
  socket.on('template:size', ({ itemId, by }: { itemId: string; by?: string }) => {
    if (itemId !== HAND) return;
    // Two may take it at once: all hear both, and the last one has it.
    if (by) desk.set({ inHand: by === socket.id });
    else takeHand();
  });
  window.addEventListener('pointerdown', takeHand, true);
  window.addEventListener('keydown', takeHand, true);
  // Whoever is left goes on at once.
  window.addEventListener('pagehide', () => desk.get().inHand && tell(''));
}
