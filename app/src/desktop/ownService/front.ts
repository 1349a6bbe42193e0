import { createServer as createHttpServer, type Server as HttpServer } from 'node:http';
import type { Socket } from 'node:net';
import { createServer as createTlsServer } from 'node:tls';
import { limitRequestsAtOnce } from '../../limitConnections.ts';
import type { TlsIdentity } from './certificate.ts';

/** The first byte of whoever wants to speak TLS. */
const HANDSHAKE = 0x16;
const LONGEST_SILENCE_MS = 120_000;
const OWN_NAME = /^(localhost|127\.0\.0\.1)(:\d+)?$/i;

/**
 * Lets the connections of one port into the server: the desktop comes with TLS, and browsers, which refuse a
 * certificate that nobody signed, without.
 */
export function frontOf(server: HttpServer, { key, certificate }: TlsIdentity): (connection: Socket) => void {
  const desktops = createTlsServer({ key, cert: certificate }, (connection) => server.emit('connection', connection));
  const browsers = browserFront(server);
  return (connection) => {
    const leave = () => connection.destroy();
    connection.setTimeout(LONGEST_SILENCE_MS, leave).on('error', leave);
    connection.once('readable', () => {
      const first: Buffer | null = connection.read(1);
      if (!first) return leave();
      connection.setTimeout(0, leave).unshift(first);
      (first[0] === HANDSHAKE ? desktops : browsers).emit('connection', connection);
    });
  };
}

/** A website whose name was made to point here would otherwise be at home on this server, in the operator's browser. */
function browserFront(server: HttpServer): HttpServer {
  const browsers = createHttpServer((request, response) => {
    if (OWN_NAME.test(request.headers.host ?? '')) server.emit('request', request, response);
    else response.writeHead(421).end('This Torva service answers to localhost only.');
  });
  browsers.on('upgrade', (request, connection, head) => {
    if (OWN_NAME.test(request.headers.host ?? '')) server.emit('upgrade', request, connection, head);
    else connection.destroy();
  });
  limitRequestsAtOnce(browsers);
  return browsers;
}
