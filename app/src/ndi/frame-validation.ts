import { ServiceError } from '../utils/errors.ts';

type Kind = 'video' | 'audio';
const codeFor = (kind: Kind, problem: string) => ({ code: `NDI_${kind.toUpperCase()}_BUFFER_${problem}` });

/** The same bytes as a buffer, without a copy. */
export function toBuffer(data: unknown, kind: Kind): Buffer {
  if (Buffer.isBuffer(data)) return data;
  if (data instanceof ArrayBuffer) return Buffer.from(data);
  if (ArrayBuffer.isView(data)) return Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  throw new ServiceError(`NDI ${kind} data must be a block of bytes`, codeFor(kind, 'INVALID'));
}

interface VideoShape {
  xres: number;
  yres: number;
  lineStrideBytes: number;
  data: unknown;
}
interface AudioShape {
  noChannels: number;
  noSamples: number;
  channelStrideBytes: number;
  data: unknown;
}

/** Native code reads as far as the sizes say: they must not reach beyond the data. */
export function validateVideoFrame<T extends VideoShape>(frame: T): T & { data: Buffer } {
  const data = toBuffer(frame.data, 'video');
  const [width, height, stride] = [Number(frame.xres), Number(frame.yres), Number(frame.lineStrideBytes)];
  const needed = stride * height;
  if (!positive(width) || !positive(height) || !positive(stride) || stride < width * 4 || !fits(needed, data)) {
    const shape = `${frame.xres}x${frame.yres}, stride ${frame.lineStrideBytes}, ${data.length} bytes`;
    throw new ServiceError(`Invalid NDI video frame (${shape})`, codeFor('video', 'TOO_SMALL'));
  }
  return Object.assign(frame, { data });
}

export function validateAudioFrame<T extends AudioShape>(frame: T): T & { data: Buffer } {
  const data = toBuffer(frame.data, 'audio');
  const [channels, samples, stride] = [
    Number(frame.noChannels),
    Number(frame.noSamples),
    Number(frame.channelStrideBytes),
  ];
  const needed = (channels - 1) * stride + samples * 4;
  if (!positive(channels) || !positive(samples) || !positive(stride) || stride < samples * 4 || !fits(needed, data)) {
    const shape = `${frame.noChannels} channels, ${frame.noSamples} samples, stride ${frame.channelStrideBytes}`;
    throw new ServiceError(`Invalid NDI audio frame (${shape}, ${data.length} bytes)`, codeFor('audio', 'TOO_SMALL'));
  }
  return Object.assign(frame, { data });
}

const positive = (value: number) => Number.isSafeInteger(value) && value >= 1;
const fits = (needed: number, data: Buffer) => Number.isSafeInteger(needed) && data.length >= needed;
