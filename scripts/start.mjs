import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { installPackages, installPrograms, run } from './setUp.mjs';

installPackages();
run(process.execPath, ['scripts/build.mjs']);
installPrograms();
const entry = join(import.meta.dirname, '../dist/app/server.js');
const system = spawn(process.execPath, [entry], {
  stdio: 'inherit',
  env: { ...process.env, TORVA_DESKTOP: 'true', APP_DOMAIN: process.env.APP_DOMAIN || 'localhost' },
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => system.kill('SIGTERM'));
system.on('exit', (code) => process.exit(code ?? 1));
