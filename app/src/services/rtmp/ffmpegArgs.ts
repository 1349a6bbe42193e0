/*
 * Builds the argument list with which ffmpeg turns raw pictures and sound from two pipes into an
 * H.264 and AAC stream in FLV. With a transport, ffmpeg connects to the tunnel's local endpoint
 * and is given the real server's address, app and key separately; without one it goes straight to
 * the configured server. The pipe numbers in the arguments have to agree with ENCODER_STDIO.
 */
import type { RtmpConfig } from '../../../shared/outputs.ts';
import type { RtmpTransport } from './TlsTunnel.ts';

/** What ffmpeg finds on its descriptors: pictures on 0, its words on 2, sound on 3, its progress on 4. */
export const ENCODER_STDIO = ['pipe', 'ignore', 'pipe', 'pipe', 'pipe'] as const;

/**
 * The buffer is twice this, 18000k, which holds two seconds of video at the full rate.
 */
const VIDEO_KBITS = 9000;

export const buildEndpoint = ({ server, streamKey }: RtmpConfig): string => `${server}/${streamKey}`;

interface EncoderOptions {
  platform?: NodeJS.Platform;
  inputPixelFormat?: string;
  /** The pictures' colour is multiplied by alpha already: over black they are right as they are. */
  premultiplied?: boolean;
}

export function buildFfmpegArgs(
  config: RtmpConfig,
  transport: RtmpTransport | null,
  { platform = process.platform, inputPixelFormat, premultiplied = false }: EncoderOptions = {},
): string[] {
  // Every other value, a missing one included, is read as bgra.
  const pixelFormat = inputPixelFormat === 'uyvy422' ? 'uyvy422' : 'bgra';
  // Over black, a picture is its colour times its alpha. uyvy422 carries no alpha, so there is
  // nothing to multiply.
  const overBlack = pixelFormat === 'bgra' && !premultiplied ? 'premultiply=inplace=1,' : '';
  const apple = platform === 'darwin';
  // The order matters: ffmpeg applies options to the next input or output named after them, so
  // each input's format stands before its own -i and the endpoint comes last. At 50 pictures a
  // second, -g 100 gives a key frame every two seconds.
  return [
    ...['-hide_banner', '-loglevel', 'info', '-nostdin'],
    ...['-thread_queue_size', '16', '-f', 'rawvideo', '-pixel_format', pixelFormat, '-video_size', '1920x1080'],
    ...['-framerate', '50', '-probesize', '32', '-analyzeduration', '0', '-i', 'pipe:0'],
    ...['-thread_queue_size', '512', '-f', 'f32le', '-ar', '48000', '-ac', '2'],
    ...['-probesize', '32', '-analyzeduration', '0', '-i', 'pipe:3'],
    ...['-map', '0:v:0', '-map', '1:a:0', '-vf', `${overBlack}format=nv12,setsar=1`],
    ...(apple ? APPLE_ENCODER : SOFTWARE_ENCODER),
    ...['-pix_fmt', apple ? 'nv12' : 'yuv420p'],
    ...[
      '-b:v',
      `${VIDEO_KBITS}k`,
      '-maxrate',
      `${VIDEO_KBITS}k`,
      '-bufsize',
      `${2 * VIDEO_KBITS}k`,
      '-fps_mode:v',
      'cfr',
    ],
    ...['-g', '100', '-keyint_min', '100', '-sc_threshold', '0'],
    ...['-c:a', 'aac', '-b:a', '192k', '-ar', '48000', '-ac', '2'],
    ...['-af', 'aresample=async=1000:min_hard_comp=0.100:first_pts=0'],
    ...['-metadata', `title=${config.streamName}`, '-stats_period', '0.5', '-progress', 'pipe:4'],
    ...(transport ? ['-rtmp_tcurl', transport.rtmpTcurl, '-rtmp_app', transport.rtmpApp] : []),
    ...(transport ? ['-rtmp_playpath', transport.rtmpPlaypath] : []),
    ...['-flvflags', 'no_duration_filesize', '-f', 'flv', transport?.endpoint ?? buildEndpoint(config)],
  ];
}

const APPLE_ENCODER = [
  ...['-c:v', 'h264_videotoolbox', '-profile:v', 'high', '-level:v', '4.2', '-realtime', 'true'],
  ...['-prio_speed', 'true', '-constant_bit_rate', 'true'],
];
/**
 * nal-hrd=cbr pads the stream to a constant rate, and x264 needs the maximum rate and buffer size
 * set above for it.
 */
const SOFTWARE_ENCODER = [
  ...['-c:v', 'libx264', '-preset', 'veryfast', '-tune', 'zerolatency', '-profile:v', 'high', '-level:v', '4.2'],
  ...['-x264-params', 'nal-hrd=cbr:force-cfr=1'],
];
