import { stat } from 'node:fs/promises';
import { isAbsolute, normalize } from 'node:path';
import type { DesktopPlatform, DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import { asText, recordOf } from '../utils/looseValues.ts';
import type { Guards } from './guards.ts';
import { getLocalNetworkInfo } from './localNetwork.ts';

const MAX_CONNECTIONS = 100;
const MAX_ERROR_LENGTH = 500;

/** The controller's view of its switchers and media sources, for every window. */
export interface SwitcherConnectionState {
  status: 'loading' | 'ready' | 'error';
  connections: object[];
  error?: string;
  updatedAt: number;
}

/** Whether the rundown's hardware actions run for real. Every start begins in rehearsal. */
export interface HardwareActionMode {
  live: boolean;
  mode: 'live' | 'rehearsal';
  updatedAt: number;
}

interface Surroundings {
  platform: DesktopPlatform;
  guards: Guards;
  version: string;
  port(): number;
  controllerWindow(): DesktopWindow | null;
}

export function normalizeSwitcherConnectionState(published: unknown): SwitcherConnectionState {
  const { status, connections, error } = recordOf(published);
  const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;
  return {
    status: status === 'loading' || status === 'error' ? status : 'ready',
    connections: Array.isArray(connections) ? connections.filter(isObject).slice(0, MAX_CONNECTIONS) : [],
    error: typeof error === 'string' ? error.slice(0, MAX_ERROR_LENGTH) : '',
    updatedAt: Date.now(),
  };
}

/** The small channels that belong to the shell itself. Gives what takes the rundown back to rehearsal. */
export function registerShellChannels({ platform, guards, version, port, controllerWindow }: Surroundings): () => void {
  const tellEveryWindow = (channel: string, state: object) => {
    for (const window of platform.windows()) window.send(channel, state);
  };
  const publishing = (channel: string, refusal: string, publish: (value: unknown) => object) =>
    platform.handle(channel, (from, value) =>
      from.window === controllerWindow()
        ? { success: true, state: publish(value) }
        : { success: false, error: refusal },
    );

  let switcherState: SwitcherConnectionState = { status: 'loading', connections: [], updatedAt: 0 };
  platform.handle('switcher:get-connection-state', () => switcherState);
  publishing(
    'switcher:publish-connection-state',
    'Only the main controller can publish switcher state.',
    (published) => {
      switcherState = normalizeSwitcherConnectionState(published);
      tellEveryWindow('switcher:connection-state', switcherState);
      return switcherState;
    },
  );

  let actionMode: HardwareActionMode = { live: false, mode: 'rehearsal', updatedAt: Date.now() };
  const setActionMode = (live: boolean) => {
    actionMode = { live, mode: live ? 'live' : 'rehearsal', updatedAt: Date.now() };
    tellEveryWindow('hardware-actions:mode-changed', actionMode);
    return actionMode;
  };
  platform.handle('hardware-actions:get-mode', () => actionMode);
  publishing('hardware-actions:set-mode', 'Only the main controller can change Live / Rehearsal mode.', (wanted) =>
    setActionMode(wanted === true),
  );

  platform.handle('copy-text', async (from, text) => {
    await from.window.copyText(String(text ?? ''));
    return { success: true };
  });
  platform.handle('get-app-version', () => version);
  platform.handle('get-local-network-info', () => getLocalNetworkInfo(port()));

  const askForFolder = async (title: string, button: string, start?: string) => {
    const path = await platform.chooseFolder({ title, button, start });
    return { cancelled: path === null, path: path && normalize(path) };
  };
  platform.handle('select-media-folder', (from) => {
    guards.assertTrustedLocalControllerIpc(from);
    return askForFolder('Choose Torva media folder', 'Use this folder');
  });
  platform.handle('export-render:select-folder', (from: Sender, defaultPath) => {
    guards.assertTrustedExportRendererIpc(from);
    return askForFolder('Choose export folder', 'Export here', absolutePath(defaultPath));
  });
  platform.handle('export-render:open-folder', async (from, folderPath) => {
    guards.assertTrustedExportRendererIpc(from);
    const folder = absolutePath(folderPath);
    if (!folder || !(await stat(folder)).isDirectory()) throw new Error('A valid export folder is required.');
    await platform.openFolder(folder);
    return { success: true };
  });
  return () => void (actionMode.live && setActionMode(false));
}

function absolutePath(value: unknown): string | undefined {
  const path = asText(value);
  return path.trim() && isAbsolute(path) ? normalize(path) : undefined;
}
