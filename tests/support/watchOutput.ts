import { type ChildProcess, fork } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** A receiver of a desktop's first output, once that runs. Its messages tell of every frame. */
export async function watchOutput(home: string, registry: string): Promise<ChildProcess> {
  const source = await firstOutput(home);
  const receiver = fork(join(import.meta.dirname, 'ndiReceiver.ts'), {
    env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: registry },
  });
  receiver.send([source]);
  return receiver;
}

/** The log tells its name, a moment after the desktop has said that the outputs run. */
async function firstOutput(home: string): Promise<string> {
  for (;;) {
    const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
    const name = /"render1":"([^"]+)"/.exec(log)?.[1];
    if (name) return name;
    await pause(20);
  }
}
