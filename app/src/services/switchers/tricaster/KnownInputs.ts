/*
 * Keeps the inputs under the connection's id, together with the url they were read from, and asks
 * the switcher only for an id that the list lacks. An entry with another url counts as empty, so
 * inputs from a former address are not used for the new one.
 */
import type { SwitcherInput, TricasterCapabilities } from '../../../../shared/switchers.ts';
import type { TricasterConnection } from '../TricasterConnectionService.ts';
import { findTricasterInput } from './device.ts';

/** The inputs that each TriCaster told last: a cut doesn't wait until it has told everything again. */
export class KnownInputs {
  private readonly ofConnection = new Map<number, { url: string; inputs: SwitcherInput[] }>();

  remember({ id, url }: TricasterConnection, { discovered, inputs }: TricasterCapabilities): void {
    // A guess must not displace what the switcher itself told.
    if (discovered) this.ofConnection.set(id, { url, inputs });
  }

  async find(connection: TricasterConnection, inputId: string): Promise<SwitcherInput | undefined> {
    const known = this.of(connection).find(({ id }) => id === inputId);
    if (known) return known;
    const found = await findTricasterInput(connection, inputId);
    const { id, url } = connection;
    if (found) this.ofConnection.set(id, { url, inputs: [...this.of(connection), found] });
    return found;
  }

  private of({ id, url }: TricasterConnection): SwitcherInput[] {
    const known = this.ofConnection.get(id);
    return known?.url === url ? known.inputs : [];
  }

  forget(id: number): void {
    this.ofConnection.delete(id);
  }
}
