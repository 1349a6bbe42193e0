import { lookup } from 'node:dns/promises';
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type LookupFunction, type Socket } from 'node:net';
import { hostOf } from '../../utils/web/hostOf.ts';

export type MayConnect = (address: string, port: number) => boolean;

/** Servers on this computer take them for those of their own proxy: a guest would ask in somebody else's name. */
const FOR_OTHERS = /^(x-)?forwarded/;

const REFUSED = 403;
const UNREACHABLE = 502;

/**
 * The only way out of a guest browser. It looks names up itself and connects to the very address that was allowed, so
 * no spelling, redirect or change of a name leads around the answer.
 */
export async function openGuestProxy(mayConnect: MayConnect): Promise<{ port: number; close(): void }> {
  const server = createServer((incoming, response) => forward(mayConnect, incoming, response));
  server.on('connect', (incoming, socket: Socket, head) => tunnel(mayConnect, incoming.url ?? '', socket, head));
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  return {
    port: (server.address() as AddressInfo).port,
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** With these a browser has no other way out. */
export const behindProxy = (port: number): string[] => [
  `--proxy-server=127.0.0.1:${port}`,
  '--proxy-bypass-list=<-loopback>', // this computer too is behind the proxy
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
];

/** Programs of this computer listen on either, and browsers try both. */
const LOCALHOST = [
  { address: '127.0.0.1', family: 4 },
  { address: '::1', family: 6 },
];
const lookUpLocalhost: LookupFunction = (_name, _options, found) => found(null, LOCALHOST);

/** How to connect to a host, if that is allowed. */
async function allowedWay(mayConnect: MayConnect, url: URL, port: number) {
  const name = hostOf(url);
  if (/(^|\.)localhost$/i.test(name)) {
    const isAllowed = LOCALHOST.every(({ address }) => mayConnect(address, port));
    return isAllowed ? { host: 'localhost', port, lookup: lookUpLocalhost } : null;
  }
  const { address } = await lookup(name);
  return mayConnect(address, port) ? { host: address, port } : null;
}

/** Plain HTTP comes with its whole address. */
async function forward(mayConnect: MayConnect, incoming: IncomingMessage, response: ServerResponse): Promise<void> {
  try {
    const url = new URL(incoming.url ?? '');
    const way = await allowedWay(mayConnect, url, Number(url.port || 80));
    if (!way) {
      response.writeHead(REFUSED).end();
      return;
    }
    const { method } = incoming;
    const headers = Object.fromEntries(Object.entries(incoming.headers).filter(([name]) => !FOR_OTHERS.test(name)));
    const outgoing = request({ ...way, method, headers, path: url.pathname + url.search }, (answer) => {
      if (passHead(answer, response)) answer.pipe(response);
      else response.destroy();
    });
    outgoing.on('error', () => response.destroy());
    // to another protocol, which nobody has asked for
    outgoing.on('upgrade', () => response.destroy());
    response.on('close', () => outgoing.destroy());
    incoming.pipe(outgoing);
  } catch {
    response.writeHead(UNREACHABLE).end();
  }
}

/** Servers say what none may, such as the status 99: Node takes that from them, and refuses to pass it on. */
function passHead({ statusCode, headers: all }: IncomingMessage, response: ServerResponse): boolean {
  const { trailer, ...headers } = all;
  try {
    response.writeHead(statusCode ?? UNREACHABLE, headers);
    return true;
  } catch {
    return false;
  }
}

/** Everything else, TLS and WebSockets, comes as a request for a tunnel. */
async function tunnel(mayConnect: MayConnect, target: string, socket: Socket, head: Buffer): Promise<void> {
  socket.on('error', () => {});
  try {
    const url = new URL(`tunnel://${target}`);
    const way = await allowedWay(mayConnect, url, Number(url.port));
    if (!way) {
      socket.end(`HTTP/1.1 ${REFUSED} Refused\r\n\r\n`);
      return;
    }
    const outside = connect(way, () => {
      socket.write('HTTP/1.1 200 Connected\r\n\r\n');
      outside.write(head);
      outside.pipe(socket).pipe(outside);
    });
    outside.on('error', () => socket.destroy());
    socket.on('close', () => outside.destroy());
  } catch {
    socket.end(`HTTP/1.1 ${UNREACHABLE} Unreachable\r\n\r\n`);
  }
}
