import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { UNTIL_TEST_ENDS } from './startTestServer.ts';

const main = join(import.meta.dirname, '../../dist/app/main.js');

export interface WholeDesktop {
  process: ChildProcess;
  /** Everything it has printed so far. */
  output(): string;
  /** Waits until it has printed this. */
  says(text: RegExp): Promise<RegExpExecArray>;
  /** Ends it the way an operator does, and tells its exit code, or the signal that ended it. */
  stop(): Promise<number | string | null>;
}

/** The desktop as `npm start` runs it on a computer without a screen, with a home folder of its own. */
export function startDesktop(home: string, env: NodeJS.ProcessEnv): WholeDesktop {
  const child = spawn(process.execPath, [...UNTIL_TEST_ENDS, main], {
    env: {
      ...process.env,
      HOME: home,
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
      TORVA_ACCOUNT_HOST: '',
      TORVA_MUSIC_DISCOVERY: 'false',
      ...env,
    },
  });
  process.once('exit', () => child.kill('SIGKILL'));
  let text = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (bytes) => (text += bytes));
  /** Only then its last words are here, too. */
  let isClosed = false;
  child.once('close', () => {
    isClosed = true;
  });
  return {
    process: child,
    output: () => text,
    says: async (sought) => {
      for (;;) {
        const found = sought.exec(text);
        if (found) return found;
        assert.ok(!isClosed, `It ended without saying ${sought}:\n${text}`);
        await setTimeout(50);
      }
    },
    stop: async () => {
      if (!isClosed) {
        child.kill('SIGINT');
        await once(child, 'close');
      }
      return child.exitCode ?? child.signalCode;
    },
  };
}

/** For whoever takes no 0, or comes back at his port: the system gives these to nobody else, and browsers refuse none. */
export async function freePort(): Promise<string> {
  for (;;) {
    const port = 11_000 + Math.floor(Math.random() * 20_000);
    const probe = createServer().listen(port);
    const isFree = await once(probe, 'listening').then(
      () => true,
      () => false,
    );
    await new Promise((closed) => probe.close(closed));
    if (isFree) return String(port);
  }
}

interface Running {
  pid: number;
  command: string;
  temporary?: string | undefined;
}

/** Every process that was started for this home, whoever its parent is now; Linux tells. */
export function processesOf(home: string): Running[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap((pid) => {
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
        const environment = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0');
        const temporary = environment.find((line) => line.startsWith('TMPDIR='))?.slice(7);
        return environment.includes(`HOME=${home}`) && command ? [{ pid: Number(pid), command, temporary }] : [];
      } catch {
        return []; // it has just ended
      }
    });
}

export async function nothingIsLeft(home: string): Promise<void> {
  for (let tries = 0; processesOf(home).length > 0; tries += 1) {
    assert.ok(tries < 1200, `left behind: ${JSON.stringify(processesOf(home))}`);
    await setTimeout(100);
  }
}
