import type { Output } from '../../../shared/air.ts';
import { PICTURE, TEST_PICTURE } from '../../../shared/protocol.ts';
import { openSocket } from '../../shared/socket.ts';
import { createStore } from '../../shared/store.ts';

/** Outputs with a graphic, a clip or a web page in the picture: a test picture would cover it. */
export const pictures = createStore<Partial<Record<Output, boolean>>>({});

export function followPictures(): void {
  const socket = openSocket();
  socket.on('connect', () => socket.emit('template:size', { itemId: PICTURE, asks: true }));
  socket.on('template:size', (report) => {
    if (!('isPainted' in report) || !report.isPainted) return;
    const isCovered = report.hasGraphics || report.besides.some((name) => name !== TEST_PICTURE);
    pictures.set({ [report.output]: isCovered });
  });
}
