import type { NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import { isPrivateAddress } from '../../utils/web/privateAddress.ts';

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
