import { execFile } from 'node:child_process';
import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { codeOf, refusal } from '../../../utils/errors.ts';
import { normalizeBaseUrl } from '../locations.ts';
import { validateTricasterTarget } from '../transport.ts';

const run = promisify(execFile);
const LISTING = { timeout: 3000, maxBuffer: 512 * 1024 };
const MOUNTING = { timeout: 8000, maxBuffer: 512 * 1024 };

const UNKNOWN_HERE = 'The files of this TriCaster open once somebody at this computer has added it too';

/** What of a source decides whether its shares are opened, and where. */
export interface ShareOwner {
  url: string;
  unknown_here?: number | undefined;
}

/**
 * Where this computer finds a share of a TriCaster, such as "Sessions", or nothing. A share that hangs holds up whoever
 * asks, for minutes and past the end of the process: ask in a process of its own, or as a media source does, with
 * `askFiles`. It is opened with this computer's own rights: as with its folders, somebody here must have chosen it.
 */
export async function resolveTricasterShareRoot(
  { url, unknown_here }: ShareOwner,
  share: string,
): Promise<string | undefined> {
  if (unknown_here) throw refusal(UNKNOWN_HERE, 403);
  const host = getConnectionHostname(url);
  if (!host) return undefined;
  if (process.platform === 'darwin') return ensureMediaShareMounted(host, share);
  if (process.platform === 'win32') return existingFolder(`\\\\${host}\\${share}`);
  return (
    mountedIn(await mountinfo(), host, share) ?? (folder() ? existingFolder(join(folder(), host, share)) : undefined)
  );
}

/** Whether there can be any share at all. Asking this never takes long. */
export const canHaveShares = async (): Promise<boolean> =>
  process.platform !== 'linux' || folder() !== '' || / - (cifs|smb3) /.test(await mountinfo());

const mountinfo = () => readFile('/proc/self/mountinfo', 'utf8').catch(() => '');
const folder = () => process.env.TORVA_TRICASTER_SHARES ?? '';

function getConnectionHostname(url: string): string {
  try {
    const address = new URL(normalizeBaseUrl(url));
    validateTricasterTarget(address);
    return address.hostname;
  } catch {
    return '';
  }
}

async function existingFolder(path: string): Promise<string | undefined> {
  const found = await stat(path).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
  });
  return found?.isDirectory() ? path : undefined;
}

/** The mount point of `//host/share` in Linux's list of mounts, which writes blanks and the like as octal numbers. */
export function mountedIn(mounts: string, host: string, share: string): string | undefined {
  const plain = (text = '') => text.replace(/\\(\d{3})/g, (_, octal) => String.fromCharCode(Number.parseInt(octal, 8)));
  const wanted = `//${host}/${share}`.toLowerCase();
  for (const line of mounts.split('\n')) {
    const [mount = '', system = ''] = line.split(' - ');
    const [type = '', source] = system.split(' ');
    if (/^(cifs|smb3)$/.test(type) && plain(source).toLowerCase() === wanted) return plain(mount.split(' ')[4]);
  }
  return undefined;
}

/** Mounts the share as a guest, unless that has been done. */
async function ensureMediaShareMounted(host: string, share: string): Promise<string> {
  const mounted = async () =>
    mountedOnMac((await run('/sbin/mount', [], LISTING).catch(() => ({ stdout: '' }))).stdout, host, share);
  const found = await mounted();
  if (found) return found;
  const target = join(tmpdir(), 'torva-tricaster-smb', folderName(host), folderName(share));
  await mkdir(target, { recursive: true });
  if ((await readdir(target).catch(() => [])).length > 0) return target;
  try {
    await run('/sbin/mount_smbfs', ['-N', `//guest@${host}/${encodeURIComponent(share)}`, target], MOUNTING);
    return target;
  } catch (error) {
    const meanwhile = await mounted();
    if (meanwhile) return meanwhile;
    throw error;
  }
}

/** The mount point in what macOS prints of its mounts: `//guest@host/share on /Volumes/share (smbfs, ...)`. */
export function mountedOnMac(listing: string, host: string, share: string): string | undefined {
  const marker = `@${host}/${share} on `;
  const line = listing.split('\n').find((one) => one.includes(marker) && one.includes('(smbfs'));
  return line?.split(marker).at(1)?.split(' (smbfs').at(0)?.trim();
}

const folderName = (name: string) => name.replace(/[^\w.-]+/g, '_') || 'share';
