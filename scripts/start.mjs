import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { installPackages, installPrograms, run } from './setUp.mjs';

const npm = process.env.npm_lifecycle_event === 'start' && npmProcess();
if (runsAlready()) {
  console.log('Torva Graphics is running already; its window comes to the front.');
  process.exit(0);
}
installPackages();
run(process.execPath, ['scripts/build.mjs']);
installPrograms();
if (npm) endWith(npm);
await import('../dist/app/main.js');

/** npm starts scripts through a shell, which stays between the two on some systems. */
function npmProcess() {
  const status = `/proc/${process.ppid}/stat`;
  const [, name, parent] = (existsSync(status) && /\((.*)\) \S (\d+)/.exec(readFileSync(status, 'utf8'))) || [];
  return name?.endsWith('sh') ? Number(parent) : process.ppid;
}

/** npm that was killed takes the system with it, as it does in every other end. */
function endWith(pid) {
  setInterval(() => {
    try {
      process.kill(pid, 0);
    } catch {
      process.emit('SIGINT');
    }
  }, 1000).unref();
}

/** Asked before anything is built: a build beside a show would take the processors that its pictures need. */
function runsAlready() {
  if (!existsSync('dist/app/main.js')) return false;
  const question = `
    await import('./dist/app/src/desktop/environment.js');
    const { config } = await import('./dist/app/src/config/index.js');
    const { callForward } = await import('./dist/app/src/platform/singleInstance.js');
    process.exit((await callForward(config.paths.data, process.argv)) ? 10 : 0);`;
  return spawnSync(process.execPath, ['--input-type=module', '-e', question], { stdio: 'ignore' }).status === 10;
}
