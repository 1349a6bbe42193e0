import sharp, { type Matrix3x3 } from 'sharp';
import { messageOf } from '../../utils/errors.ts';
import type { RenderPreviewFrame } from './RenderPreviews.ts';

const RED_FIRST: Matrix3x3 = [
  [0, 0, 1],
  [0, 1, 0],
  [1, 0, 0],
];
const WEBP = { quality: 90, effort: 0 };

/**
 * Bytes reach a page as text, and half a megabyte of text stops the main loop for longer than a frame lasts. A packed
 * picture has some ten kilobytes, is made beside the loop, and the page's browser unpacks it beside its own.
 */
export function packedPreviews(send: (frame: RenderPreviewFrame) => void): (frame: RenderPreviewFrame) => void {
  let sent: Promise<void> = Promise.resolve();
  return (frame) => {
    const { width, height } = frame;
    const picture = sharp(frame.frame, { raw: { width, height, channels: 4 } });
    const packing = picture.recomb(RED_FIRST).webp(WEBP).toBuffer();
    sent = Promise.all([packing, sent])
      .then(([packed]) => send({ ...frame, frame: packed }))
      .catch((error) => console.warn('[NDI Preview] Could not pack a frame:', messageOf(error)));
  };
}
