import { randomUUID } from 'node:crypto';
import type { RemoteOrders } from '../../../shared/hubEvents.ts';
import { refusal, type ServiceError } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { type HubServer, type HubSocket, pagesIn } from '../hubState.ts';
import { deskRoom } from '../rooms.ts';

/** Whoever says nothing for so long sleeps, or hangs. */
const CONTROLLER_PATIENCE_MS = 3000;
const NEVER = Number.MIN_SAFE_INTEGER;

/** What a caller from outside waits for. */
interface Call {
  controller: HubSocket;
  patience: NodeJS.Timeout;
  /** What was asked for has happened, whatever becomes of the controller and of the rest that it had to do. */
  isDone: boolean;
  end(failure?: ServiceError): void;
}

/** Knows which controller obeys a Stream Deck and other callers from outside, and whether it did. */
export class RemoteControl {
  private readonly calls = new Map<string, Call>();

  constructor(private readonly io: HubServer) {}

  /** A controller is ready, or somebody uses it. One that tells no time was never touched. */
  used({ data }: HubSocket, idleMs: unknown): void {
    data.usedAt = typeof idleMs === 'number' ? performance.now() - Math.max(0, idleMs) : NEVER;
  }

  /** Of the controllers that answer, the one that was used last. */
  obeying(room: string): HubSocket | undefined {
    const ready = pagesIn(this.io, deskRoom(room)).filter(({ data }) => data.usedAt !== undefined && !data.isSilent);
    return ready.sort((a, b) => b.data.usedAt! - a.data.usedAt!)[0];
  }

  /** Lets a controller carry out what the event says. Nobody else tries it when that fails. */
  async order(controller: HubSocket | undefined, event: keyof RemoteOrders, payload: object): Promise<void> {
    if (!controller) throw refusal('No controller is open, or none answers', 503);
    const id = randomUUID();
    const failure = await new Promise<ServiceError | undefined>((end) => {
      const patience = setTimeout(() => this.passOver(controller), CONTROLLER_PATIENCE_MS);
      this.calls.set(id, { controller, patience, isDone: false, end });
      controller.emit(event, payload, id, (why: unknown) => {
        this.heard(id);
        this.end(id, why ? refusal(asText(why), 409) : undefined);
      });
    });
    if (failure) throw failure;
  }

  /** Whether somebody still waits for a call: who slept meanwhile does nothing of it. */
  isAwaited(id: string): boolean {
    this.heard(id);
    return this.calls.has(id);
  }

  done(id: string | undefined): void {
    const call = this.calls.get(id ?? '');
    if (call) call.isDone = true;
  }

  handleDisconnect(controller: HubSocket): void {
    this.giveUp(controller, 'The controller was closed meanwhile');
  }

  /** Until it is heard again. */
  private passOver(controller: HubSocket): void {
    controller.data.isSilent = true;
    controller.conn.once('packet', () => {
      controller.data.isSilent = false;
    });
    this.giveUp(controller, 'The controller does not answer');
  }

  private giveUp(controller: HubSocket, why: string): void {
    for (const [id] of this.callsOf(controller)) this.end(id, refusal(why, 503));
  }

  /** A controller that speaks of one call is busy with it, and comes to the others. */
  private heard(id: string): void {
    for (const [, { patience }] of this.callsOf(this.calls.get(id)?.controller)) patience.refresh();
  }

  private callsOf(controller: HubSocket | undefined): [id: string, call: Call][] {
    return [...this.calls].filter(([, call]) => call.controller === controller);
  }

  private end(id: string, failure?: ServiceError): void {
    const call = this.calls.get(id);
    this.calls.delete(id);
    clearTimeout(call?.patience);
    call?.end(call.isDone ? undefined : failure);
  }
}
