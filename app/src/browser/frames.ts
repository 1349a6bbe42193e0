import type { IncomingMessage, Server } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { isDesktopRuntime } from '../config/index.ts';
import { callerOf, hasNamedThisComputer } from '../middleware/localOperator.ts';
import { isLoopback } from '../utils/web/ownAddress.ts';

/** The outputs that a picture is for. */
export type RenderTarget = '1' | '2' | 'both';

interface Client {
  channel: WebSocket;
  output: string;
  /** A picture is on its way to it; then it gets the newest. */
  blocked: boolean;
  written: Buffer | null;
}

const ADDRESS = /^\/api\/action-browser\/stream\/([12])$/;
/** The page gives up when it is closed with this. */
const REFUSED = 1008;
const GOING_AWAY = 1001;
const HEADER_BYTES = 8;
const NO_FRAME = Buffer.alloc(HEADER_BYTES);

const clients = new Set<Client>();
let current: { packet: Buffer; target: RenderTarget } | null = null;

/** The newest picture of the action browser, for its outputs. */
export function set(jpeg: Buffer, target: RenderTarget, priority: number): void {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt32BE(jpeg.length, 0);
  header.writeInt32BE(priority, 4);
  current = { packet: Buffer.concat([header, jpeg]), target };
  offerToAll();
}

/** From now on the outputs show no picture. */
export const clear = () => keepOn('none');

/** Only these outputs go on showing the picture that they have. */
export function keepOn(kept: RenderTarget | 'none'): void {
  if (current && kept !== 'both' && kept !== current.target)
    current = kept !== 'none' && current.target === 'both' ? { ...current, target: kept } : null;
  offerToAll();
}

/** Ends every stream. */
export function close(): void {
  current = null;
  for (const { channel } of clients) channel.close(GOING_AWAY);
  clients.clear();
}

/**
 * Sends pictures to the render pages of the outputs, and to nobody else. A browser keeps six connections for requests
 * to one server: with both outputs of three controllers waiting for pictures on them, no key would get through.
 */
export function serve(server: Server): void {
  const door = new WebSocketServer({ noServer: true, maxPayload: 1 });
  server.on('upgrade', (request, socket, head) => {
    const output = ADDRESS.exec(request.url ?? '')?.[1];
    if (!output) return; // the hub answers
    door.handleUpgrade(request, socket, head, (channel) => {
      channel.on('error', () => {}); // it closes, too
      if (isOwnPage(request)) take(channel, output);
      else channel.close(REFUSED);
    });
  });
}

function take(channel: WebSocket, output: string): void {
  const client: Client = { channel, output, blocked: false, written: null };
  clients.add(client);
  channel.on('close', () => clients.delete(client));
  offer(client);
}

const isOwnPage = (request: IncomingMessage): boolean =>
  isDesktopRuntime() &&
  isLoopback(request.socket.remoteAddress) &&
  // a proxy on this computer speaks for others
  !request.headers['x-forwarded-for'] &&
  request.headers.origin !== undefined &&
  hasNamedThisComputer(callerOf(request));

function offerToAll(): void {
  for (const client of clients) offer(client);
}

function offer(client: Client): void {
  if (client.blocked) return;
  const isMeant = current?.target === client.output || current?.target === 'both';
  const packet = isMeant ? current!.packet : NO_FRAME;
  if (packet === client.written) return;
  client.written = packet;
  client.blocked = true;
  client.channel.send(packet, (error) => {
    client.blocked = false;
    if (!error) offer(client);
  });
}
