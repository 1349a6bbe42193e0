import { BlockList, isIPv4 } from 'node:net';
import type { NetworkInterfaceInfo, networkInterfaces } from 'node:os';

const PRIVATE = new BlockList();
for (const [network, bits] of [
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  PRIVATE.addSubnet(network, bits);
}

export const plainAddress = (address: string) => address.replace(/^::ffff:/i, '');

export function isPrivateAddress(address: string): boolean {
  const plain = plainAddress(address);
  return isIPv4(plain) && PRIVATE.check(plain);
}

/** The networks that this computer is in and that nobody outside reaches. They come and go: ask anew each time. */
export function privateNetworks(interfaces: typeof networkInterfaces): { address: string; broadcast: string }[] {
  const isPrivate = ({ family, internal, address }: NetworkInterfaceInfo) =>
    family === 'IPv4' && !internal && isPrivateAddress(address);
  return Object.values(interfaces())
    .flatMap((entries) => entries ?? [])
    .filter(isPrivate)
    .map(({ address, netmask }) => ({ address, broadcast: broadcastOf(address, netmask) }));
}

function broadcastOf(address: string, netmask: string): string {
  const mask = netmask.split('.').map(Number);
  const octets = address.split('.').map((octet, place) => Number(octet) | (255 ^ mask[place]!));
  return octets.join('.');
}
