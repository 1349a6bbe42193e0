import type { Readable } from 'node:stream';
import type { Dispatcher } from 'undici';
import { codeOf } from '../../utils/errors.ts';
import { connectionError, within } from './failures.ts';
import type { PinnedAgent } from './PinnedAgent.ts';

export const CONNECT_TIMEOUT_MS = 8000;

export type LibraryResponse = Dispatcher.ResponseData;

export interface LibraryRequest {
  method?: 'GET' | 'HEAD' | 'POST' | 'PATCH';
  headers?: Record<string, string>;
  body?: Readable;
  signal?: AbortSignal | undefined;
}

/** Whatever the status is: the caller judges it, and reads the body or throws it away. */
export async function request(
  url: URL,
  agent: PinnedAgent,
  { method = 'GET', headers = {} }: LibraryRequest = {},
): Promise<LibraryResponse> {
  const ending = new AbortController();
  const dispatcher = await agent.dispatcher;
  const { origin, pathname: path } = url;
  // the client would end the connection after each HEAD, and the next one would be checked anew
  const answered = dispatcher.request({ origin, path, method, headers, signal: ending.signal, reset: false });
  const response = await within(CONNECT_TIMEOUT_MS, 'Record library response timed out', answered, (late) =>
    ending.abort(late),
  );
  // whoever reads it hears of its end there
  response.body.on('error', () => {});
  return response;
}

/** A whole body that isn't too large and comes in time. */
export async function readBoundedResponse({ body }: LibraryResponse, maxBytes: number, label: string): Promise<Buffer> {
  const read = async () => {
    const pieces: Buffer[] = [];
    let bytes = 0;
    for await (const piece of body) {
      bytes += piece.length;
      if (bytes > maxBytes) throw connectionError(`Record library ${label} exceeds the size limit`);
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  };
  return within(CONNECT_TIMEOUT_MS, `Record library ${label} download timed out`, read(), (late) => body.destroy(late));
}

/** The name that the client gives to silence in the middle of an answer says nothing to an operator. */
export const readableFailure = (error: Error): Error =>
  codeOf(error) === 'UND_ERR_BODY_TIMEOUT' ? connectionError('Record library request timed out') : error;

export const headerOf = ({ headers }: LibraryResponse, name: string): string | undefined => {
  const value = headers[name];
  return Array.isArray(value) ? value[0] : value;
};
