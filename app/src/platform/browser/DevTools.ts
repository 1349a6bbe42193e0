/*
 * Carries commands, answers and events between this program and a browser, as JSON messages over
 * two streams. A session hands its command to the shared connection, which numbers it, remembers
 * its promise and writes it out. Incoming bytes are cut into messages: one with an `id` settles
 * the promise of that number, any other is emitted as an event on its session. When a session
 * detaches or a stream fails, the waiting promises are rejected before `detached` is emitted.
 */
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events & { detached: [] };

interface Answer {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
}

interface Waiting {
  session: DevToolsSession;
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export class DisconnectedError extends Error {
  constructor(method: string) {
    super(`The browser went away during ${method}`);
  }
}

/** One conversation with the browser, or with one of its pages. */
export class DevToolsSession extends EventEmitter<Events> {
  readonly id: string | undefined;
  private readonly connection: DevTools;

  constructor(connection: DevTools, id?: string) {
    super();
    this.connection = connection;
    this.id = id;
    // Zero lifts Node's warning about many listeners to one event; each `PageContent`, for one,
    // adds its own to the browser's session.
    this.setMaxListeners(0);
  }

  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']> {
    return this.connection.send(this, method, params[0]) as Promise<Commands[M]['returnType']>;
  }

  /** For commands whose answer changes nothing, as with a page that is closing. */
  tell<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    // Without a handler, a rejection such as `DisconnectedError` would go unhandled, which by
    // default ends a Node process.
    this.send(method, ...params).catch(() => {});
  }
}

/** The DevTools protocol over the browser's two pipes: JSON texts, each ended by a zero byte. */
export class DevTools {
  readonly browser: DevToolsSession = new DevToolsSession(this);
  private readonly sessions = new Map<string, DevToolsSession>();
  private readonly waiting = new Map<number, Waiting>();
  private readonly output: Writable;
  private lastId = 0;
  /**
   * The beginning of a message whose zero byte has not arrived yet.
   */
  private pieces: Buffer[] = [];
  private closed = false;

  constructor(output: Writable, input: Readable) {
    this.output = output;
    output.on('error', () => this.close());
    input.on('error', () => this.close());
    input.on('data', (bytes: Buffer) => this.read(bytes));
    input.on('close', () => this.close());
  }

  session(id: string): DevToolsSession {
    const known = this.sessions.get(id);
    if (known) return known;
    const session = new DevToolsSession(this, id);
    this.sessions.set(id, session);
    return session;
  }

  send(session: DevToolsSession, method: string, params: object | undefined): Promise<unknown> {
    // After the end no answer could settle the promise, so it is refused at once.
    if (this.closed) return Promise.reject(new DisconnectedError(method));
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { session, method, resolve, reject });
      // `JSON.stringify` leaves out what is undefined, so a command of the browser's own session
      // carries no `sessionId`.
      this.output.write(`${JSON.stringify({ id, sessionId: session.id, method, params })}\0`);
    });
  }

  private read(bytes: Buffer): void {
    let start = 0;
    // Chunks need not match messages: after `{"id":1}\0{"i` the first message is taken and `{"i`
    // is kept, until `d":2}\0` completes the second.
    for (let end = bytes.indexOf(0); end !== -1; end = bytes.indexOf(0, start)) {
      this.pieces.push(bytes.subarray(start, end));
      // Decoded only when whole, since a character of several bytes may be split between two
      // chunks.
      const text = Buffer.concat(this.pieces).toString();
      this.pieces = [];
      start = end + 1;
      this.take(JSON.parse(text));
    }
    if (start < bytes.length) this.pieces.push(bytes.subarray(start));
  }

  private take(answer: Answer): void {
    if (answer.id !== undefined) {
      this.settle(answer.id, answer);
      return;
    }
    // Events for an id that `session` was not asked for, or that has detached, are dropped.
    const session = answer.sessionId ? this.sessions.get(answer.sessionId) : this.browser;
    session?.emit(answer.method as keyof Events, ...([answer.params] as never));
    if (answer.method === 'Target.detachedFromTarget' && answer.params?.sessionId) this.detach(answer.params.sessionId);
  }

  private settle(id: number, answer: Answer): void {
    const waiting = this.waiting.get(id);
    this.waiting.delete(id);
    // A command that was dropped earlier has no entry any more, and a late answer to it is
    // ignored.
    if (answer.error) waiting?.reject(new Error(`${waiting.method}: ${answer.error.message}`));
    else waiting?.resolve(answer.result);
  }

  private detach(sessionId: string): void {
    const session = this.sessions.get(sessionId);
    if (!session) return;
    this.sessions.delete(sessionId);
    this.dropWaiting((waiting) => waiting.session === session);
    session.emit('detached');
  }

  private close(): void {
    if (this.closed) return;
    // Set first, so that whatever listeners send during the steps below is refused, and a second
    // stream event does nothing.
    this.closed = true;
    this.dropWaiting(() => true);
    this.browser.emit('detached'); // first, so that pages can tell this from an end of their own
    for (const id of [...this.sessions.keys()]) this.detach(id);
  }

  private dropWaiting(chosen: (waiting: Waiting) => boolean): void {
    for (const [id, waiting] of this.waiting) {
      if (!chosen(waiting)) continue;
      this.waiting.delete(id);
      waiting.reject(new DisconnectedError(waiting.method));
    }
  }
}
