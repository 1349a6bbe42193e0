import { execFile, spawn } from 'node:child_process';
import { access, constants, mkdir, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '../../utils/errors.ts';

const TOOL_OUTPUT_BYTES = 4 * 1024 * 1024;

/** Waits for the app to end, puts the new bundle in its place or the old one back, and opens what is there. */
const SWAP = `
while kill -0 "$1" 2>/dev/null; do sleep 0.3; done
rm -rf "$2.old"
if mv "$2" "$2.old"; then
  if mv "$3" "$2"; then rm -rf "$2.old"; else mv "$2.old" "$2"; fi
fi
xattr -dr com.apple.quarantine "$2" 2>/dev/null
rm -rf "$4"
open "$2"`;

/** The bundle that a program of macOS runs from. */
export function macAppBundlePath(executable: string): string | null {
  return /^(.*?\.app)\/Contents\/MacOS\//.exec(executable)?.[1] ?? null;
}

/** Puts the new app beside the running one, which a script of its own replaces as soon as it has ended. */
export async function installMac(diskImage: string, folder: string, executable: string): Promise<void> {
  const bundle = macAppBundlePath(executable);
  if (!bundle) throw new Error('Could not locate the installed app.');
  const parent = dirname(bundle);
  await access(parent, constants.W_OK).catch(() => {
    throw new Error(`No permission to write to ${parent}. Download the DMG manually.`);
  });
  const staged = join(parent, `.${basename(bundle)}.update`);
  await stageBundle(diskImage, join(folder, 'mount'), staged);
  await startDetached('/bin/sh', ['-c', SWAP, 'update', String(process.pid), bundle, staged, folder]);
}

async function stageBundle(diskImage: string, mount: string, staged: string): Promise<void> {
  await mkdir(mount);
  await runTool('hdiutil', ['attach', diskImage, '-nobrowse', '-readonly', '-noverify', '-mountpoint', mount]);
  try {
    const app = (await readdir(mount)).find((name) => name.endsWith('.app'));
    if (!app) throw new Error('The downloaded DMG does not contain an app.');
    await rm(staged, { recursive: true, force: true });
    await runTool('ditto', [join(mount, app), staged]);
  } finally {
    await runTool('hdiutil', ['detach', mount, '-force']).catch(() => {}); // it goes with the next restart
  }
}

function runTool(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { maxBuffer: TOOL_OUTPUT_BYTES }, (error, _output, problems) => {
      if (error) reject(new Error(problems.trim() || messageOf(error)));
      else resolve();
    });
  });
}

/** The installer replaces the app by itself and starts it again. */
export function installWindows(installer: string): Promise<void> {
  return startDetached(installer, ['/S', '--force-run']);
}

function startDetached(program: string, args: string[]): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' });
  child.unref();
  return new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject));
}
