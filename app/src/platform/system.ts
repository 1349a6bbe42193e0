/*
 * Hands work to programs of the operating system: opening a target and asking for a folder. Both
 * pick a program and its arguments by platform, with Linux tools as the fallback for whatever is
 * neither macOS nor Windows. Opening waits only until the program has started, while the folder
 * question waits until it ends and reads its output.
 */
import { execFile, spawn } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** The system's own program for an address or a folder. What follows is an argument, never a command. */
function opener(target: string): [program: string, args: string[]] {
  if (process.platform === 'darwin') return ['open', [target]];
  if (process.platform === 'win32') return ['rundll32', ['url.dll,FileProtocolHandler', target]];
  return ['xdg-open', [target]];
}

export async function openWithSystem(target: string): Promise<void> {
  const [program, args] = opener(target);
  const child = spawn(program, args, { stdio: 'ignore', detached: true });
  await new Promise<void>((resolve, reject) => {
    // A program that can't be started emits 'error' instead of 'spawn', and without a listener
    // that would be thrown as an uncaught exception.
    child.once('spawn', resolve).once('error', reject);
  });
  // Together with detached, this lets the opened program run on without keeping this process
  // alive.
  child.unref();
}

interface FolderQuestion {
  title: string;
  /**
   * Only zenity is given this label.
   */
  button: string;
  start?: string;
}

/** The system's own folder dialog; null when it was cancelled. */
export async function chooseFolder(question: FolderQuestion): Promise<string | null> {
  const [program, args, env] = folderDialog(question);
  try {
    // The env option replaces the whole environment, so the present one is spread in first. Where
    // the dialog needs no variables, env is undefined and adds nothing.
    const { stdout } = await run(program, args, { env: { ...process.env, ...env } });
    return stdout.trim() || null;
  } catch (error) {
    // A string when the program could not be started, a number when it ran and ended with that
    // exit status.
    const { code } = error as { code?: number | string };
    if (code === 'ENOENT') throw new Error(`The folder dialog needs the program ${program}.`);
    if (code === 1) return null;
    throw error;
  }
}

/** Texts of ours go in as arguments or variables, never as part of a script. */
function folderDialog({ title, button, start = '' }: FolderQuestion): [string, string[], NodeJS.ProcessEnv?] {
  if (process.platform === 'darwin') {
    const script = `on run {title, start}
      if start is "" then return POSIX path of (choose folder with prompt title)
      return POSIX path of (choose folder with prompt title default location POSIX file start)
    end run`;
    return ['osascript', ['-e', script, title, start]];
  }
  if (process.platform === 'win32') {
    const script = `Add-Type -AssemblyName System.Windows.Forms
      $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
      $dialog.Description = $env:DIALOG_TITLE; $dialog.SelectedPath = $env:DIALOG_START
      if ($dialog.ShowDialog() -eq 'OK') { [Console]::Write($dialog.SelectedPath) } else { exit 1 }`;
    return ['powershell', ['-NoProfile', '-STA', '-Command', script], { DIALOG_TITLE: title, DIALOG_START: start }];
  }
  // The slash at the end makes zenity open inside the folder: /home/a becomes --filename=/home/a/.
  const from = start ? [`--filename=${start}/`] : [];
  return ['zenity', ['--file-selection', '--directory', `--title=${title}`, `--ok-label=${button}`, ...from]];
}
