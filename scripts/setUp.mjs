// What a fresh machine needs: the packages before the first build, two programs of the system after it.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, lstatSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';

/** A command that fails has said why, and ends the script. */
export function run(command, args, options = {}) {
  const settings = { cwd: root, stdio: 'inherit', shell: command.endsWith('.cmd'), ...options };
  const { status, error } = spawnSync(command, args, settings);
  if (error) throw error;
  if (status !== 0) process.exit(status ?? 1);
}

export function installPackages() {
  // Packages behind a link belong to another checkout: installing would first delete them there.
  if (lstatSync(join(root, 'node_modules'), { throwIfNoEntry: false })?.isSymbolicLink()) return;
  const mark = join(root, 'node_modules/.installed-lock');
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages (once)...');
  run(npm, ['ci', '--include=dev', '--no-audit', '--no-fund']); // the build needs them in production too
  writeFileSync(mark, lock);
}

/** Asks the compiled system what it finds, and installs the rest where apt can. */
export function installPrograms() {
  const missing = missingPrograms();
  if (missing.length === 0) return;
  if (!hasApt()) askToInstall(missing, 'so that they are on PATH, then start again.');
  if (!mayInstall())
    askToInstall(missing, `with this command, then start again:\n\n  sudo apt-get install ${missing.join(' ')}\n`);
  console.log(`Installing ${missing.join(' and ')} (once)...`);
  for (const args of [
    ['update', '-qq'],
    ['install', '-y', '-qq', ...missing],
  ]) {
    run(...asRoot('apt-get', args), { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } });
  }
}

function askToInstall(missing, how) {
  console.error(`Please install ${missing.join(' and ')} ${how}`);
  process.exit(1);
}

function missingPrograms() {
  const question = `
    const { ffmpegExecutable } = await import('./dist/app/src/utils/ffmpegExecutable.js');
    const { findBrowser } = await import('./dist/app/src/platform/browser/findBrowser.js');
    console.log(JSON.stringify([!ffmpegExecutable && 'ffmpeg', !findBrowser() && 'chromium'].filter(Boolean)));`;
  const answer = execFileSync(process.execPath, ['--input-type=module', '-e', question], { cwd: root });
  return JSON.parse(answer.toString());
}

const isRoot = () => process.getuid?.() === 0;
const works = (command, args) => spawnSync(command, args, { stdio: 'ignore' }).status === 0;
const hasApt = () => works('apt-get', ['--version']);
/** In a terminal sudo can ask for the password. */
const mayInstall = () => isRoot() || works('sudo', process.stdin.isTTY ? ['--version'] : ['-n', 'true']);
const asRoot = (command, args) => (isRoot() ? [command, args] : ['sudo', [command, ...args]]);
