import { execFile, execFileSync } from 'node:child_process';
import { promisify } from 'node:util';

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

/** Linux lets an administrator have one; elsewhere there is none. */
export function plugInComputer(): OtherComputer | null {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) return null;
  const name = `torva${process.pid}`;
  const [address, other] = [1, 2].map((last) => `10.213.${process.pid % 250}.${last}`) as [string, string];
  const ip = (words: string) => execFileSync('ip', words.split(' '));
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
