import type { Agent } from 'undici';
import { type Approval, connectApproved } from './certificates.ts';

const AT_ONCE = 6;
const SILENCE_MS = 15_000;

/** Connections to one server, kept open between requests. Each new one is checked before anything is sent on it. */
export class PinnedAgent {
  private pool: Promise<Agent> | undefined;

  constructor(
    private readonly approval: Approval,
    private readonly atOnce: number | null = AT_ONCE,
  ) {}

  connect = (url: URL) => connectApproved(url, this.approval);

  get dispatcher(): Promise<Agent> {
    this.pool ??= this.open();
    return this.pool;
  }

  private async open(): Promise<Agent> {
    const { Agent } = await import('undici');
    return new Agent({
      connections: this.atOnce,
      // counts only while somebody waits for data, not while a reader has enough
      bodyTimeout: SILENCE_MS,
      connect: ({ protocol, host }, done) => {
        this.connect(new URL(`${protocol}//${host}`)).then(
          (socket) => done(null, socket),
          (error) => done(error, null),
        );
      },
    });
  }

  destroy(): void {
    void this.pool?.then((pool) => pool.destroy());
  }
}
