import type { ServerResponse } from 'node:http';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import { takeTurn } from '../utils/turns/takeTurn.ts';
import type { HubSocket } from './hubState.ts';

/** In characters. Hardly any graphic says more. */
const LONG = 50_000;
/** Also a long rundown has come by then, unless nobody takes it. */
const LONGEST_TAKING_MS = 60_000;

/** Pages without WebSocket get a copy of their own, which fills the memory until they have taken it. */
const copies = new FairQueue({ atOnce: 20, ofOne: Infinity, ofAll: Infinity });

/** Parts of the event library that it gives no setting for. */
interface Channel {
  writeBuffer: { data?: string | Buffer }[];
  flush(): void;
  transport: { res?: ServerResponse | null };
}

const known = new WeakSet<Channel>();

/**
 * What pages are told goes out as long as there is room in a turn of the loop, and those of one room wait for each other:
 * anybody may open thousands, and everybody else would wait until all of them had it.
 */
export function tellInTurn({ conn }: HubSocket, room: string): void {
  const channel = conn as unknown as Channel;
  if (known.has(channel)) return;
  known.add(channel);
  const flush = channel.flush.bind(channel);
  let isWaiting = false;
  const tell = () => {
    isWaiting = false;
    flush();
  };
  const isLong = () => channel.writeBuffer.reduce((sum, { data }) => sum + (data?.length ?? 0), 0) > LONG;
  channel.flush = () => {
    if (isWaiting) return;
    isWaiting = true;
    const { res: answer } = channel.transport;
    if (answer && isLong()) void copies.run(room, () => untilTaken(answer, tell));
    else takeTurn(room, tell);
  };
}

async function untilTaken(answer: ServerResponse, tell: () => void): Promise<void> {
  tell();
  if (answer.closed) return;
  const impatience = setTimeout(() => answer.destroy(), LONGEST_TAKING_MS);
  await new Promise<void>((done) => answer.once('close', done));
  clearTimeout(impatience);
}
