/*
 * Translates the configured color format and bandwidth into the binding's numbers and opens a
 * receiver with them. The binding is asked by constant name, so the numbers themselves stand
 * nowhere here.
 */
import type { NdiBinding, NdiReceiver } from '../binding.ts';
import type { NdiReceiverConfig } from './receiverMessages.ts';

/** How a binding's constants end, by the names that callers use; every other name means the usual one. */
const COLOR_FORMATS: Record<string, string> = {
  bgra: 'BGRX_BGRA',
  'bgrx-bgra': 'BGRX_BGRA',
  'uyvy-bgra': 'UYVY_BGRA',
  'uyvy-rgba': 'UYVY_RGBA',
  fastest: 'FASTEST',
};
const BANDWIDTHS: Record<string, string> = {
  highest: 'HIGHEST',
  full: 'HIGHEST',
  audio: 'AUDIO_ONLY',
  'audio-only': 'AUDIO_ONLY',
  metadata: 'METADATA_ONLY',
  'metadata-only': 'METADATA_ONLY',
};

export function openReceiver(binding: NdiBinding, config: NdiReceiverConfig): Promise<NdiReceiver> {
  // A whole number passes unchanged. 'Full' becomes BANDWIDTH_HIGHEST, while 'rgba' is in no table
  // and so ends at COLOR_FORMAT_RGBX_RGBA, the format that the worker packs as JPEG.
  const named = (prefix: string, names: Record<string, string>, value: unknown, fallback: string) =>
    Number.isInteger(value)
      ? (value as number)
      : (binding[`${prefix}_${names[String(value).toLowerCase()] ?? fallback}`] as number);
  return binding.receive({
    source: config.source,
    colorFormat: named('COLOR_FORMAT', COLOR_FORMATS, config.colorFormat, 'RGBX_RGBA'),
    bandwidth: named('BANDWIDTH', BANDWIDTHS, config.bandwidth, 'LOWEST'),
    allowVideoFields: config.allowVideoFields === true,
    name: config.receiverName,
  });
}
