// Everything that must hold: types, style, and every test, on the finished build.
// With the paths of tests or folders it runs only those, on the build that is there.
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { installPackages, installPrograms, run } from './setUp.mjs';

const node = process.execPath;

function testsIn(path) {
  if (!statSync(path).isDirectory()) return [path];
  const files = readdirSync(path, { recursive: true }).map((file) => join(path, file));
  return files.filter((file) => /\.test\.tsx?$/.test(file)).sort();
}

// Nothing that is tested speaks to the network around this computer.
process.env.TORVA_MUSIC_DISCOVERY = 'false';

// No file takes so long, however busy the machine is: only one that hangs.
const test = (paths, ...options) =>
  run(node, ['--import', 'tsx', '--test', '--test-timeout=600000', ...options, ...paths.flatMap(testsIn)]);
// The started system and its browsers need several processors for each test.
const FEW_AT_ONCE = '--test-concurrency=3';

const named = process.argv.slice(2);
if (named.length) {
  test(named, FEW_AT_ONCE);
  process.exit();
}

installPackages();
run(node, ['node_modules/typescript/bin/tsc', '--noEmit']);
run(node, ['node_modules/typescript/bin/tsc', '--noEmit', '-p', 'tsconfig.pages.json']);
run(node, ['node_modules/@biomejs/biome/bin/biome', 'check']);
run(node, ['scripts/build.mjs']);
installPrograms();
test(['app']);
test(['tests'], FEW_AT_ONCE);
