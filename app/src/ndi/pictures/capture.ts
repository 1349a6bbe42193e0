/*
 * Takes a painted bitmap over as the output's newest picture, scaled if its size differs, and then
 * tells the previews. Failures are recorded on the output, not thrown to the painter.
 */
import type { Bitmap } from '../../platform/DesktopPlatform.ts';
import { ServiceError } from '../../utils/errors.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { lend } from './heldPictures.ts';
import { scaleBgra } from './pixels.ts';

const CAPTURE_FAILED = 'NDI_PAINT_CAPTURE_FAILED';
const SIZE_MISMATCH = 'NDI_BITMAP_SIZE_MISMATCH';

/** A painted bitmap becomes the output's newest frame, as it is: nothing here copies it. */
export function capturePaint(core: EngineCore, output: NdiOutput, bitmap: Bitmap): void {
  if (output.picture.isTooEarly(bitmap.bgra)) {
    bitmap.giveBack?.();
    return;
  }
  const begun = performance.now();
  try {
    const fits = bitmap.width === output.width && bitmap.height === output.height;
    const frame = fits ? bitmap.bgra : scaleBgra(bitmap.bgra, bitmap, output);
    // The loan starts with one holder, the output's picture, which lets go at the next
    // replacement. After scaling, the bitmap itself is no longer needed and goes back now.
    if (bitmap.giveBack && fits) lend(frame, bitmap.giveBack);
    else bitmap.giveBack?.();
    const expected = output.width * output.height * 4;
    if (frame.length !== expected) {
      const message = `Unexpected offscreen bitmap size: ${frame.length}, expected ${expected}`;
      throw new ServiceError(message, { code: SIZE_MISMATCH });
    }
    // Has to come before the replacement, which raises the version and would make every picture
    // look unsent.
    if (!output.picture.isSent) output.sending.dropPicture();
    output.picture.replace(frame);
    core.feeds.notifyPreview(output);
    core.clearOutputError(output, CAPTURE_FAILED, SIZE_MISMATCH);
  } catch (error) {
    core.recordOutputError(output, error, CAPTURE_FAILED);
  }
  output.picture.tookOver(performance.now() - begun);
}
