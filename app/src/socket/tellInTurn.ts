import type { ServerResponse } from 'node:http';
import { setImmediate } from 'node:timers/promises';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import type { HubSocket } from './hubState.ts';

/** In characters. Hardly any graphic says more. */
const LONG = 50_000;
/** Also a long rundown has come by then, unless nobody takes it. */
const LONGEST_TAKING_MS = 60_000;

const toEach = { ofOne: Infinity, ofAll: Infinity };
const pages = new FairQueue({ atOnce: 1, ...toEach });
/** Pages without WebSocket get a copy of their own, which fills the memory until they have taken it. */
const copies = new FairQueue({ atOnce: 20, ...toEach });

/** Parts of the event library that it gives no setting for. */
interface Channel {
  writeBuffer: { data?: string | Buffer }[];
  flush(): void;
  transport: { res?: ServerResponse | null };
}

const known = new WeakSet<Channel>();

/**
 * What is long goes to one page in each turn of the loop, and those of one room wait for each other: anybody may open
 * thousands, and everybody else would wait until all of them had it.
 */
export function tellInTurn({ conn }: HubSocket, room: string): void {
  const channel = conn as unknown as Channel;
  if (known.has(channel)) return;
  known.add(channel);
  const flush = channel.flush.bind(channel);
  let isWaiting = false;
  const flushLong = async () => {
    const { res: answer } = channel.transport;
    isWaiting = false;
    flush();
    if (answer) await taken(answer);
    await setImmediate();
  };
  channel.flush = () => {
    if (isWaiting) return;
    const length = channel.writeBuffer.reduce((sum, { data }) => sum + (data?.length ?? 0), 0);
    if (length < LONG) return flush();
    isWaiting = true;
    void (channel.transport.res ? copies : pages).run(room, flushLong);
  };
}

async function taken(answer: ServerResponse): Promise<void> {
  if (answer.closed) return;
  const impatience = setTimeout(() => answer.destroy(), LONGEST_TAKING_MS);
  await new Promise<void>((done) => answer.once('close', done));
  clearTimeout(impatience);
}
