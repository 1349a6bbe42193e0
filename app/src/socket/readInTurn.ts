import type { IncomingMessage, ServerResponse } from 'node:http';
import { addressOf } from '../middleware/localOperator.ts';
import { hasMoreValues } from '../utils/looseValues.ts';
import { inTurn } from '../utils/turns/inTurn.ts';
import { takeTurn } from '../utils/turns/takeTurn.ts';
import { countedAs } from '../utils/web/countedAs.ts';
import type { HubServer, HubSocket } from './hubState.ts';

type Connection = HubSocket['conn'];
type Message = string | Buffer;

/** A report of thirty graphics on air has 4,000. */
const MOST_VALUES = 50_000;
/** What a page may have waiting, in characters; each message counts for at least so many. */
const MOST_WAITING = 2_000_000;
const LEAST_SIZE = 1000;
/** How many messages one request of a page without WebSocket may bring. */
const MOST_AT_ONCE = 1000;
/** What a page that nobody knows has to say at a time, in characters. */
const MOST_OF_STRANGERS = 250_000;
const SEPARATOR = '\x1e';

const sizeOf = (message: Message) => Math.max(LEAST_SIZE, message.length);

/** Parts of the event library that it gives no setting for. */
interface WebSocketEngine {
  ws: { options: { allowSynchronousEvents: boolean } };
}
interface PollingTransport {
  onData(messages: string | Buffer): void;
}

const known = new WeakMap<Connection, string>();

/** From now on nothing that this connection sends waits behind what strangers send. */
export const readAs = (connection: Connection, account: string) => known.set(connection, account);

/** Stands between the connections and the event library: a message costs most when that makes values and events of it. */
export function readInTurn(io: HubServer): void {
  // Else thousands of short messages that came in one piece are read without a pause.
  (io.engine as unknown as WebSocketEngine).ws.options.allowSynchronousEvents = false;
  // Who is cut off may come back at once, and again.
  io.engine.use((request: IncomingMessage, _response: ServerResponse, next: () => void) => {
    if (request.url?.includes('sid=')) next();
    else inTurn(strangerAt(request), next);
  });
  io.engine.on('connection', (connection: Connection) => {
    if (connection.transport.name === 'polling') limitRequests(connection);
    readOneByOne(connection);
  });
}

/** Visitors of the website don't wait behind the pages of their own studio either. */
const strangerAt = (request: IncomingMessage) => `pages ${countedAs({ ip: addressOf(request) })}`;

/** Whoever has many messages waiting holds up himself, and leaves nothing behind when he goes. */
function readOneByOne(connection: Connection): void {
  const readers = connection.listeners('data');
  connection.removeAllListeners('data');
  const read = (message: Message) => {
    if (connection.readyState !== 'open') return;
    if (typeof message === 'string' && hasMoreValues(message, MOST_VALUES)) connection.close(true);
    else for (const reader of readers) reader(message);
  };
  const waiting: Message[] = [];
  let size = 0;
  const stranger = strangerAt(connection.request);
  const readNext = () => {
    const account = known.get(connection);
    if (account === undefined) inTurn(stranger, readOne);
    else takeTurn(account, readOne);
  };
  const readOne = () => {
    const message = waiting[0];
    if (message === undefined) return;
    try {
      read(message);
    } finally {
      size -= sizeOf(message);
      waiting.shift();
      if (waiting.length > 0) setImmediate(readNext);
    }
  };
  connection.once('close', () => {
    waiting.length = 0;
  });
  // One without a word in it has no text at all.
  connection.on('data', (message: Message = '') => {
    const isTooLong = !known.has(connection) && message.length > MOST_OF_STRANGERS;
    if (isTooLong || size + sizeOf(message) > MOST_WAITING) connection.close(true);
    else {
      size += sizeOf(message);
      if (waiting.push(message) === 1) readNext();
    }
  });
}

function limitRequests(connection: Connection): void {
  const transport = connection.transport as unknown as PollingTransport;
  const take = transport.onData.bind(transport);
  transport.onData = (messages) => {
    const isTooMuch = messages.toString().split(SEPARATOR, MOST_AT_ONCE + 1).length > MOST_AT_ONCE;
    if (isTooMuch) connection.close(true);
    else take(messages);
  };
}
