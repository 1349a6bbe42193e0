import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

const project = join(import.meta.dirname, '../..');

export interface TestServer {
  url: string;
  /** The folder that holds this server's data, and nobody else's. */
  folder: string;
  process: ChildProcess;
  /** Everything it has printed so far. */
  output(): string;
  /** Ends it the way an operator does, and removes its data. */
  stop(): Promise<void>;
  /** Ends it at once, as a power cut would; the data stays for `startTestServer({ folder })`. */
  kill(): Promise<void>;
}

export const START_ENV = `--env-file=${join(import.meta.dirname, '../../scripts/start.env')}`;
/** Before a program of the project: a test that is killed leaves nothing behind. */
export const UNTIL_TEST_ENDS = [START_ENV, join(import.meta.dirname, 'untilTestEnds.mjs')];

interface Options {
  desktop?: boolean;
  /** What is started, in the folder of the build. */
  script?: string;
  folder?: string;
  env?: NodeJS.ProcessEnv;
  /** What runs it elsewhere, as the beginning of its command line. */
  runner?: string[];
}

/** Starts the built server as a process of its own, on a free port, with a data folder of its own. */
export async function startTestServer({
  desktop = false,
  script = 'server.js',
  folder = newFolder(),
  env = {},
  runner = [],
}: Options = {}): Promise<TestServer> {
  const log = join(folder, 'server.log');
  const printing = openSync(log, 'a');
  const [program, ...words] = [...runner, process.execPath, ...UNTIL_TEST_ENDS, join(folder, 'dist/app', script)];
  const child = spawn(program!, words, {
    // A file, not a pipe: a test that is busy must not hold up a server that prints.
    stdio: ['pipe', printing, printing],
    cwd: folder,
    env: {
      ...process.env,
      HOME: folder,
      HOST: '127.0.0.1',
      PORT: '0',
      TORVA_DESKTOP: String(desktop),
      TORVA_MUSIC_DISCOVERY: 'false',
      ...env,
    },
  });
  closeSync(printing);
  (child.stdin as Socket).unref();
  const start = statSync(log).size;
  const output = () => readFileSync(log).subarray(start).toString();
  const end = async (signal: NodeJS.Signals) => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    child.ref();
    const exited = once(child, 'exit');
    child.kill(signal);
    await exited;
  };
  cleanUpAtExit(child, folder);
  const url = await announcedUrl(child, output);
  child.unref();
  return {
    url,
    folder,
    process: child,
    output,
    kill: () => end('SIGKILL'),
    stop: async () => {
      await end('SIGTERM');
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** A test that failed before it could stop its server leaves neither it nor its data behind. */
function cleanUpAtExit(child: ChildProcess, folder: string): void {
  process.once('exit', () => {
    child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  });
}

/** The hosted server keeps its data beside its code, so each gets a copy of both. */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'torva-server-'));
  mkdirSync(join(folder, 'dist'));
  for (const part of ['app', 'package.json']) {
    cpSync(join(project, 'dist', part), join(folder, 'dist', part), { recursive: true, filter: isBuilt });
  }
  symlinkSync(join(project, 'node_modules'), join(folder, 'node_modules'));
  return folder;
}

/** Somebody may have started a server of this build for himself. */
const isBuilt = (path: string) => !path.includes('.sqlite');

async function announcedUrl(child: ChildProcess, output: () => string): Promise<string> {
  for (;;) {
    const port = /Server: http:\/\/localhost:(\d+)/.exec(output())?.[1];
    if (port) return `http://127.0.0.1:${port}`;
    if (child.exitCode !== null || child.signalCode !== null) {
      throw new Error(`The server ended with ${child.exitCode ?? child.signalCode}:\n${output()}`);
    }
    await setTimeout(20);
  }
}
