import type { AtemCapabilities, Destination, RouteAnswer } from '../../../shared/switchers.ts';
import { AtemClient } from './atem/AtemClient.ts';
import { atemCapabilities } from './atem/capabilities.ts';

const ATEM_CONNECT_TIMEOUT_MS = 8000;

/** What is needed of a connection to reach its ATEM. */
interface AtemConnection {
  id: number;
  url: string;
}

/** The ATEM switchers: one link to each, kept for the next command. */
export class SwitcherControlService {
  private readonly clients = new Map<number, AtemClient>();

  constructor(private readonly connectTimeoutMs = ATEM_CONNECT_TIMEOUT_MS) {}

  /** All who ask at once wait for the same attempt. */
  async getAtemClient({ id, url }: AtemConnection): Promise<AtemClient> {
    const address = normalizeAtemAddress(url);
    const known = this.clients.get(id);
    const client = known?.address === address && !known.isGone ? known : this.link(id, address);
    await client.connected;
    return client;
  }

  async getAtemCapabilities(connection: AtemConnection): Promise<AtemCapabilities> {
    const { state } = await this.getAtemClient(connection);
    return atemCapabilities(state, connection.id);
  }

  async routeAtemInput(
    connection: AtemConnection,
    inputId: string,
    destination: Destination = 'program',
  ): Promise<RouteAnswer> {
    const client = await this.getAtemClient(connection);
    const input = atemCapabilities(client.state, connection.id).inputs.find(({ id }) => id === inputId);
    if (!input) throw new Error(`ATEM input ${inputId} is not available`);
    await client.send((atem) =>
      destination === 'preview' ? atem.changePreviewInput(input.numericId) : atem.changeProgramInput(input.numericId),
    );
    return { success: true, type: 'blackmagic_atem', connectionId: connection.id, input, destination };
  }

  closeConnection(id: number): void {
    this.clients.get(id)?.disconnect();
    this.clients.delete(id);
  }

  close(): void {
    for (const id of this.clients.keys()) this.closeConnection(id);
  }

  private link(id: number, address: string): AtemClient {
    this.closeConnection(id);
    const client = new AtemClient(address, this.connectTimeoutMs);
    this.clients.set(id, client);
    client.connected.catch(() => {
      if (this.clients.get(id) === client) this.clients.delete(id);
    });
    return client;
  }
}

/** The host alone, however the address was written. */
export function normalizeAtemAddress(value: string): string {
  const text = value.trim();
  if (!text) throw new Error('ATEM IP address is required');
  const host = /^[a-z][a-z\d+.-]*:\/\//i.test(text) && URL.parse(text)?.hostname;
  if (host) return host;
  return text
    .replace(/^\[|\]$/g, '')
    .split('/')[0]!
    .split(':')[0]!
    .trim();
}
