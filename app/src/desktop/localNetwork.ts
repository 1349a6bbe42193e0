/*
 * Finds the address under which other devices on the network can reach this computer. A HOST
 * variable that names a specific host wins; otherwise the network interfaces are searched.
 */
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import { isPrivateAddress } from '../utils/web/privateAddress.ts';

/** Also true for an empty host and for those that mean every address. */
export function isLoopbackHost(value: string): boolean {
  const host = value.trim().toLowerCase();
  return ['', 'localhost', '0.0.0.0', '::'].includes(host) || host.startsWith('127.');
}

/**
 * Addresses in 169.254 are link-local, which a computer gives itself when no network assigned one.
 */
function isUsableIPv4Address({ family, internal, address }: NetworkInterfaceInfo): boolean {
  return family === 'IPv4' && !internal && !address.startsWith('127.') && !address.startsWith('169.254.');
}

function usableAddresses(interfaces: typeof networkInterfaces) {
  return Object.entries(interfaces()).flatMap(([name, infos = []]) =>
    infos.filter(isUsableIPv4Address).map(({ address, family }) => ({ name, address, family })),
  );
}

/** Looked up anew each time: a changed network is seen at once. */
export function getLocalNetworkHost(interfaces = networkInterfaces): string {
  const configured = process.env.HOST ?? '';
  if (!isLoopbackHost(configured)) return configured;
  const addresses = usableAddresses(interfaces).map(({ address }) => address);
  return addresses.find(isPrivateAddress) ?? addresses[0] ?? '127.0.0.1';
}

/**
 * The candidates are listed even when HOST decided, so they need not contain the host.
 */
export function getLocalNetworkInfo(port: number) {
  const host = getLocalNetworkHost();
  return {
    success: true,
    host,
    port: String(port),
    origin: `http://${host}:${port}`,
    isLoopback: isLoopbackHost(host),
    candidates: usableAddresses(networkInterfaces),
  };
}
