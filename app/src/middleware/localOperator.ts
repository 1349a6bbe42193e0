import type { IncomingHttpHeaders } from 'node:http';
import type { Request } from 'express';
import { isDesktopRuntime } from '../config/index.ts';
import { readDesktopSession } from '../desktop/desktopSession.ts';
import type { UserRecord, UserRepository } from '../repositories/UserRepository.ts';
import { isLoopback, isOwnAddress } from '../utils/web/ownAddress.ts';
import { isRenderHost } from './renderDomain.ts';

/** What a request or a WebSocket handshake tells about where it comes from. */
export interface Caller {
  /** Address of the connection itself, never of a forwarding header. */
  peerAddress?: string | undefined;
  host?: string | undefined;
  origin?: string | undefined;
  secFetchSite?: string | undefined;
}

interface Asking {
  socket: { remoteAddress?: string | undefined };
  headers: IncomingHttpHeaders;
}

export function callerOf({ socket, headers }: Asking): Caller {
  return {
    peerAddress: socket.remoteAddress,
    host: namedHost({ socket, headers }),
    origin: headers.origin,
    secFetchSite: headers['sec-fetch-site']?.toString(),
  };
}

/**
 * The hosted service stands behind a proxy on its own computer, which may name the client's host in a header. Some add it
 * to what the client has sent, or leave that alone: a script of the render domain can't name another host instead.
 */
function namedHost({ socket, headers }: Asking): string | undefined {
  const passedOn = isFromProxy(socket) ? headers['x-forwarded-host']?.toString().match(/[^,\s]+/g) : null;
  const hosts = [...(passedOn ?? []), headers.host];
  return hosts.find(isRenderHost) ?? hosts[0];
}

const isFromProxy = ({ remoteAddress = '' }: Asking['socket']) => !isDesktopRuntime() && isOwnAddress(remoteAddress);

/** Whose request it is; the proxy adds his address to those that he tells himself. */
export function addressOf({ socket, headers }: Asking): string | undefined {
  const added = headers['x-forwarded-for']?.toString().split(',').at(-1)?.trim();
  return added && isFromProxy(socket) ? added : socket.remoteAddress;
}

/** Whether a page of another origin asks. Browsers tell it with every request that can change something. */
export function isFromOtherOrigin({ host, origin }: Caller): boolean {
  if (origin === undefined) return false;
  const page = parsed(origin);
  return !page?.host || parsed(`${page.protocol}//${host}`)?.host !== page.host;
}

/** Whether the session that a browser sends along is its user's wish, rather than that of a stranger's script. */
export function mayUseSession(caller: Caller): boolean {
  return !isFromOtherOrigin(caller) && !isRenderHost(caller.host);
}

export function isFromOtherSite(caller: Caller): boolean {
  return caller.secFetchSite === 'cross-site' || isFromOtherOrigin(caller);
}

/**
 * The account signed in on this desktop, when a caller without a session is its operator; null for everybody else.
 * Decides it for HTTP requests and for WebSocket handshakes alike.
 */
export function findLocalOperator(caller: Caller, users: UserRepository): UserRecord | null {
  return isDesktopRuntime() && isLocalOperator(caller) ? resolveDesktopSessionUser(users) : null;
}

/** Behind a proxy on this computer every connection begins here: whom it speaks for must be here too. */
export const isFromThisComputer = ({ socket, ip }: Pick<Request, 'socket' | 'ip'>): boolean =>
  isLoopback(socket.remoteAddress) && isLoopback(ip);

/** A caller on this computer that named this computer. */
export function isLocalOperator(caller: Caller): boolean {
  return isOwnAddress(caller.peerAddress ?? '') && hasNamedThisComputer(caller);
}

/**
 * The `Host` keeps out a foreign name that was made to point here, `Origin` and `Sec-Fetch-Site` keep out other sites
 * open in the browser of somebody who may come in.
 */
export function hasNamedThisComputer(caller: Caller): boolean {
  const { host } = caller;
  if (!host || isFromOtherSite(caller)) return false;
  const name = parsed(`http://${host}`)?.hostname.replace(/^\[|\]$/g, '') ?? '';
  return name === 'localhost' || isOwnAddress(name);
}

function parsed(url: string): URL | null {
  return URL.canParse(url) ? new URL(url) : null;
}

/** Whether an account is that of whoever is signed in on this desktop. */
export const isDesktopOperator = (account: { id: number } | undefined, users: UserRepository): boolean =>
  isDesktopRuntime() && account !== undefined && account.id === resolveDesktopSessionUser(users)?.id;

/** The local account of whoever is signed in on this desktop, made on first use and kept in line with the session. */
export function resolveDesktopSessionUser(users: UserRepository): UserRecord | null {
  const session = readDesktopSession();
  const email = session?.email.trim().toLowerCase();
  if (!session || !email) return null;
  const user = users.findByEmail(email) ?? users.create({ email, name: session.name || email.split('@')[0] });
  const name = session.name || user.name;
  const renderToken = session.render_token || user.render_token;
  if (name === user.name && renderToken === user.render_token) return user;
  users.atomically(() => {
    users.updateIdentity(user.id, name, renderToken);
    // Anybody who sat here before may have registered this address; the hosted service knows whose it is.
    if (renderToken !== user.render_token) users.endAccess(user.id);
  });
  return users.findById(user.id) ?? null;
}
