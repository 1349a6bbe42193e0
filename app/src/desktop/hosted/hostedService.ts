import type { DesktopPlatform } from '../../platform/DesktopPlatform.ts';
import { OwnService } from '../ownService/OwnService.ts';
import type { HostedAddress } from './jsonClient.ts';

/** The hosted service that this desktop belongs to. */
export interface HostedService {
  address(): Promise<HostedAddress>;
  /** Runs on this computer; null for a service elsewhere. */
  own: OwnService | null;
}

/** The service that the settings name; without one it runs on this computer. */
export function findHostedService(platform: Pick<DesktopPlatform, 'startHelper'>): HostedService {
  const { TORVA_ACCOUNT_HOST: host, TORVA_RENDER_HOST: renderHost } = process.env;
  if (host) return { own: null, address: async () => ({ host, renderHost: renderHost || host }) };
  const own = new OwnService(platform);
  const address = async () => {
    const { port, certificate } = await own.ready();
    return { host: `localhost:${port}`, renderHost: renderHost || `localhost:${port}`, certificate };
  };
  return { own, address };
}
