import { createSocket, type RemoteInfo } from 'node:dgram';
import { EventEmitter, once } from 'node:events';

/** An ATEM is always found at this port, so each on this computer needs an address of its own. */
const PORT = 9910;
const VERSION = 0x0002001e;
const ACK_REQUEST = 0x08;
const NEW_SESSION = 0x10;
const ACK_REPLY = 0x80;
const HEARTBEAT_MS = 500;
/** What nobody has acknowledged by then is sent again. */
const AGAIN_MS = 100;

const SUPER_SOURCE = 6000;
const BOXES = 4;
/** Number, long name, short name, port type, and whether it may stand in a SuperSource (box 8, art 4). */
const INPUTS: [number, string, string, number, number][] = [
  [0, 'Black', 'BLK', 1, 12],
  [1, 'Studio wide', 'WIDE', 0, 12],
  [2, 'Presenter', 'PRES', 0, 12],
  [3, 'Guest', 'GST', 0, 12],
  [4, 'Harbour crane', 'CRAN', 0, 12],
  [1000, 'Colour bars', 'BARS', 2, 12],
  [3010, 'Media player 1', 'MP1', 4, 12],
  [SUPER_SOURCE, 'SuperSource', 'SSRC', 6, 0],
  [10010, 'Program', 'PGM', 128, 0],
];

/** Where the properties of a box and of the art stand in their commands, in the order of the command's flags. */
const BOX_FIELDS = [4, 6, 8, 10, 12, 14, 16, 18, 20, 22];
const BOX_BYTES = new Set([4, 14]);

interface Session {
  id: number;
  /** Of the packets that we send, and of the last command that we took. */
  sent: number;
  taken: number;
  /** Packets that the other side hasn't acknowledged, by their number. */
  open: Map<number, Buffer>;
  remote: RemoteInfo;
}

export interface AtemStandIn {
  address: string;
  /** Every command in the order it came, such as "preview 2" or "box 0 size=500". */
  received: string[];
  /** Tells of each as "command". */
  events: EventEmitter<{ command: [string] }>;
  /** What is on the first M/E. */
  program: number;
  preview: number;
  /** Answers nothing and forgets who was there, as a switcher whose power went. */
  isOff: boolean;
  /** Somebody cuts to program at the switcher itself. */
  cut(input: number): void;
  close(): void;
}

/** An ATEM with one M/E and a SuperSource of four boxes, as the control protocol shows it. */
export async function startAtem(address = addressOfOwn()): Promise<AtemStandIn> {
  const socket = createSocket('udp4');
  const sessions = new Map<string, Session>();
  const boxes = Array.from({ length: BOXES }, (_, index) => Buffer.from([0, index, ...Array(22).fill(0)]));
  const device: AtemStandIn = {
    address,
    received: [],
    events: new EventEmitter(),
    program: 1,
    preview: 2,
    isOff: false,
    cut: (input) => {
      device.program = input;
      tell(command('PrgI', onMixEffect(input)));
    },
    close: () => {
      clearInterval(heart);
      clearInterval(repeat);
      socket.close();
    },
  };

  const state = () => [
    command('_ver', u32(VERSION)),
    command('_pin', text('ATEM Stand-in', 44)),
    command('_top', Buffer.from([1, INPUTS.length, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, ...Array(16).fill(0)])),
    command('_MeC', Buffer.from([0, 0, 0, 0])),
    command('_SSC', Buffer.from([0, 0, BOXES, 0])),
    ...INPUTS.map(inputCommand),
    command('PrgI', onMixEffect(device.program)),
    command('PrvI', onMixEffect(device.preview)),
    ...boxes.map((box) => command('SSBP', box)),
    command('InCm', Buffer.alloc(4)),
  ];

  function send(session: Session, flags: number, payload = Buffer.alloc(0) as Buffer, acknowledged = 0): void {
    const header = Buffer.alloc(12);
    header.writeUInt16BE((flags << 8) | (payload.length + 12), 0);
    header.writeUInt16BE(session.id, 2);
    header.writeUInt16BE(acknowledged, 4);
    const packet = Buffer.concat([header, payload]);
    if (flags === ACK_REQUEST) {
      session.sent += 1;
      packet.writeUInt16BE(session.sent & 0x7fff, 10);
      session.open.set(session.sent & 0x7fff, packet);
    }
    post(session, packet);
  }
  const post = ({ remote }: Session, packet: Buffer) => socket.send(packet, remote.port, remote.address);

  const tell = (changed: Buffer) => {
    for (const session of sessions.values()) send(session, ACK_REQUEST, changed);
  };

  /** What a command changes, told in words and to every client. */
  const takes: Record<string, (payload: Buffer) => string> = {
    CPgI: (payload) => {
      device.cut(payload.readUInt16BE(2));
      return `program ${device.program}`;
    },
    CPvI: (payload) => {
      device.preview = payload.readUInt16BE(2);
      tell(command('PrvI', onMixEffect(device.preview)));
      return `preview ${device.preview}`;
    },
    CSBP: (payload) => {
      const box = boxes[payload[3]!]!;
      const flags = payload.readUInt16BE(0);
      for (const [bit, at] of BOX_FIELDS.entries()) {
        if (flags & (1 << bit)) payload.copy(box, at - 2, at, BOX_BYTES.has(at) ? at + 1 : at + 2);
      }
      tell(command('SSBP', box));
      return `box ${payload[3]} ${box[2] ? boxInWords(box) : 'off'}`;
    },
    CSSc: (payload) => {
      tell(command('SSrc', Buffer.from([0, ...payload.subarray(1)])));
      return `art ${payload.readUInt16BE(2)}`;
    },
    CSBd: (payload) => {
      tell(command('SSBd', payload.subarray(2)));
      return `border ${payload[3] ? 'on' : 'off'}`;
    },
  };

  function take(session: Session, packet: Buffer): void {
    const number = packet.readUInt16BE(10);
    if (number > session.taken + 1) return; // the one before was lost, and comes again together with this one
    send(session, ACK_REPLY, undefined, number);
    if (number <= session.taken) return; // sent once more, because our answer came late
    session.taken = number;
    for (let at = 12; at + 8 <= packet.length; at += Math.max(8, packet.readUInt16BE(at))) {
      const name = packet.toString('ascii', at + 4, at + 8);
      const told = takes[name]?.(packet.subarray(at + 8, at + packet.readUInt16BE(at))) ?? name;
      device.received.push(told);
      device.events.emit('command', told);
    }
  }

  /** Whoever acknowledges a packet has all before it, too. */
  function settle({ open }: Session, acknowledged: number): void {
    if (!open.has(acknowledged)) return;
    for (const number of open.keys()) {
      open.delete(number);
      if (number === acknowledged) return;
    }
  }

  socket.on('message', (packet, remote) => {
    const who = `${remote.address}:${remote.port}`;
    if (device.isOff) return void sessions.clear();
    const flags = packet[0]! & 0xf8;
    if (flags & NEW_SESSION) {
      const session: Session = { id: packet.readUInt16BE(2), sent: 0, taken: 0, open: new Map(), remote };
      sessions.set(who, session);
      send(session, NEW_SESSION, Buffer.from([2, 0, 0, 0, 0, 0, 0, 0]));
      for (const part of state()) send(session, ACK_REQUEST, part);
      return;
    }
    const session = sessions.get(who);
    if (!session) return;
    if (flags & ACK_REPLY) settle(session, packet.readUInt16BE(4));
    if (flags & ACK_REQUEST) take(session, packet);
  });
  const heart = setInterval(() => !device.isOff && tell(Buffer.alloc(0)), HEARTBEAT_MS);
  const repeat = setInterval(() => {
    if (device.isOff) return;
    for (const session of sessions.values()) for (const packet of session.open.values()) post(session, packet);
  }, AGAIN_MS);
  socket.bind(PORT, address);
  await once(socket, 'listening');
  return device;
}

function addressOfOwn(): string {
  const { pid, platform } = process;
  return platform === 'linux' ? `127.${(pid >> 16) & 0xff}.${(pid >> 8) & 0xff}.${pid & 0xff}` : '127.0.0.1';
}

function command(name: string, payload: Buffer): Buffer {
  const header = Buffer.alloc(8);
  header.writeUInt16BE(payload.length + 8, 0);
  header.write(name, 4, 'ascii');
  return Buffer.concat([header, payload]);
}

function inputCommand([id, name, shortName, portType, availability]: (typeof INPUTS)[number]): Buffer {
  const payload = Buffer.alloc(36);
  payload.writeUInt16BE(id, 0);
  payload.write(name, 2, 20);
  payload.write(shortName, 22, 4);
  payload.writeUInt8(portType, 32);
  payload.writeUInt8(availability, 34);
  return command('InPr', payload);
}

function boxInWords(box: Buffer): string {
  const [source, size] = [box.readUInt16BE(4), box.readUInt16BE(10)];
  const crop = [14, 16, 18, 20].map((at) => box.readUInt16BE(at));
  return `source=${source} x=${box.readInt16BE(6)} y=${box.readInt16BE(8)} size=${size} crop=${crop}`;
}

const onMixEffect = (source: number) => Buffer.from([0, 0, source >> 8, source & 0xff, 0, 0, 0, 0]);
const text = (value: string, length: number) => Buffer.concat([Buffer.from(value), Buffer.alloc(length)], length);
const u32 = (value: number) => Buffer.from([value >> 24, (value >> 16) & 0xff, (value >> 8) & 0xff, value & 0xff]);
