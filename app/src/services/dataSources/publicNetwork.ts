import { type LookupAddress, lookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { isDesktopRuntime } from '../../config/runtime.ts';
import { hostOf } from '../../utils/web/hostOf.ts';
import { isOwnAddress } from '../../utils/web/ownAddress.ts';

/**
 * Desktops reach their VPN in the first of these, and behind some they find every name in the last; on some clouds the
 * first two hand out a machine's credentials.
 */
const HOSTED_NETWORKS = [
  ['100.64.0.0', 10, 'ipv4'],
  ['192.0.0.0', 24, 'ipv4'],
  ['198.18.0.0', 15, 'ipv4'],
] as const;
const LOCAL = new BlockList();
const LOCAL_NETWORKS = [
  ['0.0.0.0', 8, 'ipv4'],
  ['10.0.0.0', 8, 'ipv4'],
  ['127.0.0.0', 8, 'ipv4'],
  ['169.254.0.0', 16, 'ipv4'],
  ['172.16.0.0', 12, 'ipv4'],
  ['192.168.0.0', 16, 'ipv4'],
  ['::', 128, 'ipv6'],
  ['::1', 128, 'ipv6'],
  ['fc00::', 7, 'ipv6'],
  ['fe80::', 10, 'ipv6'],
  // IPv4 addresses in another dress
  ['2002::', 16, 'ipv6'],
] as const;
const networks = isDesktopRuntime() ? LOCAL_NETWORKS : [...LOCAL_NETWORKS, ...HOSTED_NETWORKS];
for (const [address, prefix, family] of networks) LOCAL.addSubnet(address, prefix, family);

/** What networks without IPv4 write before an IPv4 address, which then are the last four bytes. */
const TRANSLATED = new BlockList();
TRANSLATED.addSubnet('64:ff9b::', 96, 'ipv6');

/** Whether an address belongs to this computer or its network; one that carries an IPv4 address is judged by that. */
export function isLocalAddress(address: string): boolean {
  const plain = address.replace(/%.*$/, '');
  if (isIP(plain) !== 6) return LOCAL.check(plain, 'ipv4') || isOwnAddress(plain);
  if (TRANSLATED.check(plain, 'ipv6')) return isLocalAddress(lastFourBytes(plain));
  return LOCAL.check(plain, 'ipv6') || isOwnAddress(plain);
}

function lastFourBytes(address: string): string {
  // A URL writes every IPv6 address in one way: its last 32 bits as up to two groups of hexadecimal digits.
  const groups = new URL(`http://[${address}]`).hostname.slice(1, -1).split(':').slice(-2);
  const [high = 0, low = 0] = groups.map((group) => Number.parseInt(group || '0', 16));
  return [high >> 8, high & 255, low >> 8, low & 255].join('.');
}

export class LocalHostError extends Error {}

/** Refuses a URL that names a local host by itself; names are judged when they are resolved. */
export function refuseLocalHost(url: URL, isLocal = isLocalAddress): void {
  const host = hostOf(url);
  if (host === 'localhost' || (isIP(host) && isLocal(host))) throw new LocalHostError(host);
}

/** Resolves names for a connection, and refuses one that leads to a local address, also beside others. */
export function publicLookup(isLocal = isLocalAddress, resolve: typeof lookup = lookup): LookupFunction {
  return (hostname, options, callback) => {
    resolve(hostname, { ...options, all: true }, (error, addresses: LookupAddress[]) => {
      const refused = !error && addresses.some(({ address }) => isLocal(address));
      if (error || refused) callback(error ?? new LocalHostError(hostname), []);
      else if (options.all) callback(null, addresses);
      else callback(null, addresses[0]!.address, addresses[0]!.family);
    });
  };
}
