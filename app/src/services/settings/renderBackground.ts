/*
 * Brings a render background from storage or from a request into one complete form, replacing what
 * is unusable by defaults instead of throwing.
 */
import type { RenderBackground } from '../../../shared/hubEvents.ts';
import { asText, isRecord, parseJson } from '../../utils/looseValues.ts';

const textOf = (value: unknown, length: number) => (typeof value === 'string' ? value.slice(0, length) : '');

/** Reads a setting from whatever was stored or sent; older ones are the mode alone. */
export function normalizeRenderBackgroundSetting(value: unknown): RenderBackground {
  // A bare chroma-green is not JSON, so parsing falls back on the text itself, which then counts
  // as the mode.
  const setting = parseJson(value, value);
  const { mode, deviceId, deviceLabel, renderTarget } = isRecord(setting) ? setting : { mode: setting };
  // Empty unless it is text. A video input without a device then becomes transparent in the
  // result.
  const device = textOf(deviceId, 500);
  const target = asText(renderTarget);
  return {
    mode: mode === 'chroma-green' || (mode === 'video-input' && device) ? mode : 'transparent',
    deviceId: device,
    deviceLabel: textOf(deviceLabel, 200),
    renderTarget: target === '1' || target === '2' ? target : 'both',
  };
}
