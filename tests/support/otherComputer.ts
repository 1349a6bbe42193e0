import { execFile, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { promisify } from 'node:util';
import { portOf } from '../../app/src/listening.ts';

interface Answer {
  status: number;
  text: string;
}

/** A computer of its own as far as the network can tell, with a cable to this one. */
export interface OtherComputer {
  /** Where it finds this one. */
  address: string;
  /** What it is answered to a `fetch`. */
  ask(url: string, init?: { method?: string; headers?: Record<string, string>; body?: string }): Promise<Answer>;
  unplug(): void;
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

export function plugInComputer(): OtherComputer | null {
  if (!canHaveComputers()) return null;
  const name = `torva${process.pid}`;
  const [address, other] = [1, 2].map((last) => `10.213.${process.pid % 250}.${last}`) as [string, string];
  ip(`netns add ${name}`);
  ip(`link add ${name} type veth peer name eth0 netns ${name}`);
  ip(`addr add ${address}/30 dev ${name}`);
  ip(`link set ${name} up`);
  ip(`-n ${name} addr add ${other}/30 dev eth0`);
  ip(`-n ${name} link set eth0 up`);
  return {
    address,
    async ask(url, init = {}) {
      const command = ['netns', 'exec', name, process.execPath, '-e', ASKING, JSON.stringify([url, init])];
      const { stdout } = await promisify(execFile)('ip', command);
      return JSON.parse(stdout) as Answer;
    },
    unplug: () => ip(`netns delete ${name}`),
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
