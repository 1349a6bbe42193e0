/*
 * Turns loose input into an RTMP configuration in two ways. One is strict and throws a
 * ServiceError with a code at the first thing that can't be broadcast; the other accepts an
 * unfinished draft and only trims and shortens it. Both share the length limits and the cleaning
 * of the key.
 */
import type { Unread } from '../../../shared/looseValues.ts';
import type { RtmpConfig } from '../../../shared/outputs.ts';
import { ServiceError } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';

const MAX_NAME = 120;
const MAX_ADDRESS = 2048;

export const DEFAULT_RTMP_CONFIG: RtmpConfig = {
  streamName: 'Torva Broadcast',
  server: 'rtmps://',
  streamKey: '',
  outputId: 'render1',
};

/**
 * buildEndpoint puts its own slash between server and key, so a key of /abc is kept as abc;
 * otherwise the address would hold two.
 */
const cleanKey = (value: unknown) => asText(value).trim().replace(/^\/+/, '').slice(0, MAX_ADDRESS);
const refuse = (message: string, code: string) => {
  throw new ServiceError(message, { code });
};

/** A configuration that can be broadcast; what can't be says why. */
export function normalizeRtmpConfig(
  input: Unread<RtmpConfig>,
  { requireKey = true }: { requireKey?: boolean } = {},
): RtmpConfig {
  const streamName = asText(input.streamName).trim().slice(0, MAX_NAME);
  // Trailing slashes go for the same reason as the leading ones of the key.
  const server = asText(input.server).trim().replace(/\/+$/, '').slice(0, MAX_ADDRESS);
  const streamKey = cleanKey(input.streamKey);
  const outputId = (asText(input.outputId) || 'render1').trim();
  if (!streamName) refuse('Stream Name is required.', 'RTMP_STREAM_NAME_REQUIRED');
  if (!server) refuse('RTMP Server is required.', 'RTMP_SERVER_REQUIRED');
  // This check has to come first, because new URL() below throws an error without a code on text
  // it can't parse.
  if (!URL.canParse(server)) {
    refuse('RTMP Server must be a valid rtmp:// or rtmps:// address.', 'RTMP_SERVER_INVALID');
  }
  if (!/^rtmps?:$/.test(new URL(server).protocol)) {
    refuse('RTMP Server must use rtmp:// or rtmps://.', 'RTMP_SERVER_INVALID');
  }
  if (outputId !== 'render1' && outputId !== 'render2') {
    refuse('Source must be NDI Render 1 or NDI Render 2.', 'RTMP_SOURCE_INVALID');
  }
  // With requireKey off an empty key passes, but one that is given must still be free of control
  // characters.
  if (requireKey && !streamKey) refuse('Stream Key is required.', 'RTMP_STREAM_KEY_REQUIRED');
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (/[\u0000-\u001f\u007f]/.test(streamKey)) {
    refuse('Stream Key contains unsupported characters.', 'RTMP_STREAM_KEY_INVALID');
  }
  return { streamName, server, streamKey, outputId };
}

/** A draft as the operator left it: shortened, never refused. */
export function draftRtmpConfig(input: Unread<RtmpConfig>): RtmpConfig {
  // An unknown output becomes render1 here, where normalizeRtmpConfig refuses it.
  return {
    streamName: (asText(input.streamName) || DEFAULT_RTMP_CONFIG.streamName).trim().slice(0, MAX_NAME),
    server: asText(input.server).trim().slice(0, MAX_ADDRESS),
    streamKey: cleanKey(input.streamKey),
    outputId: input.outputId === 'render2' ? 'render2' : 'render1',
  };
}
