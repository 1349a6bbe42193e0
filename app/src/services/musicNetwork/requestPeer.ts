/*
 * Sends one JSON request to another desktop and turns the outcome into a record or an error with a
 * readable reason. Address and port are checked before a connection is made. One timer covers the
 * whole exchange, and the promise settles once, with whichever comes first: the answer, a network
 * error, the timeout or an answer that is too long.
 */
import { Agent, request } from 'node:http';
import { isRecord, parseJson, recordOf } from '../../utils/looseValues.ts';
import { isPrivateAddress } from '../../utils/web/privateAddress.ts';

export const ROOT = '/api/music-network';
const LONGEST_ANSWER = 32_768;
export const PLAYER_PATIENCE_MS = 4000;

/** Where another desktop's server listens. */
export interface PeerAddress {
  address: string;
  port: number;
}

/** What a player is told arrives in the order in which it was said. */
const oneAfterTheOther = new Agent({ maxSockets: 1 });

/**
 * Numbers only: 1024 and 65535 pass, while 80, 9156.5 and the string '9156' don't.
 */
export const isPeerPort = (port: unknown): port is number =>
  Number.isInteger(port) && (port as number) >= 1024 && (port as number) <= 65_535;

export async function requestPeer(
  { address, port }: PeerAddress,
  method: 'GET' | 'POST',
  route: string,
  body?: object,
  token?: string,
): Promise<Record<string, unknown>> {
  if (!isPrivateAddress(address) || !isPeerPort(port)) throw new Error('Invalid LAN address');
  const text = body ? JSON.stringify(body) : '';
  // The length is in bytes, not characters: an "é" counts as two. Without a body it is 0, and
  // without a token no Authorization header is sent.
  const headers = {
    'Content-Type': 'application/json',
    'Content-Length': Buffer.byteLength(text),
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  return new Promise((resolve, reject) => {
    const asked = request({ host: address, port, method, path: ROOT + route, headers, agent: oneAfterTheOther });
    // Rejects before destroying, so that the reason given here wins over the error that the
    // destroyed request may raise.
    const giveUp = (reason: string) => {
      reject(new Error(reason));
      asked.destroy();
    };
    // Runs from the moment of asking, so time spent queuing behind an earlier request to the same
    // desktop counts too.
    const impatience = setTimeout(giveUp, PLAYER_PATIENCE_MS, 'The other music player is not reachable');
    asked.on('close', () => clearTimeout(impatience));
    asked.on('error', reject);
    asked.on('response', (response) => {
      let answer = '';
      response.setEncoding('utf8');
      response.on('error', reject);
      response.on('data', (part: string) => {
        answer += part;
        if (answer.length > LONGEST_ANSWER) giveUp('Music response too large');
      });
      response.on('end', () => {
        const told = parseJson(answer, undefined);
        // Both must hold: a 200 whose JSON is a list, for example, is still a refusal.
        if (response.statusCode === 200 && isRecord(told)) resolve(told);
        else reject(new Error(refusalIn(told)));
      });
    });
    asked.end(text);
  });
}

function refusalIn(told: unknown): string {
  if (told === undefined) {
    return 'The other Torva version does not support LAN music access. Update both computers.';
  }
  const { error } = recordOf(told);
  return typeof error === 'string' && error ? error : 'Music connection refused';
}
