import { BlockList, isIPv4 } from 'node:net';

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

/** Whether an address belongs to this computer or to a network that nobody outside reaches. */
export function isPrivateAddress(address: string): boolean {
  const plain = plainAddress(address);
  return isIPv4(plain) && PRIVATE.check(plain);
}
