/** What media come in. Playlists are no media: whoever writes one names any other file of this computer in it. */
const CONTAINERS = [
  ...['mov', 'matroska', 'avi', 'asf', 'mpeg', 'mpegts', 'mpegvideo', 'mxf', 'gxf', 'flv', 'live_flv', 'ogg', 'dv'],
  ...['rm', 'h264', 'hevc', 'm4v', 'wav', 'w64', 'mp3', 'aiff', 'aac', 'loas', 'flac', 'ac3', 'eac3', 'caf'],
  ...['png_pipe', 'apng', 'jpeg_pipe', 'gif', 'gif_pipe', 'bmp_pipe', 'tiff_pipe', 'webp_pipe'],
  'image2', // most JPEGs: their beginning doesn't tell ffmpeg what they are
].join(',');

/** Names that ffmpeg takes for those of many stills; a folder's counts too. */
const LIKE_MANY = /[%*?{].*\.(?:png|jpe?g|bmp|tiff?|webp)$/is;
const AS_ONE_STILL = ['-f', 'image2', '-pattern_type', 'none'];

/** A media file or address for ffmpeg, from a second of it on. */
export const ffmpegInput = (source: string, start = 0): string[] => [
  ...(start > 0 ? ['-ss', String(start)] : []),
  ...(LIKE_MANY.test(source) ? AS_ONE_STILL : ['-format_whitelist', CONTAINERS]),
  ...['-i', source],
];
