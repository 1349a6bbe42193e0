// Everything that must hold: types, style, and every test, on the finished build.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { installPackages, installPrograms, run } from './setUp.mjs';

const node = process.execPath;

function testsBelow(folder) {
  const files = readdirSync(folder, { recursive: true }).map((file) => join(folder, file));
  return files.filter((file) => /\.test\.tsx?$/.test(file)).sort();
}

// Nothing that is tested speaks to the network around this computer.
process.env.TORVA_MUSIC_DISCOVERY = 'false';

installPackages();
run(node, ['node_modules/typescript/bin/tsc', '--noEmit']);
run(node, ['node_modules/typescript/bin/tsc', '--noEmit', '-p', 'tsconfig.pages.json']);
run(node, ['node_modules/@biomejs/biome/bin/biome', 'check']);
run(node, ['scripts/build.mjs']);
installPrograms();
// No file takes so long, however busy the machine is: only one that hangs.
const tests = ['--import', 'tsx', '--test', '--test-timeout=600000'];
run(node, [...tests, ...testsBelow('app')]);
// The started system and its browsers need several processors for each test.
run(node, [...tests, '--test-concurrency=3', ...testsBelow('tests')]);
