import { existsSync, readFileSync } from 'node:fs';
import { installPackages, installPrograms, run } from './setUp.mjs';

const npm = process.env.npm_lifecycle_event === 'start' && npmProcess();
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
