import { type LookupAddress, lookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { isOwnAddress } from '../../utils/ownAddress.ts';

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
] as const;
for (const [address, prefix, family] of LOCAL_NETWORKS) LOCAL.addSubnet(address, prefix, family);

/** Whether an address belongs to this computer or its network; a mapped IPv4 address is judged by its IPv4 part. */
export function isLocalAddress(address: string): boolean {
  const plain = address.replace(/%.*$/, '');
  return LOCAL.check(plain, isIP(plain) === 6 ? 'ipv6' : 'ipv4') || isOwnAddress(plain);
}

export class LocalHostError extends Error {}

/** Refuses a URL that names a local host by itself; names are judged when they are resolved. */
export function refuseLocalHost({ hostname }: URL, isLocal = isLocalAddress): void {
  const host = hostname.replace(/^\[|\]$/g, '');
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
