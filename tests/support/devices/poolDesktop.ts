/*
 * Starts the server of this project as a child process with a home folder and port of its own,
 * polls it until it answers, then registers an account, sets the pool folder and starts the media
 * server. The promise resolves with the answer to that last request.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { MediaServerAnswer } from '../../../app/shared/mediaServer.ts';
import { postJson, registerAccount } from '../accounts.ts';

const START_MS = 60_000;

/** A second desktop, without windows, that shares a folder as its pool. It ends with the process that started it. */
export async function startPoolDesktop(home: string, port: number, poolPath: string): Promise<MediaServerAnswer> {
  // Throws if the folder exists already, so each desktop needs a fresh one.
  mkdirSync(home);
  const printing = openSync(join(home, 'desktop.log'), 'a');
  const desktop = spawn(process.execPath, ['--import', 'tsx', 'app/server.ts'], {
    cwd: join(import.meta.dirname, '../../..'),
    stdio: ['ignore', printing, printing],
    env: {
      ...process.env,
      TORVA_DESKTOP: 'true',
      TORVA_MUSIC_DISCOVERY: 'false',
      HOME: home,
      APPDATA: home,
      HOST: '127.0.0.1',
      PORT: String(port),
    },
  });
  process.once('exit', () => desktop.kill());
  const url = `http://127.0.0.1:${port}`;
  // Only the pauses count towards the limit, not the time that the requests take. An exit code
  // means that the child is gone, so waiting on would be useless.
  for (let waited = 0; !(await answers(url)); waited += 100) {
    if (desktop.exitCode !== null || waited > START_MS) throw new Error(`The desktop with the pool didn't start`);
    await setTimeout(100);
  }
  const { headers } = await registerAccount(url, 'gallery@example.com');
  await postJson(`${url}/api/media-server/pool-path`, { poolPath }, headers);
  return (await postJson(`${url}/api/media-server/start`, {}, headers)).json() as Promise<MediaServerAnswer>;
}

const answers = (url: string) =>
  fetch(`${url}/api/version`).then(
    ({ ok }) => ok,
    () => false,
  );
