import type { DesktopPlatform } from '../../platform/DesktopPlatform.ts';
import { OwnService } from '../ownService/OwnService.ts';
import { type HostedAddress, hostedRequester, type Requester } from './jsonClient.ts';

/** The hosted service that this desktop belongs to. */
export interface HostedService {
  request: Requester;
  address(): Promise<HostedAddress>;
  /** Runs on this computer; null for a service elsewhere. */
  own: OwnService | null;
}

/** The service that the settings name; without one it runs on this computer. */
export function findHostedService(platform: Pick<DesktopPlatform, 'startHelper' | 'app'>): HostedService {
  const { TORVA_ACCOUNT_HOST: host, TORVA_RENDER_HOST: renderHost } = process.env;
  const own = host ? null : new OwnService(platform);
  const address = async () => (own ? ownAddress(await own.ready()) : { host: host!, renderHost: renderHost || host! });
  return { own, address, request: hostedRequester(address) };
}

function ownAddress({ port, certificate }: { port: number; certificate: string }): HostedAddress {
  const host = `localhost:${port}`;
  return { host, renderHost: process.env.TORVA_RENDER_HOST || host, certificate };
}
