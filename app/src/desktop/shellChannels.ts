/*
 * Answers the windows' requests to the shell: switcher state, hardware mode, clipboard, version,
 * network and folders. The first two live as variables inside registerShellChannels; their get
 * channels return them to whoever asks, while a change is taken from the controller window only
 * and then sent to every window. The folder channels put the sender before the guards first and
 * pass on only absolute paths from the page.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute, normalize } from 'node:path';
import type { DesktopEvents, HardwareActionMode, SwitcherConnectionState } from '../../shared/desktop.ts';
import type { Sent } from '../../shared/looseValues.ts';
import type { DesktopPlatform, DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import { asText, recordOf } from '../utils/looseValues.ts';
import type { Guards } from './guards.ts';
import { getLocalNetworkInfo } from './localNetwork.ts';

const MAX_CONNECTIONS = 100;
const MAX_ERROR_LENGTH = 500;

interface Surroundings {
  platform: DesktopPlatform;
  guards: Guards;
  version: string;
  /**
   * This and the controller window are functions because they are asked at each use, so a later
   * port or a recreated window counts without registering again.
   */
  port(): number;
  controllerWindow(): DesktopWindow | null;
}

/**
 * Takes whatever a page sent and gives a complete state. An unknown status becomes 'ready', and
 * entries that are not objects go before the cut, so they use up none of the 100 places. The time
 * is taken here and not from the sender.
 */
export function normalizeSwitcherConnectionState(published: Sent<SwitcherConnectionState>): SwitcherConnectionState {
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
  const tellEveryWindow = <Channel extends keyof DesktopEvents>(channel: Channel, ...state: DesktopEvents[Channel]) => {
    for (const window of platform.windows()) window.send(channel, ...state);
  };
  // Wraps a change so that only the controller can make it. Another sender gets the refusal as an
  // answer, not as an error, and publish is not called. While there is no controller window, no
  // window matches.
  const publishing =
    <Value, State>(refusal: string, publish: (value: Value) => State) =>
    (from: Sender, value: Value) =>
      from.window === controllerWindow()
        ? { success: true as const, state: publish(value) }
        : { success: false as const, error: refusal };

  // The zero tells a state that nobody has published yet from a published one, which carries the
  // current time.
  let switcherState: SwitcherConnectionState = { status: 'loading', connections: [], updatedAt: 0 };
  platform.handle('switcher:get-connection-state', () => switcherState);
  platform.handle(
    'switcher:publish-connection-state',
    publishing('Only the main controller can publish switcher state.', (published) => {
      // Stored before it is told, so a window that asks on hearing of it gets the new state.
      switcherState = normalizeSwitcherConnectionState(published);
      tellEveryWindow('switcher:connection-state', switcherState);
      return switcherState;
    }),
  );

  // Starts in rehearsal, so nothing is live until the controller says so.
  let actionMode: HardwareActionMode = { live: false, mode: 'rehearsal', updatedAt: Date.now() };
  const setActionMode = (live: boolean) => {
    actionMode = { live, mode: live ? 'live' : 'rehearsal', updatedAt: Date.now() };
    tellEveryWindow('hardware-actions:mode-changed', actionMode);
    return actionMode;
  };
  platform.handle('hardware-actions:get-mode', () => actionMode);
  // Only the boolean true means live; the text 'true', 1 or nothing at all leads to rehearsal.
  platform.handle(
    'hardware-actions:set-mode',
    publishing('Only the main controller can change Live / Rehearsal mode.', (wanted) =>
      setActionMode(wanted === true),
    ),
  );

  platform.handle('copy-text', async (from, text) => {
    // Null and undefined are copied as empty text, not as the words "null" or "undefined".
    await from.window.copyText(String(text ?? ''));
    return { success: true };
  });
  platform.handle('get-app-version', () => version);
  platform.handle('get-local-network-info', () => getLocalNetworkInfo(port()));

  // A null path means that the dialog was cancelled, and it is passed on as null without being
  // normalized.
  const askForFolder = async (title: string, button: string, start?: string) => {
    const path = await platform.chooseFolder({ title, button, start });
    return { cancelled: path === null, path: path && normalize(path) };
  };
  platform.handle('select-media-folder', (from) => {
    // Stands before the dialog, so that a sender refused by a throw never opens one.
    guards.assertTrustedLocalControllerIpc(from);
    return askForFolder('Choose Torva media folder', 'Use this folder');
  });
  platform.handle('export-render:select-folder', (from, defaultPath) => {
    guards.assertTrustedExportRendererIpc(from);
    return askForFolder('Choose export folder', 'Export here', absolutePath(defaultPath));
  });
  platform.handle('export-render:open-folder', async (from, folderPath) => {
    guards.assertTrustedExportRendererIpc(from);
    const folder = absolutePath(folderPath);
    // A path that does not exist makes stat reject with its own error; this message is for blank
    // or relative paths and for what is not a folder.
    if (!folder || !(await stat(folder)).isDirectory()) throw new Error('A valid export folder is required.');
    await platform.openFolder(folder);
    return { success: true };
  });
  // In rehearsal this does nothing, so the windows hear only of a real change.
  return () => void (actionMode.live && setActionMode(false));
}

/**
 * Trimming only tests for blank text; the path itself keeps its spaces. '/media/../exports' gives
 * '/exports', and 'exports' gives undefined.
 */
function absolutePath(value: unknown): string | undefined {
  const path = asText(value);
  return path.trim() && isAbsolute(path) ? normalize(path) : undefined;
}
