/*
 * Keeps links to ATEM switchers and sends them cuts and SuperSource layouts. A command first gets
 * its client through linkTo(), which reuses, replaces or opens a link, and then checks the request
 * against the capabilities in the client's state. Cuts and finished layouts both end in route(),
 * where the Bus of the destination decides by the time of asking whether they still count. A
 * layout is built on an off-air output before that last step.
 */
import type { AtemCapabilities, Destination, LayoutAnswer, RouteAnswer } from '../../../shared/switchers.ts';
import { type AtemLayoutPlan, buildAtemLayoutPlan } from './AtemLayoutAdapter.ts';
import { AtemClient } from './atem/AtemClient.ts';
import { atemCapabilities } from './atem/capabilities.ts';
import { busesOf } from './Bus.ts';

const ATEM_CONNECT_TIMEOUT_MS = 8000;

/** A picture behind the boxes, with nothing cut out of it. */
const PLAIN_ART = {
  artCutSource: 0,
  artOption: 0,
  artPreMultiplied: false,
  artClip: 0,
  artGain: 1000,
  artInvertKey: false,
};

/** What is needed of a connection to reach its ATEM. */
interface AtemConnection {
  id: number;
  url: string;
}

/** The ATEM switchers: one link to each, kept for the next command. */
export class SwitcherControlService {
  /**
   * Keyed by connection id and filled before the link is up, so that a second caller finds the
   * attempt already under way.
   */
  private readonly clients = new Map<number, AtemClient>();

  constructor(private readonly connectTimeoutMs = ATEM_CONNECT_TIMEOUT_MS) {}

  /** All who ask at once wait for the same attempt. */
  async getAtemClient(connection: AtemConnection): Promise<AtemClient> {
    const client = await this.linkTo(connection);
    // The connected promise settles once, for the first attempt, and stays fulfilled when the
    // switcher goes away later. A command therefore waits here as well.
    await client.back();
    return client;
  }

  /** Fails at once as long as a switcher that was there is away. */
  async getAtemCapabilities(connection: AtemConnection): Promise<AtemCapabilities> {
    const { state } = await this.linkTo(connection);
    return atemCapabilities(state, connection.id);
  }

  async routeAtemInput(
    connection: AtemConnection,
    inputId: string,
    destination: Destination = 'program',
  ): Promise<RouteAnswer> {
    // Taken before the first await. Two cuts asked for at 100 and 200 may both be held up until
    // the link returns at 900, and the one from 200 must still win.
    const askedAt = performance.now();
    const client = await this.getAtemClient(connection);
    const input = atemCapabilities(client.state, connection.id).inputs.find(({ id }) => id === inputId);
    if (!input) throw new Error(`ATEM input ${inputId} is not available`);
    const isRouted = await this.route(connection, client, input.numericId, destination, askedAt);
    const answer = { success: true, type: 'blackmagic_atem', connectionId: connection.id, input, destination } as const;
    return isRouted ? answer : { ...answer, overtaken: true };
  }

  /** Builds a layout on a SuperSource that nobody sees; Program and Preview change last, and only when it stands. */
  async executeAtemLayout(
    connection: AtemConnection,
    request: Record<string, unknown>,
    askedAt: number = performance.now(),
  ): Promise<LayoutAnswer> {
    const client = await this.getAtemClient(connection);
    const capabilities = atemCapabilities(client.state, connection.id);
    const { supported, reason, outputs } = capabilities.layoutSupport;
    if (!supported) throw new Error(reason);
    // Input ids are numbers in this set and strings in the outputs, hence the conversion: '6000'
    // is looked up as 6000.
    const live = client.visibleOnProgram();
    const output = outputs.find(({ inputId }) => !live.has(Number(inputId)));
    if (!output) {
      throw new Error('All available SuperSource outputs are live. Prepare the next layout on an off-air output.');
    }
    // The plan is made before the first command goes out, so a request refused here leaves the
    // switcher as it was.
    const plan = buildAtemLayoutPlan(request, capabilities, output);
    await buildOnSuperSource(plan, client);
    const { layout, destination } = plan;
    // Even an overtaken layout has been built by now; only the change of Program or Preview is
    // left out.
    const isRouted = await this.route(connection, client, Number(output.inputId), destination, askedAt);
    const answer = { success: true, type: 'atem-layout', connectionId: connection.id, layout, destination } as const;
    return isRouted ? answer : { ...answer, overtaken: true };
  }

  /** False when something newer took its place. */
  private route(
    connection: AtemConnection,
    client: AtemClient,
    input: number,
    destination: Destination,
    askedAt: number,
  ): Promise<boolean> {
    // The bus compares this string with what standingOn() reports to see whether the cut is on
    // air, so both must write an input the same way.
    return busesOf(connection)[destination].route(askedAt, String(input), {
      send: () => client.route(input, destination),
      read: () => client.standingOn(destination),
    });
  }

  closeConnection(id: number): void {
    this.clients.get(id)?.disconnect();
    this.clients.delete(id);
  }

  close(): void {
    for (const id of this.clients.keys()) this.closeConnection(id);
  }

  private async linkTo({ id, url }: AtemConnection): Promise<AtemClient> {
    const address = normalizeAtemAddress(url);
    const known = this.clients.get(id);
    // A changed address under the same id leads to a new link, and link() closes the old one
    // first. Nothing is awaited between the lookup and the storing, so simultaneous callers can't
    // open two.
    const client = known?.address === address ? known : this.link(id, address);
    await client.connected;
    return client;
  }

  private link(id: number, address: string): AtemClient {
    this.closeConnection(id);
    const client = new AtemClient(address, this.connectTimeoutMs);
    this.clients.set(id, client);
    client.connected.catch(() => {
      // The id may belong to a newer client by the time this one fails. Without the comparison, a
      // closed attempt would remove its successor from the map.
      if (this.clients.get(id) === client) this.clients.delete(id);
    });
    return client;
  }
}

async function buildOnSuperSource({ output, boxes, background }: AtemLayoutPlan, client: AtemClient): Promise<void> {
  const { index, inputId, boxCount } = output;
  /** Anybody may put it on air at any moment. */
  const send = async (command: Parameters<AtemClient['send']>[0]) => {
    // Checked before each command and not just once, since the commands are awaited one by one and
    // the output can go on air between them.
    if (client.visibleOnProgram().has(Number(inputId))) {
      throw new Error('The SuperSource went on air: the layout was not finished.');
    }
    await client.send(command);
  };
  // All boxes go off first, also those the layout doesn't use: with four boxes and a layout of
  // two, boxes 2 and 3 would otherwise keep showing an earlier layout.
  for (let box = 0; box < boxCount; box += 1) {
    await send((atem) => atem.setSuperSourceBoxSettings({ enabled: false }, box, index));
  }
  await send((atem) => atem.setSuperSourceProperties({ ...PLAIN_ART, artFillSource: background }, index));
  await send((atem) => atem.setSuperSourceBorder({ borderEnabled: false }, index));
  for (const [box, settings] of boxes.entries()) {
    await send((atem) => atem.setSuperSourceBoxSettings(settings, box, index));
  }
}

/** The host alone, however the address was written. */
export function normalizeAtemAddress(value: string): string {
  const text = value.trim();
  if (!text) throw new Error('ATEM IP address is required');
  // The two slashes are required because a host with a port, such as studio:99, would otherwise be
  // read as a scheme. URL.parse gives null instead of throwing, and the text is then cut by hand
  // below.
  const host = /^[a-z][a-z\d+.-]*:\/\//i.test(text) && URL.parse(text)?.hostname;
  if (host) return host;
  return text
    .replace(/^\[|\]$/g, '')
    .split('/')[0]!
    .split(':')[0]!
    .trim();
}
