/*
 * Logs in to a library over a WebSocket and then serves reads and writes of named records on it.
 * `connect` has to finish first: it probes the server, opens an approved TLS line, runs the
 * WebSocket over it and waits until the login exchange in `handle` has set the user id and token.
 * After that, incoming record updates go to the pending writes or reads, which send through this
 * object in turn. Any failure reaches everybody who waits, and `close` ends the session for good,
 * along with its agent.
 */
import { once } from 'node:events';
import type { TLSSocket } from 'node:tls';
import type { WebSocket } from 'ws';
import { parseJson, recordOf } from '../../utils/looseValues.ts';
import { connectionError, within } from './failures.ts';
import { partsOf, SEPARATOR } from './messages.ts';
import type { PinnedAgent } from './PinnedAgent.ts';
import type { RecordLine, RecordValue } from './RecordLine.ts';
import { type Accepts, type ReadOptions, RecordReads } from './RecordReads.ts';
import { RecordWrites } from './RecordWrites.ts';
import { headerOf, request } from './requests.ts';
import type { RecordLibrarySettings } from './settings.ts';

const TIMEOUT_MS = 15_000;
const CLIENT_VERSION = '32.1.5';
/**
 * 16 MiB, or 16,777,216 bytes; `ws` fails the connection on a larger message.
 */
const LARGEST_MESSAGE = 16 * 1024 * 1024;
/** Who said something a moment ago needn't be asked whether he is there. */
const FRESH_MS = 3000;
const PONG_MS = 1500;
const NO_LOGIN = 'Record library login timed out or connection closed';

interface Login {
  /** As the server told it. */
  version: string;
  succeed(): void;
  fail(error: unknown): void;
}

/** One login at one address of a library: named records are read and changed over its WebSocket. */
export class RecordSession implements RecordLine {
  userId = '';
  /** Opens the library's files, as a cookie. */
  token = '';
  /**
   * Kept beside the socket because corking and `ref`/`unref` work on the TLS line itself.
   */
  private line: TLSSocket | undefined;
  private socket: WebSocket | undefined;
  private isClosed = false;
  /**
   * Set while `connect` waits for the login and cleared when it has succeeded.
   */
  private login: Login | undefined;
  /**
   * Time of the last message or pong, on the clock of `performance.now()`.
   */
  private heardAt = 0;
  private asked: Promise<boolean> | undefined;
  /**
   * A silent library loses its socket; the `close` event that follows fails whatever else is
   * pending.
   */
  private readonly reads = new RecordReads(this, () => this.socket?.terminate());
  private readonly writes = new RecordWrites(this);

  constructor(
    readonly settings: RecordLibrarySettings,
    readonly agent: PinnedAgent,
  ) {}

  get isOpen(): boolean {
    return this.socket?.readyState === 1;
  }

  async connect(): Promise<void> {
    const version = await this.probe();
    const { WebSocket } = await import('ws');
    const address = new URL('/deepstream', this.settings.url);
    const line = await this.agent.connect(address);
    // `close` may have run during the awaits above, when it couldn't reach this line yet; without
    // this the line would stay open.
    if (this.isClosed) return void line.destroy();
    this.line = line;
    const socket = new WebSocket(address.href.replace('https', 'wss'), {
      createConnection: () => line,
      handshakeTimeout: TIMEOUT_MS,
      maxPayload: LARGEST_MESSAGE,
      perMessageDeflate: false,
    });
    this.socket = socket;
    const loggedIn = new Promise<void>((succeed, fail) => {
      this.login = { version, succeed, fail };
    });
    // The message is taken apart inside `hear`, so that a malformed one ends the session there
    // instead of throwing out of the event handler.
    socket.on('message', (message, isBinary) => this.hear(() => partsOf(message, isBinary)));
    socket.on('pong', () => this.hear());
    socket.on('error', (error) => this.fail(error));
    // Whoever waits for the login gets the login message, reads and writes the plain one.
    socket.on('close', () => this.fail(connectionError('Record library connection closed'), connectionError(NO_LOGIN)));
    await within(TIMEOUT_MS, NO_LOGIN, loggedIn, () => socket.terminate());
    this.login = undefined;
  }

  private async probe(): Promise<string> {
    const response = await request(new URL('/', this.settings.url), this.agent, { method: 'HEAD' });
    // Discards the body, so that the agent can use the connection again.
    await response.body.dump();
    const version = headerOf(response, 'hub-version');
    if (response.statusCode === 200 && version) return version;
    throw connectionError('Server did not identify a compatible record library');
  }

  /** Whether the library still answers: the line to it can have gone without a word. */
  async isThere(freshMs = FRESH_MS): Promise<boolean> {
    const { socket } = this;
    if (!socket || !this.isOpen) return false;
    // Heard 2 seconds ago, with the default of 3: true without a ping. After 4 seconds a ping
    // decides.
    if (performance.now() - this.heardAt < freshMs) return true;
    // a page of pictures asks dozens of times in the same moment
    this.asked ??= this.ask(socket).finally(() => {
      this.asked = undefined;
    });
    return this.asked;
  }

  private async ask(socket: WebSocket): Promise<boolean> {
    socket.ping();
    try {
      // Rejects after 1.5 seconds without a pong, and also when the socket emits an error.
      await once(socket, 'pong', { signal: AbortSignal.timeout(PONG_MS) });
      return true;
    } catch {
      // Makes the next question ping again, even if some message came in shortly before this one
      // failed.
      this.heardAt = Number.NEGATIVE_INFINITY;
      return false;
    }
  }

  /**
   * The value of a record. `provider`: true for one that the library works out, which says nothing of it at first, or what
   * tells the answer from that.
   */
  async read(name: string, provider: boolean | Accepts = false, options: ReadOptions = {}): Promise<RecordValue> {
    // Updates of a record go to its pending write first, so a read begun now could miss its
    // answer.
    if (this.writes.has(name)) throw inUse();
    const accepts = typeof provider === 'function' ? provider : () => true;
    // An optional read that got no answer settles with undefined, which becomes an empty record
    // here.
    return (await this.reads.read(name, provider === true ? isWorkedOut : accepts, options)) ?? {};
  }

  /** Creates a record. */
  write(name: string, value: RecordValue, signal?: AbortSignal): Promise<void> {
    return this.writeRecord(name, () => value, signal, true);
  }

  /** Replaces what a record holds by what `transform` makes of it. */
  update(name: string, transform: (current: RecordValue) => RecordValue, signal?: AbortSignal): Promise<void> {
    return this.writeRecord(name, transform, signal, false);
  }

  private async writeRecord(
    name: string,
    transform: (current: RecordValue) => RecordValue,
    signal: AbortSignal | undefined,
    isNew: boolean,
  ): Promise<void> {
    if (this.writes.has(name) || this.reads.has(name)) throw inUse();
    await this.writes.change(name, transform, { signal, isNew });
  }

  send(...parts: string[]): void {
    const { socket, line } = this;
    if (!socket || !line) throw connectionError('Record library connection closed');
    // a listing asks for dozens of records in the same moment: they go out together
    if (line.writableCorked === 0) {
      // Only the first send of a tick corks; later ones find the line corked already, so the
      // single `uncork` on the next tick releases them all together.
      line.cork();
      process.nextTick(() => line.uncork());
    }
    socket.send(parts.join(SEPARATOR));
  }

  private hear(partsIn?: () => string[]): void {
    this.heardAt = performance.now();
    try {
      if (partsIn) this.handle(partsIn());
    } catch (error) {
      // Comes before `terminate`, so that those who wait get the real cause: a promise settles
      // once, and the `close` event would only say that the connection closed.
      this.fail(error);
      this.socket?.terminate();
    }
  }

  /**
   * Login runs through here in steps: `C CH` is answered with the address, `C A` with the
   * credentials, and `A A` brings the user. `R U` carries a record's value. A throw ends the whole
   * session by way of `hear`; messages that match nothing are ignored.
   */
  private handle([topic, action, ...parts]: string[]): void {
    const said = `${topic} ${action}`;
    const [name = '', version = '', value = ''] = parts;
    if (said === 'R U') {
      if (!this.writes.take(name, version, value)) this.reads.take(name, value);
    } else if (said === 'C CH') this.send('C', 'CHR', `${this.settings.url.origin}/deepstream`);
    else if (said === 'C A') this.send('A', 'REQ', this.credentials(), CLIENT_VERSION, 'Torva', '0');
    else if (said === 'C PI') this.send('C', 'PO');
    else if (said === 'A A') this.enter(name);
    else if (said === 'A E') throw connectionError(`Record library login failed: ${name || 'authentication error'}`);
    else if (said === 'R E') throw connectionError(`Record library request failed: ${name || 'record error'}`);
  }

  private credentials(): string {
    const { username, password } = this.settings;
    return JSON.stringify({ type: 'basic', version: this.login?.version, username, password });
  }

  private enter(answer: string): void {
    // The answer may have an `O` in front of its JSON: `O{"id":7,"token":"x"}` gives the user id
    // `7` as text. Without an id or a token the login fails.
    const { id, token } = recordOf(parseJson(answer.replace(/^O/, ''), null));
    if (!id || !token) throw connectionError('Record library returned an invalid login response');
    this.userId = String(id);
    this.token = String(token);
    this.login?.succeed();
  }

  private fail(error: unknown, ofLogin = error): void {
    // Has no effect on a login that has already succeeded.
    this.login?.fail(ofLogin);
    for (const pending of [this.reads, this.writes]) pending.failAll(error as Error);
  }

  /** Keeps the process running only while somebody uses it. */
  rest(isResting: boolean): void {
    if (isResting) this.line?.unref();
    else this.line?.ref();
  }

  close(): void {
    // Set first, for a `connect` still under way. Failing before terminating tells those who wait
    // that the session was closed, not that the connection broke.
    this.isClosed = true;
    this.fail(connectionError('Record library session closed'));
    this.socket?.terminate();
    this.agent.destroy();
  }
}

/**
 * The key alone counts, whatever it holds: `{ value: null }` is an answer, and so is an `error`;
 * `{}` is not.
 */
const isWorkedOut: Accepts = (value) => ['value', 'hits', 'error'].some((key) => Object.hasOwn(value, key));
const inUse = () => connectionError('Record library record is already in use');
