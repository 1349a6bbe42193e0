import { existsSync, readFileSync } from 'node:fs';

/** The npm that runs this script; nothing when somebody runs it himself. npm does it through a shell, which stays between the two on some systems. */
export function npmProcess(script) {
  if (process.env.npm_lifecycle_event !== script) return undefined;
  const status = `/proc/${process.ppid}/stat`;
  const [, name, parent] = (existsSync(status) && /\((.*)\) \S (\d+)/.exec(readFileSync(status, 'utf8'))) || [];
  return name?.endsWith('sh') ? Number(parent) : process.ppid;
}

/** npm that was killed takes with it what it has started, as it does in every other end. */
export function endWith(npm) {
  if (!npm) return;
  setInterval(() => {
    try {
      process.kill(npm, 0);
    } catch {
      process.emit('SIGINT');
    }
  }, 1000).unref();
}
