/*
 * Runs the built desktop as a child process with a temporary home folder and checks how it starts,
 * recovers and ends. Each start waits until the collected output matches a pattern, and the
 * process list is read from /proc, where a process is recognised by the HOME it inherited. The one
 * test goes through a single story, so its steps depend on each other: the port taken first
 * decides where the desktop listens, and the last start reuses the port that the killed desktop
 * gave up.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { portOf } from '../app/src/listening.ts';

// The whole desktop as `npm start` runs it on a computer without a screen, ended in every way there is.
const main = join(import.meta.dirname, '../dist/app/main.js');
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const busy = createServer();
after(() => {
  busy.close();
  rmSync(home, { recursive: true, force: true });
});

interface Desktop {
  process: ChildProcess;
  output(): string;
}

async function start(port: number, until: RegExp): Promise<Desktop> {
  const child = spawn(process.execPath, [main], {
    env: { ...process.env, HOME: home, PORT: String(port), DISPLAY: '', WAYLAND_DISPLAY: '', TORVA_ACCOUNT_HOST: '' },
  });
  process.once('exit', () => child.kill('SIGKILL'));
  let text = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (bytes) => (text += bytes));
  while (!until.test(text)) {
    // A child that exits sets exitCode and one that is killed sets signalCode, so null means it
    // still runs. Without this check a failed start would be polled until the test times out.
    assert.equal(child.exitCode ?? child.signalCode, null, text);
    await pause(50);
  }
  return { process: child, output: () => text };
}

/** Every process that was started for this home, whoever its parent is now. */
function processes(): { pid: number; command: string; temporary?: string }[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
        const environment = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0');
        const temporary = environment.find((line) => line.startsWith('TMPDIR='))?.slice(7);
        // An ended process that its parent has not collected yet has an empty command line and
        // does not count as left behind.
        return environment.includes(`HOME=${home}`) && command ? [{ pid: Number(pid), command, temporary }] : [];
      } catch {
        return []; // it has just ended
      }
    });
}

async function allGone(): Promise<void> {
  // A hundred tries with pauses of 100 ms give the processes about ten seconds to end.
  for (let tries = 0; processes().length > 0; tries++) {
    assert.ok(tries < 100, `left behind: ${JSON.stringify(processes())}`);
    await pause(100);
  }
}

/**
 * Helper processes of a browser carry --type= and a shell that launches one begins with sh, so one
 * match stands for one browser.
 */
const isBrowser = ({ command }: { command: string }) =>
  command.includes('--user-data-dir') && !/--type=|^sh /.test(command);

test('the desktop runs once, survives its browsers, and leaves no process behind', {
  timeout: 170_000,
  skip: process.platform !== 'linux',
}, async () => {
  // Port 0 lets the system choose a free port. The listener stays open, which forces the desktop
  // on to the next one.
  await once(busy.listen(0), 'listening');
  const first = portOf(busy);
  const desktop = await start(first, /Native output streams started/);
  assert.match(desktop.output(), new RegExp(`Port ${first} was busy. Switched local server to ${first + 1}`));
  const controller = await fetch(`http://127.0.0.1:${first + 1}/controller`);
  assert.equal(controller.status, 200);

  const second = spawn(process.execPath, [main], { env: { ...process.env, HOME: home } });
  assert.deepEqual(await once(second, 'exit'), [0, null]);
  while (!desktop.output().includes('] show')) await pause(50);

  const browsers = processes().filter(isBrowser);
  assert.equal(browsers.length, 2);
  for (const { pid } of browsers) process.kill(pid, 'SIGKILL');
  // The killed pids are left out, so only two newly started browsers end the wait.
  while (
    processes().filter((running) => isBrowser(running) && !browsers.some(({ pid }) => pid === running.pid)).length < 2
  )
    await pause(100);

  // The folders must be read while the browsers live, because their environment disappears from
  // /proc with them.
  const folders = processes()
    .filter(isBrowser)
    .map(({ temporary }) => temporary!);
  assert.ok(folders.every(existsSync));
  // SIGKILL cannot be handled, so the desktop gets no chance to clean up by itself.
  desktop.process.kill('SIGKILL');
  await allGone();
  assert.deepEqual(folders.filter(existsSync), []);

  const next = await start(first + 1, /Native output streams started/);
  next.process.kill('SIGINT');
  assert.deepEqual(await once(next.process, 'exit'), [0, null]);
  await allGone();
  const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
  assert.doesNotMatch(log.slice(log.lastIndexOf('Main process bootstrap')), /\[ERROR\]/);
  assert.ok(existsSync(join(home, '.torva/browser')));
});
