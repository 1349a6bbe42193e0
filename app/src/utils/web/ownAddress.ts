import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';

/** Networks come and go, but asking for them costs too much to do it for every request of a stranger. */
const KNOWN_FOR_MS = 1000;

let own = new BlockList();
let knownUntil = 0;

const LOOPBACK = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

/** Whether a connection came by the address that no other computer can use. */
export const isLoopback = (address: string | undefined): boolean => address !== undefined && LOOPBACK.includes(address);

/** Whether a connection to or from this address stays on this computer, however the address is written. */
export function isOwnAddress(text: string): boolean {
  const address = text.replace(/%.*$/, '');
  if (!isIP(address)) return false;
  if (knownUntil < performance.now()) {
    own = ownAddresses();
    knownUntil = performance.now() + KNOWN_FOR_MS;
  }
  return own.check(address, familyOf(address));
}

function ownAddresses(): BlockList {
  const addresses = new BlockList();
  addresses.addSubnet('127.0.0.0', 8);
  addresses.addSubnet('0.0.0.0', 8);
  for (const address of ['::1', '::']) addresses.addAddress(address, 'ipv6');
  for (const { address } of Object.values(networkInterfaces()).flatMap((entries) => entries ?? [])) {
    addresses.addAddress(address, familyOf(address));
  }
  return addresses;
}

const familyOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4');
