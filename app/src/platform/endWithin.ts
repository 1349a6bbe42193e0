import { spawn } from 'node:child_process';

const WATCHING = `
  process.stdin.on('end', () => process.exit()).resume();
  const [pid, patience] = process.argv.slice(1).map(Number);
  setTimeout(() => process.kill(pid, 'SIGKILL'), patience);`;

/**
 * Kills this process unless it has ended by then. Node waits for every call to a file before it ends, and one to a dead
 * disk never comes back: the desktop would stay, and keep the next one from starting.
 */
export function endWithin(patienceMs: number): void {
  const words = ['-e', WATCHING, String(process.pid), String(patienceMs)];
  // the pipe ends with this process
  const watching = spawn(process.execPath, words, { stdio: ['pipe', 'ignore', 'ignore'], detached: true });
  watching.on('error', (error) => console.warn('[Desktop] Nobody watches its end:', error.message));
  watching.unref();
}
