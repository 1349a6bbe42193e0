import { type ChildProcess, fork } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** A receiver of one of a desktop's outputs, once that runs. Its messages tell of every frame. */
export async function watchOutput(home: string, registry: string, output = 1): Promise<ChildProcess> {
  const source = await nameOf(output, home);
  const receiver = fork(join(import.meta.dirname, 'ndiReceiver.ts'), {
    env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: registry },
  });
  receiver.send([source]);
  return receiver;
}

/** The log tells its name, a moment after the desktop has said that the outputs run. */
async function nameOf(output: number, home: string): Promise<string> {
  for (;;) {
    const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
    const name = new RegExp(`"render${output}":"([^"]+)"`).exec(log)?.[1];
    if (name) return name;
    await pause(20);
  }
}
