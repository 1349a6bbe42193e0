/*
 * Imitates a media library within the test process: clients log in and subscribe to records over a
 * WebSocket, and fetch or upload files over HTTPS with the token from that login. Both addresses
 * lead to the same request listener, socket server and records, so what is written through one
 * shows through the other. A stored change raises an event in `LibraryRecords`, which sends the
 * record to its subscribers. Tests steer it through the returned object, whose fields are read
 * anew at each request.
 */
import { createHash, randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { appendFileSync, createReadStream, createWriteStream, mkdtempSync, rmSync, statSync } from 'node:fs';
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { parseByteRange } from '../../../app/src/services/media/byteRange.ts';
import { type LibraryAddress, openGate } from './recordLibraryGate.ts';
import { LibraryRecords } from './recordLibraryRecords.ts';

/**
 * Stands between the parts of a message in both directions, so no part may contain it.
 */
const SEPARATOR = '\x1f';
const TYPES: Record<string, string> = { '.jpg': 'image/jpeg', '.mp4': 'video/mp4', '.wav': 'audio/wav' };

export interface RecordLibraryStandIn {
  addresses: [LibraryAddress, LibraryAddress];
  username: string;
  password: string;
  /** What it gave to those who logged in. */
  tokens: Set<string>;
  records: LibraryRecords;
  /** Every login, request, change of a record and render in the order they came, such as "GET /webdav/0/0/0/0001.mp4". */
  received: string[];
  /** Tells of each as "request". */
  events: EventEmitter<{ request: [string] }>;
  /** Answers in place of the library to addresses that hold this text, until the listener is deleted again. */
  instead: Map<string, RequestListener>;
  /** Records whose names hold one of these texts are never answered. */
  unanswered: Set<string>;
  /** Ends every WebSocket, as a restart of the library does. */
  dropSockets(): void;
  close(): void;
}

/** A media server of another vendor: records over a WebSocket, files over WebDAV, and two addresses to reach it. */
export async function startRecordLibrary(
  hosts: [string, string] = ['127.0.0.2', '127.0.0.3'],
  ports: [number, number] = [0, 0],
): Promise<RecordLibraryStandIn> {
  // Uploads land here under their ids. The folder lasts until the process exits, not just until
  // `close`.
  const staging = mkdtempSync(join(tmpdir(), 'torva-record-library-'));
  process.once('exit', () => rmSync(staging, { recursive: true, force: true }));
  const records = new LibraryRecords();
  const tokens = new Set<string>();
  // The sockets that listen to a record, by its full name. One socket can be in many of these
  // sets.
  const subscribers = new Map<string, Set<WebSocket>>();
  const library: Omit<RecordLibraryStandIn, 'addresses'> = {
    username: 'torva',
    password: 'harbour:7',
    tokens,
    records,
    received: [],
    events: new EventEmitter(),
    instead: new Map(),
    unanswered: new Set(),
    // `terminate` cuts the connection without a closing handshake. Tokens and records stay, so a
    // client can come back with what it has.
    dropSockets: () => {
      for (const socket of sockets.clients) socket.terminate();
    },
    close: () => {
      library.dropSockets();
      for (const { close } of gates) close();
    },
  };

  const tell = (told: string) => {
    library.received.push(told);
    library.events.emit('request', told);
  };
  const send = (socket: WebSocket, ...parts: string[]) => socket.send(parts.join(SEPARATOR));

  // Sends the current state of a record, whether it was asked for or has changed. The check for
  // unanswered names follows the reading, so a render or search is still carried out and only its
  // answer is held back.
  async function show(socket: WebSocket, name: string): Promise<void> {
    const { version, value } = await records.read(name);
    if ([...library.unanswered].some((part) => name.includes(part))) return;
    const told = ['R', 'U', name, version, JSON.stringify(value)].join(SEPARATOR);
    // results of searches come with a header before them
    if (name.endsWith(':search?')) socket.send(Buffer.concat([Buffer.from([0x83, 1, 2]), Buffer.from(told)]));
    else socket.send(told);
  }
  // Whoever wrote the record gets it too if subscribed, and that is how an accepted write shows up
  // on its own socket.
  records.events.on('change', (name) => {
    for (const socket of subscribers.get(name) ?? []) void show(socket, name);
  });

  /** What a client asks for, by topic and action. */
  const takes: Record<string, (socket: WebSocket, ...parts: string[]) => unknown> = {
    // Keys join the first two parts of a message: topic "C" and action "CHR" make "CCHR". Messages
    // without an entry here are ignored.
    CCHR: (socket) => send(socket, 'C', 'A'),
    CPO: () => {},
    AREQ: (socket, login) => {
      const { username, password } = JSON.parse(login!);
      if (username !== library.username || password !== library.password) {
        tell('refused login');
        return send(socket, 'A', 'E', 'wrong user name or password');
      }
      tell('login');
      // The "=" at the end has to survive the cookie, where a client may have encoded it. That is
      // why `answer` decodes the token before it looks it up.
      const token = `${randomBytes(12).toString('hex')}=`;
      tokens.add(token);
      send(socket, 'A', 'A', `O${JSON.stringify({ id: records.userId, token })}`);
      send(socket, 'C', 'PI');
    },
    RS: (socket, name) => {
      // 15 is the length of ":render.result?", so what remains is the JSON that describes the
      // render.
      if (name!.endsWith(':render.result?')) tell(`render ${JSON.parse(name!.slice(0, -15)).title}`);
      subscribers.set(name!, (subscribers.get(name!) ?? new Set()).add(socket));
      return show(socket, name!);
    },
    RUS: (socket, name) => {
      subscribers.get(name!)?.delete(socket);
      if (subscribers.get(name!)?.size === 0) subscribers.delete(name!);
    },
    // `basedOn` is the version that the client last saw. If the record has moved on since, nothing
    // is stored and the client is sent the current record instead.
    RU: (socket, name, version, value, basedOn) => {
      const isTaken = records.write(name!, { version: version!, value: JSON.parse(value!) }, basedOn!);
      tell(`${isTaken ? 'write' : 'refused write'} ${name} ${value}`);
      if (!isTaken) return show(socket, name!);
    },
  };

  /** How many more requests a new file refuses. */
  const locked = new Map<string, number>();

  // Has no port of its own: the gates hand over the connections that ask for an upgrade.
  const sockets = new WebSocketServer({ noServer: true, path: '/deepstream' });
  sockets.on('connection', (socket) => {
    socket.on('message', (message) => {
      const [topic, action, ...parts] = String(message).split(SEPARATOR);
      takes[`${topic}${action}`]?.(socket, ...parts);
    });
    socket.on('close', () => {
      for (const listening of subscribers.values()) listening.delete(socket);
    });
    socket.on('error', () => {});
    send(socket, 'C', 'CH');
  });

  // The order matters: replacements come first and need no token, "/" tells the version to
  // anybody, and everything after that requires a token from a login.
  const answer: RequestListener = (request, response) => {
    const { method, url = '', headers } = request;
    tell(`${method} ${url}${headers.range ? ` ${headers.range}` : ''}`);
    const [, replaced] = [...library.instead].find(([part]) => url.includes(part)) ?? [];
    if (replaced) return replaced(request, response);
    if (url === '/') return void response.writeHead(200, { 'hub-version': '9.4.1' }).end();
    const [, token = ''] = /(?:^|;\s*)token=([^;]+)/.exec(headers.cookie ?? '') ?? [];
    if (!tokens.has(decodeURIComponent(token))) return void response.writeHead(401).end();
    const id = decodeURIComponent(url.split('/').at(-1)!);
    const refusals = locked.get(id) ?? 0;
    // After an upload the count is 1, so the first request for the file gets 403 and lowers it to
    // 0, and the next one passes. Further requests take it below 0, which refuses nothing.
    locked.set(id, refusals - 1);
    if (refusals > 0) return void response.writeHead(403).end();
    if (url.startsWith('/webdav/')) return sendFile(request, response, records.files.get(id));
    if (method === 'POST' || method === 'PATCH') return void takeUpload(request, response, id);
    const rendered = records.rendered.get(id);
    if (!rendered) return void response.writeHead(404).end();
    response.writeHead(200, { 'Content-Type': TYPES[extname(id)] ?? 'application/octet-stream' }).end(rendered);
  };

  // An upload takes three requests for the same id: POST creates an empty file, PATCH without a
  // checksum fills it, and PATCH with a checksum compares size and MD5. Only the last one makes
  // the file available. A body that breaks off leaves a short file, which that comparison answers
  // with 460.
  async function takeUpload(request: IncomingMessage, response: ServerResponse, id: string): Promise<void> {
    const path = join(staging, id);
    const { 'upload-length': length, 'upload-checksum': checksum, 'upload-metadata': about } = request.headers;
    if (request.method === 'POST') {
      tell(`announced ${inWords(String(about))}`);
      appendFileSync(path, '');
    } else if (!checksum) await pipeline(request, createWriteStream(path)).catch(() => {});
    else {
      const hash = createHash('md5');
      await pipeline(createReadStream(path), hash);
      const isWhole = statSync(path).size === Number(length) && checksum === `md5 ${hash.digest('base64')}`;
      if (!isWhole) return void response.writeHead(460).end();
      records.files.set(id, path);
      locked.set(id, 1);
    }
    response.writeHead(204).end();
  }

  const gates = await Promise.all(hosts.map((host, index) => openGate(host, ports[index]!, answer, sockets)));
  const [first, second] = gates.map(({ address }) => address);
  // Fills in the addresses on the same object that the closures use. With a copy, a changed
  // password or name would have no effect.
  return Object.assign(library, { addresses: [first!, second!] as [LibraryAddress, LibraryAddress] });
}

/** What an uploader tells of a file: pairs of a name and a packed value. */
const inWords = (about: string) =>
  about.replace(/ ([^,]*)/g, (_, packed: string) => ` ${Buffer.from(packed, 'base64')}`);

/** Whole or in part, with a strong tag that copies and resumed reads rely on. */
function sendFile(request: IncomingMessage, response: ServerResponse, path: string | undefined): void {
  const found = path && statSync(path, { throwIfNoEntry: false });
  if (!found) return void response.writeHead(404).end();
  const { size, mtimeMs } = found;
  const range = parseByteRange(request.headers.range, size);
  if (range === null) return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
  // Both ends are inclusive, as in the header and in `createReadStream`: bytes 0 to 99 make a
  // length of 100.
  const { start, end } = range ?? { start: 0, end: size - 1 };
  response.writeHead(range ? 206 : 200, {
    'Accept-Ranges': 'bytes',
    'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
    'Content-Length': end - start + 1,
    ETag: `"${size.toString(16)}-${mtimeMs.toString(16)}"`,
    'Last-Modified': new Date(mtimeMs).toUTCString(),
    ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
  });
  if (request.method === 'HEAD') return void response.end();
  void pipeline(createReadStream(path, { start, end }), response).catch(() => {});
}
