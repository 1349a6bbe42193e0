import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import net, { type AddressInfo, type Socket } from 'node:net';
import type { WebSocketServer } from 'ws';
import { drawTlsIdentity, type TlsIdentity } from '../../../app/src/desktop/ownService/certificate.ts';

/** One of the ways to the library. */
export interface LibraryAddress {
  url: string;
  /** Of the certificate that it shows right now, as its administrator reads it out. */
  fingerprint: string;
  /** Takes connections, keeps the old ones, and says nothing on any of them. */
  isSilent: boolean;
  /** Shows another certificate to everybody who connects from now on. */
  renew(identity?: TlsIdentity): void;
  /** Connections that came here so far. */
  connections: number;
}

/** A library behind a line that can fall silent in the middle of anything. */
export async function openGate(host: string, port: number, answer: RequestListener, sockets: WebSocketServer) {
  const inside = createServer(answer);
  inside.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {});
    sockets.handleUpgrade(request, socket, head, (client) => sockets.emit('connection', client, request));
  });
  inside.on('tlsClientError', () => {});
  const lines = new Set<[Socket, Socket]>();
  let isSilent = false;
  const join = ([near, far]: [Socket, Socket]) => {
    near.pipe(far);
    far.pipe(near);
  };
  await once(inside.listen(0, '127.0.0.1'), 'listening');
  const outside = net.createServer({ noDelay: true }, (near) => {
    address.connections += 1;
    near.on('error', () => {});
    const { port: door } = inside.address() as AddressInfo;
    const far = net.connect({ port: door, host: '127.0.0.1', noDelay: true }).on('error', () => {});
    const line: [Socket, Socket] = [near, far];
    lines.add(line);
    for (const end of line) {
      end.once('close', () => {
        lines.delete(line);
        for (const other of line) other.destroy();
      });
    }
    if (!isSilent) join(line);
  });
  await once(outside.listen(port, host), 'listening');
  const address: LibraryAddress = {
    url: `https://${host}:${(outside.address() as AddressInfo).port}`,
    fingerprint: '',
    connections: 0,
    get isSilent() {
      return isSilent;
    },
    set isSilent(wanted) {
      isSilent = wanted;
      for (const line of lines) {
        if (!wanted) join(line);
        else for (const end of line) end.unpipe().pause();
      }
    },
    renew: (identity = drawTlsIdentity([host])) => {
      inside.setSecureContext({ cert: identity.certificate, key: identity.key });
      address.fingerprint = new X509Certificate(identity.certificate).fingerprint256;
    },
  };
  address.renew();
  const close = () => {
    for (const server of [inside, outside]) server.close();
    for (const line of lines) for (const end of line) end.destroy();
  };
  return { address, close };
}
