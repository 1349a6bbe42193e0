/*
 * Registers a command as the handler of a URL scheme for the current user. Linux gets a desktop
 * entry that is then named the default, Windows gets two registry values under HKCU. On any other
 * platform the promise resolves with nothing done.
 */
import { execFile } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** Links of the scheme start the command. macOS gives them to installed applications only. */
export async function registerScheme(scheme: string, command: string[]): Promise<void> {
  if (process.platform === 'linux') await registerOnLinux(scheme, command);
  if (process.platform === 'win32') await registerOnWindows(scheme, command);
}

async function registerOnLinux(scheme: string, command: string[]): Promise<void> {
  const folder = path.join(process.env.XDG_DATA_HOME || path.join(homedir(), '.local/share'), 'applications');
  // A percent sign starts a field code in an Exec line, so it is doubled: ['/opt/a b/x', '50%']
  // gives "/opt/a b/x" "50%%". The %u added below stays single, as the link goes there.
  const quoted = command.map((part) => `"${part.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`).join(' ');
  const entry = `[Desktop Entry]
Type=Application
Name=${scheme}
NoDisplay=true
Exec=${quoted} %u
MimeType=x-scheme-handler/${scheme};
`;
  await mkdir(folder, { recursive: true });
  await writeFile(path.join(folder, `${scheme}.desktop`), entry);
  // Refers to the entry by file name, so the file has to be written first.
  await run('xdg-mime', ['default', `${scheme}.desktop`, `x-scheme-handler/${scheme}`]);
}

async function registerOnWindows(scheme: string, command: string[]): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const line = [...command, '%1'].map((part) => `"${part}"`).join(' ');
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f']);
}
