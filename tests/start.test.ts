/*
 * Starts the built desktop as a process of its own, again and again on one home folder and one
 * port, and checks what it prints, how it ends and which processes outlive it. The order of the
 * tests counts: the first finds an empty folder and is told a password, the second relies on the
 * account made then. Processes are looked up in /proc, so this needs Linux.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';

const entry = join(import.meta.dirname, '../dist/app/main.js');
const home = mkdtempSync(join(tmpdir(), 'torva-start-'));
const started: ChildProcess[] = [];
after(() => {
  for (const shell of started) shell.kill('SIGKILL');
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Free a moment ago: the desktop takes no 0 for a port. */
const probe = createServer().listen(0, '127.0.0.1');
// The system picked the port. The probe has to be closed again before the first start, or the
// desktop would find the port taken.
await once(probe, 'listening');
const PORT = String((probe.address() as AddressInfo).port);
await new Promise((closed) => probe.close(closed));

/** The desktop on a computer without a screen. */
function startDesktop() {
  // Both variables are dropped, so the child finds no screen even when the tests run on a computer
  // that has one.
  const { DISPLAY: _display, WAYLAND_DISPLAY: _wayland, ...env } = process.env;
  const shell = spawn(process.execPath, [entry], {
    env: { ...env, HOME: home, PORT, TORVA_ACCOUNT_HOST: '' },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  started.push(shell);
  let printed = '';
  const waiting = new Set<() => void>();
  for (const output of [shell.stdout, shell.stderr]) {
    output.on('data', (chunk) => {
      printed += chunk;
      for (const look of waiting) look();
    });
  }
  const says = (text: RegExp) =>
    new Promise<string>((resolve, reject) => {
      // Searches everything printed so far, so a text counts that came before the question or was
      // split over two chunks. Resolves with the first group if there is one, otherwise with the
      // whole match.
      const look = () => {
        const found = text.exec(printed);
        if (!found) return;
        waiting.delete(look);
        resolve(found[1] ?? found[0]);
      };
      waiting.add(look);
      // Ends the wait with the output in hand instead of letting it hang. Once the text was found,
      // this rejection has no effect.
      shell.once('exit', () => reject(new Error(`It ended without saying ${text}:\n${printed}`)));
      look();
    });
  return { shell, says, printed: () => printed };
}

/** Processes that carry this test's home folder in their environment; Linux tells. */
function processesLeft(): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
    .filter((pid) => {
      try {
        return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`HOME=${home}`);
      } catch {
        // A process can end between the listing and the reading, or belong to another user;
        // neither counts as left.
        return false;
      }
    })
    .map(Number);
}

async function nothingIsLeft(): Promise<void> {
  // Processes may take a moment to go: 100 tries with 100 ms between them give them about ten
  // seconds.
  for (let tries = 0; processesLeft().length > 0; tries += 1) {
    assert.ok(tries < 100, `still there: ${processesLeft()}`);
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

test('a fresh machine gets from one command to a controller, and an interrupt ends all of it in order', async () => {
  const { shell, says, printed } = startDesktop();
  await says(/Password {2}\S{12}/);
  const controller = await says(/The controller is at (\S+)/);
  assert.equal((await fetch(controller)).status, 200);
  await says(/Native output streams started/);

  const second = startDesktop();
  const [exitCode] = await once(second.shell, 'exit');
  assert.deepEqual([exitCode, /is running already/.test(second.printed())], [0, true]);

  shell.kill('SIGINT');
  // Code 0 and no signal: the shell caught the interrupt and ended by itself.
  assert.deepEqual(await once(shell, 'exit'), [0, null]);
  assert.match(printed(), /before-quit[\s\S]*Native service stopped[\s\S]*will-quit[\s\S]*quit exitCode=0/);
  await nothingIsLeft();
});

test('a shell that was killed leaves nothing behind, and the next one starts signed in', async () => {
  const first = startDesktop();
  await first.says(/Native output streams started/);
  // This signal can't be caught, so the shell gets no chance to end what it started.
  first.shell.kill('SIGKILL');
  await nothingIsLeft();

  const next = startDesktop();
  await next.says(/Native output streams started/);
  // No new password means that the account was found again, and no "busy" that the killed shell's
  // port is free.
  assert.doesNotMatch(next.printed(), /Password|busy/);
  next.shell.kill('SIGINT');
  await once(next.shell, 'exit');
  await nothingIsLeft();
});

test('a desktop that is stopped while it starts leaves nothing behind', async () => {
  const { shell, says } = startDesktop();
  await says(/Platform ready/);
  shell.kill('SIGINT');
  await once(shell, 'exit');
  await nothingIsLeft();
});
