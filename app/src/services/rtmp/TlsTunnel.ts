/*
 * Listens on a loopback port and forwards each connection made there to the RTMP server over TLS.
 * open() waits until the listener has its port, because the address given to ffmpeg is built from
 * it. For every accepted socket, join() opens a TLS socket to the server and pipes the two into
 * each other, and when one of them ends the other goes too. The set of open sockets lets close()
 * end them all, and the latest error from the server's side stays readable in `failure`.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, isIP, type Server, type Socket } from 'node:net';
import { connect } from 'node:tls';
import type { RtmpConfig } from '../../../shared/outputs.ts';
import { codeOf } from '../../utils/errors.ts';
import { hostOf } from '../../utils/web/hostOf.ts';

/** Where ffmpeg sends plain RTMP, and what it says to the server behind the tunnel. */
export interface RtmpTransport {
  endpoint: string;
  rtmpTcurl: string;
  rtmpApp: string;
  rtmpPlaypath: string;
}

/** What the operator can do something about; other failures are told by their code. */
const REASONS: Record<string, string> = {
  ENOTFOUND: 'There is no server of that name.',
  EAI_AGAIN: 'The name of the server could not be looked up.',
  ECONNREFUSED: 'The server refuses connections.',
  ECONNRESET: 'The server closed the connection.',
  ETIMEDOUT: 'The server does not answer.',
};

type Log = (message: string, details?: unknown) => void;

/** Carries ffmpeg's plain RTMP from a port of this computer to the server over verified TLS. */
export class TlsTunnel {
  /** Why the server's side of the tunnel ended. ffmpeg only sees that its own side did. */
  failure: string | undefined;
  private readonly sockets = new Set<Socket>();

  private constructor(
    private readonly listener: Server,
    readonly transport: RtmpTransport,
  ) {}

  static async open(config: RtmpConfig, log: { info?: Log; warn?: Log }): Promise<TlsTunnel> {
    const server = new URL(config.server);
    // An address without a port gives an empty string, which Number turns into 0, so 443 is used.
    const target = { host: hostOf(server), port: Number(server.port) || 443 };
    const listener = createServer();
    // Port 0 lets the system choose a free port, and address() knows it only once 'listening' has
    // come.
    await once(listener.listen(0, '127.0.0.1'), 'listening');
    // A path of /live/ becomes /live here and live in rtmpApp.
    const path = server.pathname.replace(/\/+$/, '');
    const { port } = listener.address() as AddressInfo;
    const tunnel = new TlsTunnel(listener, {
      endpoint: `rtmp://127.0.0.1:${port}${path}/${config.streamKey}${server.search}`,
      rtmpTcurl: config.server,
      rtmpApp: path.replace(/^\/+/, ''),
      rtmpPlaypath: config.streamKey,
    });
    listener.on('connection', (local) => tunnel.join(local, target, log));
    log.info?.('[RTMP] Secure TLS transport ready');
    return tunnel;
  }

  private join(local: Socket, target: { host: string; port: number }, log: { warn?: Log }): void {
    // The server name in a TLS handshake has to be a host name, so it stays empty for a bare IP
    // address.
    const remote = connect({
      ...target,
      servername: isIP(target.host) ? '' : target.host,
      minVersion: 'TLSv1.2',
      rejectUnauthorized: true,
    });
    const pair: Socket[] = [local, remote];
    // Destroying one socket makes its close event call this again, which is harmless: destroy and
    // delete can both be repeated.
    const end = () => {
      for (const socket of pair) {
        socket.destroy();
        this.sockets.delete(socket);
      }
    };
    for (const socket of pair) {
      this.sockets.add(socket.setNoDelay(true));
      socket.on('close', end);
    }
    local.on('error', end);
    remote.on('error', (error) => {
      const message = (error.message || 'TLS socket error').slice(0, 300);
      const code = codeOf(error) ?? 'TLS_SOCKET_ERROR';
      log.warn?.('[RTMP] Secure transport closed', { code, message });
      this.failure = remote.authorizationError
        ? `The server’s certificate is not trusted: ${message}.`
        : (REASONS[code] ?? `The secure connection to the server failed (${code}).`);
      end();
    });
    local.pipe(remote);
    remote.pipe(local);
  }

  /**
   * Closing the listener alone would only stop new connections, so the open ones are destroyed as
   * well.
   */
  close(): void {
    for (const socket of this.sockets) socket.destroy();
    this.sockets.clear();
    this.listener.close();
  }
}
