import type { DesktopPlatform } from '../../platform/DesktopPlatform.ts';
import type { OwnServiceReady } from '../ownService/messages.ts';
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
  const { TORVA_ACCOUNT_HOST, TORVA_RENDER_HOST } = process.env;
  const own = TORVA_ACCOUNT_HOST ? null : new OwnService(platform);
  const address = async () => {
    const found = own ? ownAddress(await own.ready()) : addressOf(TORVA_ACCOUNT_HOST!);
    return { ...found, outputs: TORVA_RENDER_HOST ? `https://${TORVA_RENDER_HOST}` : found.website };
  };
  return { own, address, request: hostedRequester(address) };
}

const addressOf = (host: string) => ({ host, website: `https://${host}` });

/** Browsers refuse a certificate that nobody signed: they come without TLS. */
const ownAddress = ({ port, certificate }: OwnServiceReady) => ({
  host: `localhost:${port}`,
  website: `http://localhost:${port}`,
  certificate,
});
