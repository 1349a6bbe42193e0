import type { RtmpConfig } from '../../../shared/outputs.ts';
import { buildEndpoint } from './ffmpegArgs.ts';

const NOISE = /Thread message queue blocking|consider raising the thread_queue_size/i;
const REMOTE =
  /IO Error|I\/O error|broken pipe|connection|server error|refused|forbidden|unauthorized|denied|closed|HTTP error|timed?\s*out/i;
const LOCAL = /failed|invalid|end of file|not found|error:/i;

/** ffmpeg's words without the operator's secrets. */
function sanitizeEncoderText(config: RtmpConfig, text: string): string {
  const hidden: [string, string][] = [
    [buildEndpoint(config), '[RTMP endpoint]'],
    [config.server, '[RTMP server]'],
    [config.streamKey, '[stream key]'],
  ];
  return hidden.reduce((clean, [secret, name]) => (secret ? clean.replaceAll(secret, name) : clean), text);
}

/** Why the encoder ended, in one line for the operator. */
export function encoderFailure(config: RtmpConfig, tail: string, exitCode: number | null): string {
  const lines = sanitizeEncoderText(config, tail)
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line && !NOISE.test(line));
  const told = lines.findLast((line) => REMOTE.test(line)) ?? lines.findLast((line) => LOCAL.test(line));
  if (told) return told.slice(0, 500);
  if (exitCode === 251) {
    return 'The RTMP server accepted and then closed the broadcast. Verify that the live event is ready and that no other encoder is using this Stream Key.';
  }
  return exitCode === null ? 'RTMP encoder stopped.' : `RTMP encoder stopped (${exitCode}).`;
}

export const encoderLog = (config: RtmpConfig, tail: string): string => sanitizeEncoderText(config, tail).slice(-2500);

/** Cuts ffmpeg's progress into whole lines, however its chunks fall. */
export class ProgressLines {
  private rest = '';

  take(chunk: string): string[] {
    const lines = (this.rest + chunk).slice(-4000).split(/\r?\n/);
    this.rest = lines.pop() ?? '';
    return lines;
  }
}

/** How much of the stream the server took, in microseconds: both names of ffmpeg carry those. */
export function mediaTimeOf(line: string): number {
  return Number(/^out_time_(?:us|ms)=(\d+)$/.exec(line)?.[1] ?? 0);
}
