import { installPackages, installPrograms, run } from './setUp.mjs';

installPackages();
run(process.execPath, ['scripts/build.mjs']);
installPrograms();
// npm that was killed takes the system with it, as it does in every other end.
const npm = process.ppid;
if (process.env.npm_lifecycle_event === 'start') {
  setInterval(() => process.ppid === npm || process.emit('SIGINT'), 1000).unref();
}
await import('../dist/app/main.js');
