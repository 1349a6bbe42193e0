import type { IncomingMessage } from 'node:http';
import { isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { isDesktopRuntime } from '../config/index.ts';
import { readDesktopSession } from '../desktop/desktopSession.ts';
import type { UserRecord, UserRepository } from '../repositories/UserRepository.ts';

/** What a request or a WebSocket handshake tells about where it comes from. */
export interface Caller {
  /** Address of the connection itself, never of a forwarding header. */
  peerAddress?: string | undefined;
  host?: string | undefined;
  origin?: string | undefined;
  secFetchSite?: string | undefined;
}

export function callerOf({ socket, headers }: IncomingMessage): Caller {
  return {
    peerAddress: socket.remoteAddress,
    host: headers.host,
    origin: headers.origin,
    secFetchSite: headers['sec-fetch-site']?.toString(),
  };
}

/**
 * The account signed in on this desktop, when a caller without a session is its operator; null for everybody else.
 * Decides it for HTTP requests and for WebSocket handshakes alike.
 */
export function findLocalOperator(caller: Caller, users: UserRepository): UserRecord | null {
  return isDesktopRuntime() && isLocalOperator(caller) ? resolveDesktopSessionUser(users) : null;
}

/**
 * A caller on this computer that named this computer. The `Host` keeps out a foreign name that was made to point here,
 * `Origin` and `Sec-Fetch-Site` keep out other sites open in the operator's browser.
 */
export function isLocalOperator({ peerAddress, host, origin, secFetchSite }: Caller): boolean {
  if (secFetchSite === 'cross-site') return false;
  const server = parsed(`http://${host}`);
  if (!host || !server || !peerAddress) return false;
  if (origin !== undefined && parsed(origin)?.origin !== server.origin) return false;
  const name = server.hostname.replace(/^\[|\]$/g, '');
  return (name === 'localhost' || isOwnAddress(name)) && isOwnAddress(peerAddress);
}

function parsed(url: string): URL | null {
  return URL.canParse(url) ? new URL(url) : null;
}

function isOwnAddress(text: string): boolean {
  const address = text.replace(/^::ffff:(?=\d+\.)/i, '').replace(/%.*$/, '');
  if (address === '::1' || (isIPv4(address) && address.startsWith('127.'))) return true;
  return Object.values(networkInterfaces()).some((own) => own?.some((entry) => entry.address === address));
}

/** The local account of whoever is signed in on this desktop, made on first use and kept in line with the session. */
export function resolveDesktopSessionUser(users: UserRepository): UserRecord | null {
  const session = readDesktopSession();
  const email = session?.email.trim().toLowerCase();
  if (!session || !email) return null;
  const user = users.findByEmail(email) ?? users.create({ email, name: session.name || email.split('@')[0] });
  const name = session.name || user.name;
  const renderToken = session.render_token || user.render_token;
  if (name === user.name && renderToken === user.render_token) return user;
  users.updateIdentity(user.id, name, renderToken);
  return users.findById(user.id) ?? null;
}
