import type { Request, Response } from 'express';
import { isDesktopRuntime } from '../config/index.ts';
import { isFromThisComputer } from '../middleware/localOperator.ts';

/** The outputs that a picture is for. */
export type RenderTarget = '1' | '2' | 'both';

interface Client {
  response: Response;
  output: string;
  /** The connection took no more; it gets the newest picture once it does. */
  blocked: boolean;
  written: Buffer | null;
}

const LOCAL_NAMES = ['localhost', '127.0.0.1', '[::1]'];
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
  for (const { response } of clients) response.end();
  clients.clear();
}

/** Streams pictures to the render page of one output, and to nobody else. */
export function serve(request: Request, response: Response): void {
  const output = String(request.params.output);
  if (!isOwnPage(request) || !['1', '2'].includes(output)) {
    response.status(404).end();
    return;
  }
  if (request.method !== 'GET') {
    response.status(405).set('Allow', 'GET').end();
    return;
  }
  response.set({
    'Content-Type': 'application/octet-stream',
    'Cache-Control': 'no-store, no-transform',
    'Cross-Origin-Resource-Policy': 'same-origin',
  });
  response.flushHeaders();
  const client: Client = { response, output, blocked: false, written: null };
  clients.add(client);
  response.on('close', () => clients.delete(client));
  response.on('drain', () => {
    client.blocked = false;
    offer(client);
  });
  offer(client);
}

function isOwnPage(request: Request): boolean {
  return (
    isDesktopRuntime() &&
    isFromThisComputer(request) &&
    request.get('Sec-Fetch-Site') === 'same-origin' &&
    LOCAL_NAMES.includes(request.hostname)
  );
}

function offerToAll(): void {
  for (const client of clients) offer(client);
}

function offer(client: Client): void {
  if (client.blocked || client.response.writableEnded) return;
  const isMeant = current?.target === client.output || current?.target === 'both';
  const packet = isMeant ? current!.packet : NO_FRAME;
  if (packet === client.written) return;
  client.written = packet;
  client.blocked = !client.response.write(packet);
}
