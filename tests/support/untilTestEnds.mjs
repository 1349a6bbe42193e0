import { pathToFileURL } from 'node:url';

// Runs a program of the project, and ends it as an operator does once the test that started it is gone, even when that
// was killed: only then its standard input closes.
process.stdin.once('close', () => process.kill(process.pid, 'SIGINT')).resume();
process.stdin.unref();
process.argv.splice(1, 1);
await import(pathToFileURL(process.argv[1]).href);
