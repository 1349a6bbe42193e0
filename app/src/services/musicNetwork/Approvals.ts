import type { MusicPairingRequest } from '../../../shared/musicDevices.ts';
import { refusal } from '../../utils/errors.ts';

/** More questions than these would only hide the one that matters. */
const MOST_OPEN = 5;
/** A desktop and a page of its browser; one computer alone never takes all places. */
const MOST_OF_ONE = 2;
const REFUSED_FOR_MS = 60_000;
export const SAID_NO = 'The music player there said no.';

/** The operator's answer; undefined when his player closed before he gave one. */
export type Decision = boolean | undefined;

const nameOf = ({ nodeId, address }: MusicPairingRequest) => `${address} ${nodeId}`;

/** Whom in the network the operator lets control his music. */
export class Approvals {
  private readonly open = new Map<string, Promise<Decision>>();
  private readonly accepted = new Set<string>();
  private readonly refused = new Map<string, number>();

  isAccepted(asker: MusicPairingRequest): boolean {
    return this.accepted.has(nameOf(asker));
  }

  /** The yes counts for one pairing: later, another computer may have this one's address. */
  useUp(asker: MusicPairingRequest): void {
    this.accepted.delete(nameOf(asker));
  }

  /** Asks the operator once, however often the other one repeats it. */
  ask(asker: MusicPairingRequest, askOperator: () => Promise<Decision>): Promise<Decision> {
    const name = nameOf(asker);
    if ((this.refused.get(name) ?? 0) > performance.now()) throw refusal(SAID_NO, 403);
    const asked = this.open.get(name);
    if (asked) return asked;
    const own = [...this.open.keys()].filter((other) => other.startsWith(`${asker.address} `));
    if (this.open.size >= MOST_OPEN || own.length >= MOST_OF_ONE)
      throw refusal('Others wait for an answer in the music player there.', 429);
    const decision = askOperator().then((decided) => this.note(name, decided));
    this.open.set(name, decision);
    return decision;
  }

  private note(name: string, decision: Decision): Decision {
    this.open.delete(name);
    if (decision) this.accepted.add(name);
    if (decision === false) this.refused.set(name, performance.now() + REFUSED_FOR_MS);
    return decision;
  }
}
