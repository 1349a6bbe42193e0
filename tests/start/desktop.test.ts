/*
 * Runs the whole desktop with its browsers and checks that no process is left, whether it is
 * killed, stopped in the middle of its work or stopped while it starts. The tests share one home
 * folder and depend on their order: the first is told a password, the second must start without
 * one. On systems other than Linux they are skipped.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { portOf } from '../../app/src/listening.ts';
import { freePort, nothingIsLeft, processesOf, startDesktop } from '../support/wholeDesktop.ts';

// The whole desktop, ended in every way there is.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
/**
 * Keeps its port until the last test is over, which is why the later tests ask for a free one.
 */
const busy = createServer();
after(() => {
  busy.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Picks a browser's main process: its helpers carry "--type=", and a shell that launches it has
 * the same arguments behind "sh ".
 */
const isBrowser = ({ command }: { command: string }) =>
  command.includes('--user-data-dir') && !/--type=|^sh /.test(command);

/** Waits until there is one for the windows and one for the outputs. What a browser starts looks like it for a moment. */
async function bothBrowsers(before: number[] = []) {
  // Goes on until there are exactly two, with no time limit of its own. Processes named in before
  // don't count, so after a kill this waits for their replacements.
  for (;;) {
    const found = processesOf(home).filter((each) => isBrowser(each) && !before.includes(each.pid));
    if (found.length === 2) return found;
    await pause(100);
  }
}

const linux = { skip: process.platform !== 'linux' };

test('a fresh machine gets to a controller, and a shell that was killed leaves nothing behind', linux, async () => {
  await once(busy.listen(0), 'listening');
  const PORT = String(portOf(busy));
  const desktop = startDesktop(home, { PORT });
  await desktop.says(/Password {2}\S{12}/);
  // The port the desktop moved to has to be the one in the controller's address.
  const [, port] = await desktop.says(new RegExp(`Port ${PORT} was busy. Switched local server to (\\d+)`));
  const [, controller] = await desktop.says(/The controller is at (\S+)/);
  assert.equal(new URL(controller!).port, port);
  assert.equal((await fetch(controller!)).status, 200);
  await desktop.says(/Native output streams started/);

  const second = startDesktop(home, { PORT });
  // Unlike "exit", "close" comes after the output has ended, so the text checked next is complete.
  assert.deepEqual(await once(second.process, 'close'), [0, null]);
  assert.match(second.output(), /is running already/);
  await desktop.says(/\] show/);

  const killed = (await bothBrowsers()).map(({ pid }) => pid);
  for (const pid of killed) process.kill(pid, 'SIGKILL');
  // The new browsers' temporary folders must exist now, or finding them gone after the shell is
  // killed would prove nothing.
  const folders = (await bothBrowsers(killed)).map(({ temporary }) => temporary!);
  assert.ok(folders.every(existsSync));
  desktop.process.kill('SIGKILL');
  await nothingIsLeft(home);
  assert.deepEqual(folders.filter(existsSync), []);
});

test(
  'the next one starts signed in once its database is free, and an interrupt ends all of it in order',
  linux,
  async () => {
    const other = new Database(join(home, '.torva/database.sqlite'));
    // Holds a lock on the database that the desktop runs into while starting. Closing the
    // connection gives up the open transaction and lets the start go on.
    other.exec('BEGIN EXCLUSIVE');
    const next = startDesktop(home, { PORT: await freePort() });
    await next.says(/Another program holds the database/);
    other.close();
    await next.says(/Native output streams started/);
    assert.equal(await next.stop(), 0);
    assert.doesNotMatch(next.output(), /Password|busy/);
    assert.match(next.output(), /before-quit[\s\S]*Native service stopped[\s\S]*will-quit[\s\S]*quit exitCode=0/);
    await nothingIsLeft(home);
    const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
    // The log is kept from start to start. Only what follows the latest bootstrap counts, as the
    // browsers killed in the first test may have left errors before it.
    assert.doesNotMatch(log.slice(log.lastIndexOf('Main process bootstrap')), /\[ERROR\]/);
    assert.ok(existsSync(join(home, '.torva/browser')));
  },
);

test('a desktop that is stopped while it starts leaves nothing behind', linux, async () => {
  const early = startDesktop(home, { PORT: await freePort() });
  await early.says(/Platform ready/);
  await early.stop();
  await nothingIsLeft(home);
});
