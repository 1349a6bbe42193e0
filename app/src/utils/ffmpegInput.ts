/** What media come in. Playlists are no media: whoever writes one names any other file of this computer in it. */
const CONTAINERS = [
  ...['mov', 'matroska', 'avi', 'asf', 'mpeg', 'mpegts', 'mpegvideo', 'mxf', 'gxf', 'flv', 'live_flv', 'ogg', 'dv'],
  ...['rm', 'h264', 'hevc', 'm4v', 'wav', 'w64', 'mp3', 'aiff', 'aac', 'loas', 'flac', 'ac3', 'eac3', 'caf'],
  ...['png_pipe', 'apng', 'jpeg_pipe', 'gif', 'gif_pipe', 'bmp_pipe', 'tiff_pipe', 'webp_pipe'],
].join(',');

/** A media file or address for ffmpeg, from a second of it on. */
export const ffmpegInput = (source: string, start = 0): string[] => [
  ...(start > 0 ? ['-ss', String(start)] : []),
  ...['-format_whitelist', CONTAINERS, '-i', source],
];
