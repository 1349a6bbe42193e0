import { execFile, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { promisify } from 'node:util';
import { portOf } from '../../app/src/listening.ts';
import { startTestServer, type TestServer } from './startTestServer.ts';

interface Answer {
  status: number;
  text: string;
}

/** A desktop on a computer of its own, and another computer that asks it things. */
export interface OtherComputer {
  /** From here its server is reached as from its own computer. */
  desk: TestServer;
  /** Where the other computer finds it. */
  url: string;
  /** What the other one is answered to a `fetch`. */
  ask(url: string, init?: { method?: string; headers?: Record<string, string>; body?: string }): Promise<Answer>;
  unplug(): Promise<void>;
}

const ASKING = `
  const [url, init] = JSON.parse(process.argv[1]);
  fetch(url, init).then(async (answer) => {
    process.stdout.write(JSON.stringify({ status: answer.status, text: await answer.text() }));
  });`;

export const NO_COMPUTERS = 'only an administrator of Linux, and not in every container, can have other computers';

const ip = (words: string) => execFileSync('ip', words.split(' '), { stdio: 'pipe' }).toString();

/** Trying tells: `ip` may be missing, and a container may keep networks to itself. */
function canHaveComputers(): boolean {
  const name = `torva${process.pid}try`;
  const works = (words: string) => spawnSync('ip', words.split(' ')).status === 0;
  if (!works(`netns add ${name}`)) return false;
  const has = works(`link add eth0 netns ${name} type veth peer name eth1 netns ${name}`);
  const reaches = works(`netns exec ${name} true`);
  ip(`netns delete ${name}`);
  return has && reaches;
}

/** A new address on this computer itself would break off what all its browsers are loading. */
export async function plugInComputer(env: NodeJS.ProcessEnv = {}): Promise<OtherComputer | null> {
  const computers = joinComputers();
  if (!computers) return null;
  const [own, other] = computers;
  const HOST = '10.213.8.1';
  own.setAddress(HOST);
  other.setAddress('10.213.8.2');
  const server = await startTestServer({ desktop: true, env: { ...env, HOST }, runner: own.runner });
  const port = Number(new URL(server.url).port);
  return {
    desk: { ...server, url: await own.lead(port) },
    url: `http://${HOST}:${port}`,
    async ask(url, init = {}) {
      const command = [...other.runner.slice(1), process.execPath, '-e', ASKING, JSON.stringify([url, init])];
      const { stdout } = await promisify(execFile)('ip', command);
      return JSON.parse(stdout) as Answer;
    },
    async unplug() {
      await server.stop();
      for (const computer of computers) computer.unplug();
    },
  };
}

/** One of two computers with a cable between them. Nothing that they send reaches this one, or its network. */
export interface JoinedComputer {
  /** What runs a program there, as the beginning of its command line. */
  runner: string[];
  setAddress(address: string): void;
  /** How many packets have come through the cable, whatever they were. */
  received(): number;
  /** Opens an address of this computer that leads to one that is reached from there. */
  lead(port: number, address?: string): Promise<string>;
  unplug(): void;
}

const LEADING = `
  const { connect } = require('node:net');
  const [port, address] = process.argv.slice(1);
  process.on('message', (_message, caller) => {
    const called = connect(port, address);
    caller.pipe(called).pipe(caller);
    caller.on('error', () => called.destroy());
    called.on('error', () => caller.destroy());
  });`;

export function joinComputers(): [JoinedComputer, JoinedComputer] | null {
  if (!canHaveComputers()) return null;
  const names = ['a', 'b'].map((end) => `torva${process.pid}${end}`) as [string, string];
  for (const name of names) ip(`netns add ${name}`);
  ip(`link add eth0 netns ${names[0]} type veth peer name eth0 netns ${names[1]}`);
  return names.map(joinedComputer) as [JoinedComputer, JoinedComputer];
}

function joinedComputer(name: string): JoinedComputer {
  const runner = ['ip', 'netns', 'exec', name];
  const ends: (() => void)[] = [];
  // else the system itself would speak, to look for others with IPv6
  ip(`-n ${name} link set eth0 addrgenmode none`);
  for (const device of ['lo', 'eth0']) ip(`-n ${name} link set ${device} up`);
  return {
    runner,
    setAddress(address) {
      ip(`-n ${name} addr flush dev eth0`);
      ip(`-n ${name} addr add ${address}/24 dev eth0`);
    },
    received() {
      const [{ stats64 }] = JSON.parse(ip(`-n ${name} -s -j link show eth0`)) as [
        { stats64: { rx: { packets: number } } },
      ];
      return stats64.rx.packets;
    },
    async lead(port, address = '127.0.0.1') {
      const command = [...runner.slice(1), process.execPath, '-e', LEADING, String(port), address];
      const guide = spawn('ip', command, { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
      const door = createServer({ pauseOnConnect: true }, (caller) => guide.send({}, caller)).listen(0, '127.0.0.1');
      await once(door, 'listening');
      ends.push(() => {
        door.close();
        guide.kill();
      });
      return `http://127.0.0.1:${portOf(door)}`;
    },
    unplug() {
      for (const end of ends) end();
      ip(`netns delete ${name}`);
    },
  };
}
