/*
 * Lets ffmpeg read files of other computers through a small HTTP server on the loopback interface.
 * addressOf remembers the connection with its relay, starts the server on first use and returns a
 * sealed address. For each request answer checks the seal, asks the relay for the bytes and passes
 * them on with a few headers.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { messageOf } from '../../utils/errors.ts';
import { passOn } from '../../utils/web/passOn.ts';
import { getConnectionSourceLabel } from '../switchers/sourceTypes.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { MediaSource, RelayRequest } from './sources/MediaSource.ts';

/**
 * Made anew with each start of the process, so addresses from an earlier one get a 404.
 */
const SECRET = randomBytes(32);
const HEADERS = ['accept-ranges', 'content-type', 'content-length', 'content-range'];

/** Belongs behind an address, when the other computer can send the sound alone. */
export const SOUND_ALONE = '?audio=1';

type Relay = NonNullable<MediaSource['relay']>;

const servers = new Map<string, { connection: TricasterConnection; relay: Relay }>();
let origin: Promise<string> | undefined;

/** An address of this computer behind which ffmpeg reads a file of another one. It never learns the credentials. */
export async function addressOf(connection: TricasterConnection, mediaPath: string, relay: Relay): Promise<string> {
  const id = String(connection.id);
  // Replaces the entry, so addresses given out earlier also use the newest connection data.
  servers.set(id, { connection, relay });
  // The promise is stored before anything is awaited, so simultaneous first calls share one
  // server.
  origin ??= listen();
  // Encoding turns clips/a.mp4 into clips%2Fa.mp4. The path stays one segment, which the split in
  // answer relies on.
  return `${await origin}/${sealOf(id, mediaPath)}/${id}/${encodeURIComponent(mediaPath)}`;
}

const sealOf = (id: string, mediaPath: string) =>
  createHmac('sha256', SECRET).update(`${id}/${mediaPath}`).digest('hex');

async function listen(): Promise<string> {
  // Port 0 lets the system pick a free one, and unref keeps the server from holding the process
  // open.
  const server = createServer(answer).listen(0, '127.0.0.1').unref();
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const answer: RequestListener = async ({ url = '', method, headers }, response) => {
  const { pathname, search } = new URL(url, 'http://localhost');
  const [, seal, id = '', name = ''] = pathname.split('/');
  const server = servers.get(id);
  try {
    const mediaPath = decodeURIComponent(name);
    if (!server || seal !== sealOf(id, mediaPath)) return void response.writeHead(404).end();
    const wanted: RelayRequest = { method: method === 'HEAD' ? 'HEAD' : 'GET', range: headers.range };
    if (search === SOUND_ALONE) wanted.form = { audio: '1' };
    const answer = await server.relay(server.connection, mediaPath, wanted);
    await passOn(answer!, response, HEADERS, getConnectionSourceLabel(server.connection));
  } catch (error) {
    // Once headers are out the status can't change, so the connection is broken off and the reader
    // doesn't take a part for the whole.
    if (response.headersSent || response.destroyed) return void response.destroy();
    console.warn('[Media Server] Stream proxy failed:', messageOf(error));
    response.writeHead(502).end();
  }
};
