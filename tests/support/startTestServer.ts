import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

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

interface Options {
  desktop?: boolean;
  folder?: string;
  env?: NodeJS.ProcessEnv;
}

/** Starts the built server as a process of its own, on a free port, with a data folder of its own. */
export async function startTestServer({
  desktop = false,
  folder = newFolder(),
  env = {},
}: Options = {}): Promise<TestServer> {
  const child = spawn(process.execPath, [join(folder, 'dist/app/server.js')], {
    stdio: ['ignore', 'pipe', 'pipe'],
    cwd: folder,
    env: { ...process.env, HOME: folder, HOST: '127.0.0.1', PORT: '0', TORVA_DESKTOP: String(desktop), ...env },
  });
  let printed = '';
  const read = (chunk: Buffer) => {
    printed += chunk;
  };
  child.stdout.on('data', read);
  child.stderr.on('data', read);
  const end = async (signal: NodeJS.Signals) => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    child.ref();
    const exited = once(child, 'exit');
    child.kill(signal);
    await exited;
  };
  const url = await announcedUrl(child, () => printed);
  letTestEnd(child);
  return {
    url,
    folder,
    process: child,
    output: () => printed,
    kill: () => end('SIGKILL'),
    stop: async () => {
      await end('SIGTERM');
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** A test that failed before it could stop its server must not wait for it, nor leave it behind. */
function letTestEnd(child: ChildProcess): void {
  child.unref();
  for (const stream of [child.stdout, child.stderr]) (stream as Socket).unref();
  process.once('exit', () => child.kill('SIGKILL'));
}

/** The hosted server keeps its data beside its code, so each gets a copy of both. */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'torva-server-'));
  mkdirSync(join(folder, 'dist'));
  for (const part of ['app', 'package.json']) {
    cpSync(join(project, 'dist', part), join(folder, 'dist', part), { recursive: true });
  }
  symlinkSync(join(project, 'node_modules'), join(folder, 'node_modules'));
  return folder;
}

function announcedUrl(child: ChildProcess, printed: () => string): Promise<string> {
  return new Promise((resolve, reject) => {
    child.stdout?.on('data', () => {
      const port = /Server: http:\/\/localhost:(\d+)/.exec(printed())?.[1];
      if (port) resolve(`http://127.0.0.1:${port}`);
    });
    child.once('exit', (code) => reject(new Error(`The server ended with ${code}:\n${printed()}`)));
  });
}
