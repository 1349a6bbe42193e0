/*
 * Keeps one update state for the desktop app and moves it from a check through download and
 * installation to the quit. A check fetches the manifest, picks the installer for this platform
 * and remembers it only when its version is newer. An install uses that remembered installer, or
 * runs a check first when there is none. Each step goes through one method that merges the change,
 * emits a copy and returns another, so listeners and callers see the same values. Failures end as
 * an error state instead of a rejected promise.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopUpdateState } from '../../../shared/updates.ts';
import { messageOf } from '../../utils/errors.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { download, fetchManifest } from './download.ts';
import { installMac, installWindows } from './install.ts';
import { compareVersions, platformKey, resolveUpdateAsset, type UpdateAsset } from './releases.ts';

const QUIT_MS = 600;

interface UpdatableApp {
  version: string;
  isPackaged: boolean;
  executable: string;
  quit(): void;
}

interface Options {
  app: UpdatableApp;
  emit(state: DesktopUpdateState): void;
  /** Where releases are published. */
  baseUrl?: string;
  platform?: NodeJS.Platform;
}

/** Finds newer releases, and replaces the app with one when the operator says so. */
export class DesktopUpdater {
  private readonly app: UpdatableApp;
  private readonly emit: Options['emit'];
  private readonly baseUrl: string;
  private readonly platform: NodeJS.Platform;
  private state: DesktopUpdateState;
  /**
   * The newer installer found by the last completed comparison; null until one is found, and again
   * once a check sees nothing newer.
   */
  private pending: UpdateAsset | null = null;
  /**
   * True from the start of an installation until it fails. After a success it stays true, so
   * nothing else starts in the moments before the app quits.
   */
  private busy = false;

  constructor({ app, emit, baseUrl = process.env.TORVA_UPDATE_BASE_URL, platform = process.platform }: Options) {
    this.app = app;
    this.emit = emit;
    // Trailing slashes go because the manifest path is appended as text and brings its own leading
    // slash.
    this.baseUrl = (baseUrl ?? '').replace(/\/+$/, '');
    this.platform = platform;
    this.state = { status: 'idle', currentVersion: app.version, progress: 0 };
  }

  getState(): DesktopUpdateState {
    return { ...this.state };
  }

  async check(): Promise<DesktopUpdateState> {
    if (this.busy) return this.getState();
    const key = platformKey(this.platform);
    if (!key) {
      const error = 'Automatic updates are only available on macOS and Windows.';
      return this.change({ status: 'unsupported', error });
    }
    this.change({ status: 'checking', error: '', progress: 0 });
    try {
      return await this.compare(key);
    } catch (error) {
      return this.change({ status: 'error', error: this.checkFailure(messageOf(error)) });
    }
  }

  private async compare(key: string): Promise<DesktopUpdateState> {
    if (!this.baseUrl) throw new Error('no address is set (TORVA_UPDATE_BASE_URL).');
    const manifest = await fetchManifest(this.baseUrl);
    const asset = resolveUpdateAsset(manifest, this.baseUrl, key);
    if (!asset) throw new Error('No download for this platform is published yet.');
    // An equal, older or unreadable version compares as 0 or -1 and so counts as up to date.
    const isNewer = compareVersions(asset.version, this.app.version) === 1;
    this.pending = isNewer ? asset : null;
    return this.change({
      status: isNewer ? 'available' : 'up-to-date',
      latestVersion: asset.version,
      notes: isRecord(manifest) ? asText(manifest.notes) : '',
      size: asset.size,
      checkedAt: Date.now(),
    });
  }

  private checkFailure(reason: string): string {
    // This relies on the wording that requestUrl gives its status errors, so the two texts have to
    // change together.
    if (!reason.includes('HTTP 404')) return `Could not check for updates: ${reason}`;
    const { hostname } = new URL(this.baseUrl);
    return `No update information is published on ${hostname} yet (downloads/latest.json is missing).`;
  }

  async downloadAndInstall(): Promise<DesktopUpdateState> {
    if (this.busy) return this.getState();
    if (!this.pending) await this.check();
    // Asked again after the wait: two calls can both have been checking, and the first to resume
    // has set busy by now. A failed check also ends here, with its error already in the state.
    if (!this.pending || this.busy) return this.getState();
    if (!this.app.isPackaged && !process.env.TORVA_UPDATE_ALLOW_DEV) {
      return this.change({ status: 'error', error: 'Updates can only be installed from the packaged app.' });
    }
    this.busy = true;
    try {
      return await this.install(this.pending);
    } catch (error) {
      this.busy = false;
      return this.change({ status: 'error', error: `Update failed: ${messageOf(error)}` });
    }
  }

  private async install(asset: UpdateAsset): Promise<DesktopUpdateState> {
    const folder = await mkdtemp(join(tmpdir(), 'torva-update-'));
    try {
      const file = join(folder, asset.fileName);
      this.change({ status: 'downloading', progress: 0, error: '' });
      await download(asset, file, (progress) => this.change({ progress }));
      this.change({ status: 'installing', progress: 100 });
      if (this.platform === 'darwin') await installMac(file, folder, this.app.executable);
      else await installWindows(file);
    } catch (error) {
      // Removed here only after a failure. After a success the started installer or the swap
      // script still needs what lies in the folder.
      await rm(folder, { recursive: true, force: true });
      throw error;
    }
    // The delay leaves time for the restarting state to reach listeners and the caller. On macOS
    // the swap script waits for this process to end, so without the quit nothing would be
    // replaced.
    setTimeout(() => this.app.quit(), QUIT_MS);
    return this.change({ status: 'restarting' });
  }

  private change(changed: Partial<DesktopUpdateState>): DesktopUpdateState {
    this.state = { ...this.state, ...changed, currentVersion: this.app.version };
    this.emit(this.getState());
    return this.getState();
  }
}
