// An NDI binding of our own for computers without an NDI runtime: sources are seen by the other programs of
// this computer only, and carry full pictures and sound over its loopback address.

export { find } from './finder.ts';
export {
  AUDIO_FORMAT_FLOAT_32_INTERLEAVED,
  AUDIO_FORMAT_FLOAT_32_SEPARATE,
  BANDWIDTH_AUDIO_ONLY,
  BANDWIDTH_HIGHEST,
  BANDWIDTH_LOWEST,
  BANDWIDTH_METADATA_ONLY,
  COLOR_FORMAT_BGRX_BGRA,
  COLOR_FORMAT_FASTEST,
  COLOR_FORMAT_RGBX_RGBA,
  COLOR_FORMAT_UYVY_BGRA,
  COLOR_FORMAT_UYVY_RGBA,
} from './formats.ts';
export { receive } from './receiver.ts';
export { send } from './sender.ts';

export const localOnly = true;
export const isSupportedCPU = (): boolean => true;
export const initialize = (): boolean => true;
export const version = (): string => 'loopback-ndi 1 (sources are seen on this computer only)';
