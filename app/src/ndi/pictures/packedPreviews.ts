import { promisify } from 'node:util';
import { deflateRaw } from 'node:zlib';
import type { RenderPreviewFrame } from './RenderPreviews.ts';

const pack = promisify(deflateRaw);

/**
 * Bytes reach a page as text, and half a megabyte of text stops the main loop for longer than a frame lasts. Graphics
 * pack to a few kilobytes, beside the loop.
 */
export function packedPreviews(send: (frame: RenderPreviewFrame) => void): (frame: RenderPreviewFrame) => void {
  let sent: Promise<void> = Promise.resolve();
  return (frame) => {
    const packing = pack(frame.frame, { level: 1 });
    sent = Promise.all([packing, sent]).then(([packed]) => send({ ...frame, frame: packed }));
  };
}
