import { isIPv6 } from 'node:net';

/**
 * As whom a caller is counted where each may do only so much: by his address. With IPv6 one household or computer has
 * billions of them, which begin alike.
 */
export function countedAs({ ip = '' }: { ip?: string | undefined }): string {
  if (!isIPv6(ip) || ip.includes('.')) return ip;
  const [before, after] = ip.split('::').map((groups) => groups.split(':').filter(Boolean)) as [string[], string[]?];
  const zeros = after ? Array(8 - before.length - after.length).fill('0') : [];
  const network = [...before, ...zeros, ...(after ?? [])].slice(0, 4);
  return network.map((group) => Number.parseInt(group, 16).toString(16)).join(':');
}

/** By whom requests take turns: by their account, or else by their address. */
export const callerInTurn = (request: { user?: { id: number } | undefined; ip?: string | undefined }): string =>
  String(request.user?.id ?? countedAs(request));
