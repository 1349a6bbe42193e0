import type { Bitmap } from '../../platform/DesktopPlatform.ts';
import { ServiceError } from '../../utils/errors.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { lend, letGo } from './heldPictures.ts';
import { scaleBgra } from './pixels.ts';

const CAPTURE_FAILED = 'NDI_PAINT_CAPTURE_FAILED';
const SIZE_MISMATCH = 'NDI_BITMAP_SIZE_MISMATCH';

const oneDecimal = (value: number) => Math.round(value * 10) / 10;

/** A painted bitmap becomes the output's newest frame, as it is: nothing here copies it. */
export function capturePaint(core: EngineCore, output: NdiOutput, bitmap: Bitmap): void {
  const begun = performance.now();
  try {
    const fits = bitmap.width === output.width && bitmap.height === output.height;
    const frame = fits ? bitmap.bgra : scaleBgra(bitmap.bgra, bitmap, output);
    if (bitmap.giveBack && fits) lend(frame, bitmap.giveBack);
    else bitmap.giveBack?.();
    const expected = output.width * output.height * 4;
    if (frame.length !== expected) {
      const message = `Unexpected offscreen bitmap size: ${frame.length}, expected ${expected}`;
      throw new ServiceError(message, { code: SIZE_MISMATCH });
    }
    if (output.latestFrameVersion > output.lastSentVersion) output.droppedFrames += 1;
    letGo(output.latestFrame);
    output.latestFrame = frame;
    output.latestFrameVersion += 1;
    output.latestFrameAt = clockNow();
    output.capturedFrames += 1;
    output.lastFrameAt = new Date().toISOString();
    core.feeds.notifyPreview(output);
    core.clearOutputError(output, CAPTURE_FAILED, SIZE_MISMATCH);
  } catch (error) {
    core.recordOutputError(output, error, CAPTURE_FAILED);
  }
  const work = performance.now() - begun;
  output.captureWorkMs = oneDecimal(work);
  output.captureWorkEmaMs = oneDecimal(output.captureWorkEmaMs ? 0.8 * output.captureWorkEmaMs + 0.2 * work : work);
  output.captureWorkMaxMs = Math.max(output.captureWorkMaxMs, output.captureWorkMs);
}
