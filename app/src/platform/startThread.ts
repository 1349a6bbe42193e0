import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';

/** The script is named by its source file and runs in the form that this file has. */
export function startThread(script: URL, workerData: unknown): Worker {
  if (extname(import.meta.filename) === '.js') {
    return new Worker(fileURLToPath(script).replace(/\.ts$/, '.js'), { workerData });
  }
  // Whatever lets this thread run its sources does so for no other.
  const loader = JSON.stringify(import.meta.resolve('tsx/esm/api'));
  const start = `import(${loader}).then(({ register }) => register()).then(() => import(${JSON.stringify(script.href)}))`;
  return new Worker(start, { eval: true, workerData });
}
