/*
 * Starts the system from its sources: if a running one takes the call it ends there, otherwise it
 * installs, builds and loads the built main module into this same process. `installPrograms` asks
 * the compiled code what is missing, so it has to come after the build.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { endWith, npmProcess } from './npmProcess.mjs';
import { installPackages, installPrograms, run } from './setUp.mjs';

const npm = npmProcess('start');
if (runsAlready()) {
  console.log('Torva Graphics is running already; its window comes to the front.');
  process.exit(0);
}
installPackages();
run(process.execPath, ['scripts/build.mjs']);
installPrograms();
endWith(npm);
await import('../dist/app/main.js');

/** Asked before anything is built: a build beside a show would take the processors that its pictures need. */
function runsAlready() {
  if (!existsSync('dist/app/main.js')) return false;
  const question = `
    await import('./dist/app/src/desktop/environment.js');
    const { config } = await import('./dist/app/src/config/index.js');
    const { callForward } = await import('./dist/app/src/platform/singleInstance.js');
    process.exit((await callForward(config.paths.data, process.argv)) ? 10 : 0);`;
  // 10 can't be mistaken for the 1 with which Node ends when the question itself throws.
  return spawnSync(process.execPath, ['--input-type=module', '-e', question], { stdio: 'ignore' }).status === 10;
}
